import { TextButton } from "../../ui/index.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";

/** Error shown in place of the cloud tasks if they could not be loaded. */
export function CloudTasksFailed({ className = "" }: { className?: string }) {
  const { onReload } = useSidebarWorkspaces();
  return (
    <p className={`text-ink-soft ${className}`}>
      Your cloud tasks didn’t load. <TextButton onClick={onReload}>Try again</TextButton>
    </p>
  );
}
