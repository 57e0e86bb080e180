/** Protects against clickjacking: input for one frame can't hit another frame that moves under the pointer. */
import { setTimeout as pause } from "node:timers/promises";
import type { PageConnection } from "../page-connection.ts";
import { scriptCall } from "../page-script.ts";
import SHUT from "./page/block-input.js?raw";
import { framesOf, type PageFrame, readIn } from "./page-frames.ts";

/** Timeout in ms for frames that don't respond. */
const PATIENCE_MS = 500;

/** Runs `press` while all other frames block mouse input. Returns whether another frame would have been clicked. */
export async function withOtherFramesBlocked(
  page: PageConnection,
  frame: PageFrame,
  press: () => Promise<void>,
): Promise<boolean> {
  const others = (await framesOf(page)).filter(({ id }) => id !== frame.id);
  async function inOthers(code: string): Promise<boolean[]> {
    const answers = others.map((other) => readIn<boolean>(page, other, code).catch(() => false));
    // A dialog opened by the click blocks all frames, so they can't respond.
    const late = async () => {
      for (let waited = 0; waited < PATIENCE_MS && page.dialog() === null; waited += 50) await pause(50);
      return [];
    };
    return others.length ? Promise.race([Promise.all(answers), late()]) : [];
  }
  let pressed: boolean[] = [];
  await inOthers(scriptCall(SHUT));
  try {
    await press();
  } finally {
    pressed = await inOthers("globalThis.velmoOpen?.() ?? false");
  }
  return pressed.includes(true);
}
