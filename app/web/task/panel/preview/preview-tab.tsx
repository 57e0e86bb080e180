import { useRemotePreviewState } from "../../remote-preview.ts";
import { LiveSitePreview } from "./live-site-preview.tsx";
import { type LocalPreviewProps, LocalRunnerPreview } from "./local-runner-preview.tsx";

/** What the task builds, running: its app on this computer or, while one is shown, a page of the person's own server. */
export function PreviewTab(props: LocalPreviewProps) {
  const site = useRemotePreviewState();
  return site ? <LiveSitePreview site={site} pin={props.pin} /> : <LocalRunnerPreview {...props} />;
}
