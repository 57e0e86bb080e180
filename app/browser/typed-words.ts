/** What the person has written into a page and not sent. */
import { setTimeout as pause } from "node:timers/promises";
import type { WebContents } from "electron";
import TYPING from "./page/typing.js?raw";

/** A world of scripts that the page can't reach. */
const WORLD = 1292;

export function followTyping(page: WebContents) {
  // A page that ends meanwhile has nothing to follow.
  const follow = () => void page.executeJavaScriptInIsolatedWorld(WORLD, [{ code: TYPING }]).catch(() => {});
  // People write before a slow page is whole.
  page.on("did-navigate", follow).on("dom-ready", follow);
}

/** The next key is the agent's, and writes no words of the person's. A page that hangs isn't waited for. */
export async function announceAgentKey(page: WebContents) {
  const told = page.executeJavaScriptInIsolatedWorld(WORLD, [{ code: "globalThis.velmoAgentKey?.()" }]).catch(() => {});
  await Promise.race([told, pause(500)]);
}

/** When the last of it was typed, and when somebody last pressed something there. */
export type Written = { typed: number; pressed: number };

/** What would be lost with one frame of the page, which is named by its place in those around it. A page that hangs tells nothing. */
export async function writtenIn(page: WebContents, frame: readonly number[]): Promise<Written | null> {
  if (!page.getURL()) return null;
  const code = `globalThis.velmoWritten?.(${JSON.stringify(frame)}) ?? null`;
  const over = new AbortController();
  const late = pause(2_000, null, { signal: over.signal }).catch(() => null);
  const told = page.executeJavaScriptInIsolatedWorld(WORLD, [{ code }]).catch(() => null);
  const written = await Promise.race([told, late]);
  over.abort();
  return written;
}
