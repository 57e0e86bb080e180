import { useEffect, useRef } from "react";
import type { PreviewDevice } from "../../../../bridge/records.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";
import { observeElementBounds, usePopupOverlap } from "../../../foundation/frames/laid-over.ts";

/** How many pixels the page has across on each device. Where there is less room, all of it is shown smaller. */
export const PREVIEW_DEVICE_WIDTHS: Readonly<Record<PreviewDevice, number>> = { desktop: 1280, tablet: 768, mobile: 390 };

type Props = {
  url: string;
  /** Counts the app's starts: another one loads the page anew. */
  run: number | undefined;
  /** Grows with each wish of the workspace to see the page afresh, counted anew from another `since`. */
  reloads: number;
  since: number;
  device: PreviewDevice;
};

/** The page shown last, and the wish that it has followed: who comes back to it finds what they typed there. */
let followed: { page: string; wish: string } | null = null;

/** Keeps the place of the running app, which the shell lays over it. */
export function LocalPreviewSurface({ url, run, reloads, since, device }: Props) {
  const layout = PREVIEW_DEVICE_WIDTHS[device];
  // A desktop's window has whatever width there is.
  const width = device === "desktop" ? null : layout;
  const placeholder = useRef<HTMLDivElement>(null);
  const covered = usePopupOverlap(placeholder);

  useEffect(() => {
    const local = getLocalBridge();
    if (!local || !placeholder.current || covered) return;
    const stop = observeElementBounds(placeholder.current, (rect) => {
      if (rect.width >= 1 && rect.height >= 1) local.showPreview(rect, url, run, layout);
      else local.hidePreview();
    });
    return () => {
      stop();
      local.hidePreview();
    };
  }, [url, run, covered, layout]);
  useEffect(() => {
    const before = followed;
    followed = { page: `${run} ${url}`, wish: `${since} ${reloads}` };
    // Another page is loaded afresh by showing it.
    const isSettled = before && (before.page !== followed.page || before.wish === followed.wish);
    if (reloads > 0 && !isSettled) getLocalBridge()?.reloadPreview();
  }, [url, run, since, reloads]);

  return (
    <div className={`flex min-h-0 flex-1 justify-center px-2.5 ${width ? "bg-sunken pt-2.5" : ""} pb-2.5`}>
      <div className="max-w-full rounded-card border border-line bg-white" style={{ width: width ? width + 2 : "100%" }}>
        <div ref={placeholder} data-preview-surface="" className="h-full" />
      </div>
    </div>
  );
}
