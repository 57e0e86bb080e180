/** What the person types into a page. Until it is sent, nothing that the agent does there may lead the page away. */
import { setTimeout as pause } from "node:timers/promises";
import type { WebContents } from "electron";

/** Some links wait a little before they lead on. */
const KEPT_FOR = 5_000;

type Typing = {
  /** The person pressed keys in the document that is there. */
  hasTyped: boolean;
  /** How many presses of the agent's are on their way. */
  byAgent: number;
  keptUntil: number;
  /** Where a page wanted to go that was kept. */
  wanted: string | null;
};
const pages = new WeakMap<WebContents, Typing>();

export function followTyping(page: WebContents) {
  const typing: Typing = { hasTyped: false, byAgent: 0, keptUntil: 0, wanted: null };
  pages.set(page, typing);
  const entered = (isKey: boolean) => {
    if (typing.byAgent) return;
    // The person may go where they like.
    typing.keptUntil = 0;
    typing.hasTyped ||= isKey;
  };
  page.on("input-event", (_event, { type }) => {
    if (/^(?:rawKeyDown|keyDown|char|mouseDown|touchStart|gestureTap)$/.test(type)) entered(/key|char/i.test(type));
  });
  // Keys in a frame that has a process of its own come only this way.
  page.on("before-input-event", (_event, { type }) => entered(type === "keyDown"));
  // "Paste" needs no key.
  page.on("context-menu", (_event, { isEditable }) => entered(isEditable));
  page.on("did-navigate", () => Object.assign(typing, { hasTyped: false, keptUntil: 0, wanted: null }));
  page.on("will-navigate", (event) => {
    if (Date.now() > typing.keptUntil) return;
    event.preventDefault();
    typing.wanted = event.url;
  });
  // Steps back and forward are not announced.
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (Date.now() > typing.keptUntil || !isMainFrame || isSameDocument) return;
    typing.wanted = url;
    // Not while the browser is still telling of it.
    setImmediate(() => page.isDestroyed() || page.stop());
  });
}

export const hasTyped = (page: WebContents) => pages.get(page)?.hasTyped ?? false;

/** Sends input of the agent's, which is not the person's. */
export async function asAgent<Result>(page: WebContents, send: () => Promise<Result>): Promise<Result> {
  const typing = pages.get(page);
  if (typing) typing.byAgent++;
  try {
    return await send();
  } finally {
    if (typing) typing.byAgent--;
  }
}

export const isAgentPressing = (page: WebContents) => Boolean(pages.get(page)?.byAgent);

/** Whether the page has to stay where it is, whatever the agent's next press makes it do. */
export function keepPage(page: WebContents, isKept: boolean) {
  const typing = pages.get(page);
  if (typing) Object.assign(typing, { keptUntil: isKept ? Date.now() + KEPT_FOR : 0, wanted: null });
}
/** Where the page would have gone since, had it not been kept. */
export async function wayNotTaken(page: WebContents): Promise<string | null> {
  const typing = pages.get(page);
  if (!typing) return null;
  for (let waited = 0; waited < 600 && Date.now() < typing.keptUntil && typing.wanted === null; waited += 50) await pause(50);
  const { wanted } = typing;
  typing.wanted = null;
  return wanted;
}
