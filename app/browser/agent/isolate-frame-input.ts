/** Protects against clickjacking: input for one frame can't reach another one that moves under the pointer or takes the focus. */
import { setTimeout as pause } from "node:timers/promises";
import { WORLD } from "../form-input-script.ts";
import type { PageConnection } from "../page-connection.ts";
import { framesOf, type PageFrame, readIn, worldIn } from "./page-frames.ts";

/** Timeout in ms for frames that don't say whether they ignored input. */
const PATIENCE_MS = 500;
/** Interval in ms at which frames in new processes are looked for. */
const LOOK_MS = 5;
let count = 0;

/**
 * Runs `press` while all documents except those of `own` ignore this kind of input, also documents that the page adds meanwhile. Returns
 * whether another frame would have received it.
 */
export async function withOtherFramesBlocked(
  page: PageConnection,
  own: readonly PageFrame[],
  kind: "mouse" | "keys",
  press: () => Promise<void>,
): Promise<boolean> {
  const id = ++count;
  const block = `globalThis.velmoIgnore?.(globalThis.velmoOwn === ${id} ? null : "${kind}")`;
  const unblock = "globalThis.velmoIgnore?.(null)";
  /** Runs a script in all current and later documents of a process. It waits while they are busy or show a dialog. */
  const runInAll = (source: string, session: string) =>
    page.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true }, session);
  /** The scripts that block input, by DevTools session. */
  const blocks = new Map<string, ReturnType<typeof runInAll>>();
  function blockAll() {
    for (const session of ["", ...page.frameSessions()]) if (!blocks.has(session)) blocks.set(session, runInAll(block, session));
    return Promise.allSettled(blocks.values());
  }
  /** If a response is late, both scripts stay: the second one cancels the first one in later documents, too. */
  async function unblockAll(session: string, blocked: ReturnType<typeof runInAll>) {
    const scripts = await Promise.all([blocked, runInAll(unblock, session)]);
    for (const script of scripts) await page.send("Page.removeScriptToEvaluateOnNewDocument", script, session);
  }
  async function markOwn() {
    const worlds = await Promise.all(own.map((frame) => worldIn(page, frame).catch(() => null)));
    const frames = await framesOf(page);
    const marked = own.map(async ({ id: frameId, document, session }, at) => {
      const contextId = worlds[at];
      // The frame may have navigated.
      if (contextId && frames.some((frame) => frame.id === frameId && frame.document === document))
        await page.send("Runtime.evaluate", { expression: `globalThis.velmoOwn = ${id}`, contextId }, session);
    });
    await Promise.all(marked);
  }
  async function hasHitOther() {
    const others = (await framesOf(page)).filter(({ id }) => !own.some((frame) => frame.id === id));
    const hits = others.map((frame) => readIn<boolean>(page, frame, "globalThis.velmoHasIgnored").catch(() => false));
    return (await Promise.all(hits)).includes(true);
  }
  /** A dialog opened by the input blocks all frames, so they can't respond. */
  async function late() {
    for (let waited = 0; waited < PATIENCE_MS && page.dialog() === null; waited += 50) await pause(50);
    return false;
  }

  await markOwn();
  const looking = setInterval(blockAll, LOOK_MS);
  try {
    await blockAll();
    // Frames of other processes may be gone, but the page itself must respond.
    await blocks.get("");
    await press();
  } finally {
    clearInterval(looking);
    for (const [session, blocked] of blocks) void unblockAll(session, blocked).catch(() => {});
  }
  return Promise.race([hasHitOther().catch(() => false), late()]);
}
