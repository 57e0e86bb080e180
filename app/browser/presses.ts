/** Who presses something in a page, and what the page may do only because somebody just has. */
import { setTimeout as pause } from "node:timers/promises";
import type { WebContents } from "electron";

/** How long after a click or key a page may open a window. */
const PRESS_LASTS = 5_000;
/** "Download all" is one click; a page that nobody touched saves the one file that its address stands for. */
const FILES_FOR_PRESS = 20;
/** Whoever types looks away for so long. */
const TYPING_RESTS = 2_000;
/** And for so long at the card whose number they copy. */
const SECRET_RESTS = 20_000;
const LONGEST_WAIT = 10_000;

type Presses = {
  pressed: number;
  byAgent: boolean;
  files: number;
  /** How many presses of the agent's are on their way. */
  underWay: number;
  /** When the person last pressed a key. */
  typed: number;
  /** Whether the person pressed something since the agent left the caret somewhere. */
  isPersons: boolean;
};
const pages = new WeakMap<WebContents, Presses>();

export function followPresses(page: WebContents) {
  if (pages.has(page)) return;
  const given: Presses = { pressed: 0, byAgent: false, files: 1, underWay: 0, typed: 0, isPersons: false };
  pages.set(page, given);
  const noteKey = () => {
    if (!given.underWay) Object.assign(given, { typed: Date.now(), isPersons: true });
  };
  page.on("input-event", (_event, { type }) => {
    if (/^(?:keyDown|rawKeyDown|char)$/.test(type)) noteKey();
    if (type === "mouseDown" && !given.underWay) given.isPersons = true;
    if (/^(?:mouseDown|keyDown|rawKeyDown|touchStart|gestureTap)$/.test(type))
      Object.assign(given, { pressed: Date.now(), byAgent: given.underWay > 0, files: FILES_FOR_PRESS });
  });
  page.on("did-navigate", () => {
    given.isPersons = false;
  });
  // Keys in a frame that has a process of its own come only this way.
  page.on("before-input-event", noteKey);
}

/** Sends input of the agent's, which is not the person's. */
export async function asAgent<Result>(page: WebContents, send: () => Promise<Result>): Promise<Result> {
  const given = pages.get(page);
  if (given) given.underWay++;
  try {
    return await send();
  } finally {
    if (given) given.underWay--;
  }
}

/** Whether the caret is where the person has put it. */
export const isPersonsCaret = (page: WebContents) => pages.get(page)?.isPersons === true;

/** The agent leaves the caret where it acted, or has given it back. */
export function leaveCaret(page: WebContents, isPersons = false) {
  const given = pages.get(page);
  if (given) given.isPersons = isPersons;
}

/** Whether the person has not typed for so long that they may be done with a field. */
export const isLongAtRest = (page: WebContents) => Date.now() - (pages.get(page)?.typed ?? 0) > SECRET_RESTS;

/** Waits until the person types no more: a field that the agent goes to would get the rest of their words. False when they go on. */
export async function typingRests(page: WebContents, isSecret = false): Promise<boolean> {
  const rest = isSecret ? SECRET_RESTS : TYPING_RESTS;
  const isTyping = () => Date.now() - (pages.get(page)?.typed ?? 0) < rest;
  for (const end = Date.now() + LONGEST_WAIT; isTyping() && Date.now() < end; ) await pause(100);
  return !isTyping();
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
