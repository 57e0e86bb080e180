import { useEffect, useState } from "react";
import type { RemotePreviewState } from "../../bridge/records.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** The server page shown in the Preview, or null. */
export function useRemotePreviewState(): RemotePreviewState | null {
  const [site, setSite] = useState<RemotePreviewState | null>(null);
  useEffect(() => {
    const remote = getDesktopBridge()?.remote;
    if (!remote?.onPreview) return;
    // Events that arrive during the request are newer than its response.
    let told = false;
    const end = remote.onPreview((state) => {
      told = true;
      setSite(state);
    });
    remote.previewState().then(
      (state) => {
        if (!told) setSite(state);
      },
      () => {},
    );
    return () => {
      told = true;
      end();
    };
  }, []);
  return site;
}
