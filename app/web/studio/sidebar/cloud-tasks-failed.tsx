import { TextButton } from "../../ui/index.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";

/** Stands where cloud tasks would be listed, when the server did not give them. */
export function CloudTasksFailed({ className = "" }: { className?: string }) {
  const { onReload } = useSidebarWorkspaces();
  return (
    <p className={`text-ink-soft ${className}`}>
      Your cloud tasks didn’t load. <TextButton onClick={onReload}>Try again</TextButton>
    </p>
  );
}
