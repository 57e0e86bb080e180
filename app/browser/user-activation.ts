/** Who presses something in a page, and what the page may do only because somebody just has. */
import type { WebContents } from "electron";

/** How long after a click or key a page may open a window. */
const PRESS_LASTS = 5_000;
/** "Download all" is one click; a page that nobody touched saves the one file that its address stands for. */
const FILES_FOR_PRESS = 20;

type Presses = {
  pressed: number;
  byAgent: boolean;
  files: number;
  /** How many presses of the agent's are on their way. */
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

/** Whether the keys that arrive now are the agent's. */
export const isAgentPressing = (page: WebContents) => Boolean(pages.get(page)?.underWay);

/** The person sends the page somewhere, which may be a file. */
export function letSaveOne(page: WebContents) {
  const given = pages.get(page);
  if (given) given.files = Math.max(given.files, 1);
}
