import { useRemotePreviewState } from "../../remote-preview.ts";
import { LiveSitePreview } from "./live-site-preview.tsx";
import { type LocalPreviewProps, LocalRunnerPreview } from "./local-runner-preview.tsx";

/** Shows a page of the person's server if one is open, otherwise the project on this computer. */
export function PreviewTab(props: LocalPreviewProps) {
  const site = useRemotePreviewState();
  return site ? <LiveSitePreview site={site} pin={props.pin} /> : <LocalRunnerPreview {...props} />;
}
