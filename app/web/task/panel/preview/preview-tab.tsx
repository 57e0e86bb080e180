import { useRemotePreviewState } from "../../remote-preview.ts";
import type { LocalWorkspace } from "../../use-local-workspace.ts";
import { LiveSitePreview } from "./live-site-preview.tsx";
import { LocalRunnerPreview } from "./local-runner-preview.tsx";

/** What the task builds, running: its app on this computer or, while one is shown, a page of the person's own server. */
export function PreviewTab({ folder, workspace }: { folder: string; workspace: LocalWorkspace }) {
  const site = useRemotePreviewState();
  return site ? <LiveSitePreview site={site} /> : <LocalRunnerPreview folder={folder} workspace={workspace} />;
}
