import { useRemotePreviewState } from "../../remote-preview.ts";
import type { LocalWorkspace } from "../../use-local-workspace.ts";
import { LiveSitePreview } from "./live-site-preview.tsx";
import { LocalRunnerPreview } from "./local-runner-preview.tsx";
import type { Pinning } from "./toolbar.tsx";

/** What the task builds, running: its app on this computer or, while one is shown, a page of the person's own server. */
export function PreviewTab({ pin, ...local }: { folder: string; workspace: LocalWorkspace; working: boolean; pin: Pinning }) {
  const site = useRemotePreviewState();
  return site ? <LiveSitePreview site={site} pin={pin} /> : <LocalRunnerPreview {...local} pin={pin} />;
}
