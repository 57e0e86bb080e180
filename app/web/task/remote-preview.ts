import { useEffect, useState } from "react";
import type { LiveSite } from "../../bridge/records.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** The page of a person's own server that the Preview shows; null while it shows none. */
export function useRemotePreviewState(): LiveSite | null {
  const [site, setSite] = useState<LiveSite | null>(null);
  useEffect(() => {
    const remote = getDesktopBridge()?.remote;
    if (!remote?.onPreview) return;
    // What was pushed meanwhile is newer than the answer.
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
