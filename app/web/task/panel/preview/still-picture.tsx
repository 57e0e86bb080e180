import { type RefObject, useEffect, useState } from "react";
import { withTimeout } from "../../../../common/with-timeout.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";

/** Timeout in ms for the screenshot. The live page covers menus and dialogs, so it makes way after this time in any case. */
const SCREENSHOT_TIMEOUT_MS = 300;

/**
 * Screenshot that stands in for the live page while a menu or dialog is open over it. A late one is shown when it arrives,
 * unless the menu was closed meanwhile. `makesWay`: the page must be hidden now.
 */
export function useStillPicture(wanted: boolean, place: RefObject<HTMLElement | null>) {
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
  return {
    picture: picture && <img src={picture.url} alt="" className="max-w-none" style={{ width: picture.width }} />,
    makesWay,
  };
}
