/** Tracks user activation: whether the person or the agent clicked or pressed a key last, and what the page may do because of it. */
import type { WebContents } from "electron";

/** Time in ms after a click or key press during which the page may open a window. */
const PRESS_LASTS = 5_000;
/**
 * Maximum number of downloads per click or key press: "Download all" is one click. Before any input, a page may save one file, the one its
 * URL points to.
 */
const FILES_FOR_PRESS = 20;

type Presses = {
  pressed: number;
  byAgent: boolean;
  files: number;
  /** Number of agent inputs that are being sent. */
  underWay: number;
};
const pages = new WeakMap<WebContents, Presses>();

export function trackUserActivation(page: WebContents) {
  if (pages.has(page)) return;
  const given: Presses = { pressed: 0, byAgent: false, files: 1, underWay: 0 };
  pages.set(page, given);
  page.on("input-event", (_event, { type }) => {
    if (/^(?:mouseDown|keyDown|rawKeyDown|touchStart|gestureTap)$/.test(type))
      Object.assign(given, { pressed: Date.now(), byAgent: given.underWay > 0, files: FILES_FOR_PRESS });
  });
}

/** Sends input for the agent, so that it doesn't count as the person's. */
export async function asAgent<Result>(page: WebContents, send: () => Promise<Result>): Promise<Result> {
  const given = pages.get(page);
  if (given) given.underWay++;
  try {
    return await send();
  } finally {
    if (given) given.underWay--;
  }
}

/** Consumes the user activation: one click or key press may open one window. */
export function mayOpenWindow(page: WebContents): boolean {
  const given = pages.get(page);
  if (!given || Date.now() - given.pressed > PRESS_LASTS) return false;
  given.pressed = 0;
  return true;
}

/** Whether the last click or key press on the page was just now, and by the person, not the agent. */
export function isPersonPressing(page: WebContents): boolean {
  const given = pages.get(page);
  return given !== undefined && !given.byAgent && Date.now() - given.pressed <= PRESS_LASTS;
}

/** Whether the last click or key press on the page was the agent's. */
export const wasAgentPressing = (page: WebContents) => pages.get(page)?.byAgent ?? false;

/** Fullscreen and pointer lock are never granted after the agent's input, only after the person's. */
export const mayTakeScreen = (page: WebContents) => !wasAgentPressing(page);

export function maySaveFile(page: WebContents): boolean {
  const given = pages.get(page);
  return given ? given.files-- > 0 : false;
}

/** Whether input events that arrive now come from the agent. */
export const isAgentPressing = (page: WebContents) => Boolean(pages.get(page)?.underWay);

/** Allows one download after a navigation: the URL may be a file. */
export function allowOneDownload(page: WebContents) {
  const given = pages.get(page);
  if (given) given.files = Math.max(given.files, 1);
}
