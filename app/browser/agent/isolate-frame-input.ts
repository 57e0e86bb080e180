/** Protects against clickjacking: input for one frame can't reach another one that moves under the pointer or takes the focus. */
import { setTimeout as pause } from "node:timers/promises";
import { WORLD } from "../form-input-script.ts";
import type { PageConnection } from "../page-connection.ts";
import { scriptCall } from "../page-script.ts";
import BLOCK from "./page/block-input.js?raw";
import { framesOf, type PageFrame, readIn } from "./page-frames.ts";

/** Timeout in ms for frames that don't respond. */
const PATIENCE_MS = 500;
/** Interval in ms at which new frames are looked for. */
const LOOK_MS = 5;
const EVENTS = {
  mouse: ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"],
  keys: ["keydown", "keypress", "keyup", "beforeinput"],
};

/**
 * Runs `press` while all frames except `own` block this kind of input, also those that the page adds meanwhile. Returns whether another
 * frame would have received it.
 */
export async function withOtherFramesBlocked(
  page: PageConnection,
  own: readonly PageFrame[],
  kind: keyof typeof EVENTS,
  press: () => Promise<void>,
): Promise<boolean> {
  const block = scriptCall(BLOCK, EVENTS[kind]);
  // New frames don't know yet that this input comes from the agent.
  const source = `if (self !== top) { globalThis.velmoAgent?.("presses"); ${block} }`;
  /** Removes the script for new documents, by DevTools session. */
  const removals = new Map<string, () => Promise<unknown>>();
  function blockNewFrames(runImmediately: boolean) {
    const sessions = ["", ...page.frameSessions()].filter((session) => !removals.has(session));
    const added = sessions.map((session) => {
      const script = { source, worldName: WORLD, runImmediately };
      const sent = page.send("Page.addScriptToEvaluateOnNewDocument", script, session);
      removals.set(session, async () => page.send("Page.removeScriptToEvaluateOnNewDocument", await sent, session));
      // The frame may be gone.
      return sent.catch(() => {});
    });
    return Promise.all(added);
  }
  const inFrames = async (frames: PageFrame[], code: string) =>
    Promise.all(frames.map((frame) => readIn<boolean>(page, frame, code).catch(() => false)));
  async function unblock() {
    await Promise.allSettled([...removals.values()].map((remove) => remove()));
    return inFrames(await framesOf(page), "globalThis.velmoOpen?.() ?? false");
  }
  /** A dialog opened by the input blocks all frames, so they can't respond. */
  async function late() {
    for (let waited = 0; waited < PATIENCE_MS && page.dialog() === null; waited += 50) await pause(50);
    return [];
  }

  await blockNewFrames(false);
  const isOwn = ({ id, document }: PageFrame) => own.some((frame) => frame.id === id && frame.document === document);
  const others = (await framesOf(page)).filter((frame) => !isOwn(frame));
  if (others.length) await Promise.race([inFrames(others, block), late()]);
  const looking = setInterval(() => blockNewFrames(true), LOOK_MS);
  let pressed: boolean[] = [];
  try {
    await press();
  } finally {
    clearInterval(looking);
    pressed = await Promise.race([unblock().catch(() => []), late()]);
  }
  return pressed.includes(true);
}
