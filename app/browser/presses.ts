/** What a page may do only because somebody has just pressed something in it. */
import type { WebContents } from "electron";
import { isAgentPressing } from "./typed-words.ts";

/** How long after a click or key a page may open a window. */
const PRESS_LASTS = 5_000;
/** "Download all" is one click; a page that nobody touched saves the one file that its address stands for. */
const FILES_FOR_PRESS = 20;

const pages = new WeakMap<WebContents, { pressed: number; byAgent: boolean; files: number }>();

export function followPresses(page: WebContents) {
  if (pages.has(page)) return;
  const given = { pressed: 0, byAgent: false, files: 1 };
  pages.set(page, given);
  page.on("input-event", (_event, { type }) => {
    if (/^(?:mouseDown|keyDown|rawKeyDown|touchStart|gestureTap)$/.test(type))
      Object.assign(given, { pressed: Date.now(), byAgent: isAgentPressing(page), files: FILES_FOR_PRESS });
  });
}

/** Each press is good for one window. */
export function mayOpenWindow(page: WebContents): boolean {
  const given = pages.get(page);
  if (!given || Date.now() - given.pressed > PRESS_LASTS) return false;
  given.pressed = 0;
  return true;
}

/** The whole screen and the pointer are the person's to give: for a press of the agent's no page gets them. */
export const mayTakeScreen = (page: WebContents) => !pages.get(page)?.byAgent;

export function maySaveFile(page: WebContents): boolean {
  const given = pages.get(page);
  return given ? given.files-- > 0 : false;
}

/** The person sends the page somewhere, which may be a file. */
export function letSaveOne(page: WebContents) {
  const given = pages.get(page);
  if (given) given.files = Math.max(given.files, 1);
}
