import { type RefObject, useEffect, useRef, useState } from "react";
import type { PreviewDevice } from "../../../../bridge/records.ts";
import { withTimeout } from "../../../../common/with-timeout.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";
import { observeElementBounds, usePopupOverlap } from "../../../foundation/frames/overlay-bounds.ts";

/** How many pixels the page has across on each device: a desktop's window has whatever room there is. A tablet's is shown smaller where there is less. */
export const PREVIEW_DEVICE_WIDTHS: Readonly<Record<PreviewDevice, number | null>> = { desktop: null, tablet: 768, mobile: 390 };

type Props = {
  url: string;
  /** Counts the app's starts: each new one reloads the page. */
  run: number | undefined;
  /** Grows each time the workspace wants the page reloaded. With a new `since`, the count begins again. */
  reloads: number;
  since: number;
  device: PreviewDevice;
  /** Called as soon as the page is in sight. Whoever set it removes it then. */
  onceInSight: (() => void) | null;
};

/** The page shown last, and the last reload that it had: whoever comes back finds what they typed there. */
let followed: { page: string; wish: string } | null = null;

/** Keeps the place of the running app, which the shell lays over it. */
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
    // Another page is loaded afresh by showing it.
    const isSettled = before && (before.page !== followed.page || before.wish === followed.wish);
    if (reloads > 0 && !isSettled) getLocalBridge()?.reloadPreview();
  }, [url, run, since, reloads]);

  return (
    <div className={`flex min-h-0 flex-1 justify-center px-3 ${width ? "bg-sunken pt-3" : ""} pb-3`}>
      <div className="max-w-full rounded-card border border-line bg-white" style={{ width: width ? width + 2 : "100%" }}>
        <div ref={placeholder} data-preview-surface="" className="h-full overflow-hidden rounded-[inherit]">
          {picture && <img src={picture.url} alt="" className="max-w-none" style={{ width: picture.width }} />}
        </div>
      </div>
    </div>
  );
}

/** Timeout in ms for the screenshot. The live page covers menus and dialogs, so it makes way after this time in any case. */
const SCREENSHOT_TIMEOUT_MS = 300;

/**
 * Screenshot that stands in for the live page while a menu or dialog is open over it. A late one is shown when it arrives,
 * unless the menu was closed meanwhile.
 */
function useStillPicture(wanted: boolean, place: RefObject<HTMLElement | null>) {
  const [picture, setPicture] = useState<{ url: string; width: number } | null>(null);
  const [makesWay, setMakesWay] = useState(false);
  useEffect(() => {
    if (!wanted) return;
    let isWanted = true;
    const take = async () => {
      const width = place.current?.clientWidth ?? 0;
      const url = await getLocalBridge()?.picturePreview();
      if (!url) return;
      await Object.assign(new Image(), { src: url }).decode();
      if (isWanted) setPicture({ url, width });
    };
    // Remove the previous menu's screenshot. It stays under the live page until now: without it, closing a menu would flash.
    setPicture(null);
    const taken = take().catch(() => {});
    void withTimeout(taken, SCREENSHOT_TIMEOUT_MS).then(() => isWanted && setMakesWay(true));
    return () => {
      isWanted = false;
      setMakesWay(false);
    };
  }, [wanted, place]);
  return { picture, makesWay };
}
