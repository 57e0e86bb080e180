import { useEffect, useRef } from "react";
import type { PreviewDevice } from "../../../../bridge/records.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";
import { observeElementBounds, usePopupOverlap } from "../../../foundation/frames/overlay-bounds.ts";
import { useStillPicture } from "./still-picture.tsx";

/** Page width in pixels per device. Null uses the available width. If the panel is narrower than a tablet, the page is scaled down. */
export const PREVIEW_DEVICE_WIDTHS: Readonly<Record<PreviewDevice, number | null>> = { desktop: null, tablet: 768, mobile: 390 };

type Props = {
  url: string;
  /** Start count of the app. A new value reloads the page. */
  run: number | undefined;
  /** Reload count of the workspace: a higher value reloads the page. `since` identifies the counter, which restarts with a new `since`. */
  reloads: number;
  since: number;
  device: PreviewDevice;
  /** Called when the page becomes visible. The parent then clears this callback. */
  onceInSight: (() => void) | null;
};

/** The last shown page and reload request. Without them, returning to the Preview would reload the page and lose typed text. */
let followed: { page: string; wish: string } | null = null;

/** Placeholder for the running app. The shell draws the page as a native view over it. */
export function LocalPreviewSurface({ url, run, reloads, since, device, onceInSight }: Props) {
  const width = PREVIEW_DEVICE_WIDTHS[device];
  const placeholder = useRef<HTMLDivElement>(null);
  const wanted = usePopupOverlap(placeholder);
  const { picture, makesWay } = useStillPicture(wanted, placeholder);
  const covered = wanted && makesWay;

  useEffect(() => {
    const local = getLocalBridge();
    if (!local || !placeholder.current || covered) return;
    const stop = observeElementBounds(placeholder.current, (rect) => {
      if (rect.width >= 1 && rect.height >= 1) local.showPreview(rect, url, run, width);
      else local.hidePreview();
    });
    return () => {
      stop();
      local.hidePreview();
    };
  }, [url, run, covered, width]);
  useEffect(() => {
    if (!wanted) onceInSight?.();
  }, [wanted, onceInSight]);
  useEffect(() => {
    const before = followed;
    followed = { page: `${run} ${url}`, wish: `${since} ${reloads}` };
    // A new page is loaded anyway when it is shown.
    const isSettled = before && (before.page !== followed.page || before.wish === followed.wish);
    if (reloads > 0 && !isSettled) getLocalBridge()?.reloadPreview();
  }, [url, run, since, reloads]);

  return (
    <div className={`flex min-h-0 flex-1 justify-center px-3 ${width ? "bg-sunken pt-3" : ""} pb-3`}>
      <div className="max-w-full rounded-card border border-line bg-white" style={{ width: width ? width + 2 : "100%" }}>
        <div ref={placeholder} data-preview-surface="" className="h-full overflow-hidden rounded-[inherit]">
          {picture}
        </div>
      </div>
    </div>
  );
}
