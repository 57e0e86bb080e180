/** A press is for one page. What lies in the pages within it, or around it, takes none, however quickly it gets under the pointer. */
import { setTimeout as pause } from "node:timers/promises";
import type { PageConnection } from "../page-connection.ts";
import { callOf } from "../page-script.ts";
import SHUT from "./page/block-input.js?raw";
import { framesOf, type PageFrame, readIn } from "./page-frames.ts";

/** A frame that hangs is not waited for. */
const PATIENCE_MS = 500;

/** Presses something in one frame of a page while all others are shut. Gives whether one of those would have been pressed. */
export async function withOtherFramesBlocked(
  page: PageConnection,
  frame: PageFrame,
  press: () => Promise<void>,
): Promise<boolean> {
  const others = (await framesOf(page)).filter(({ id }) => id !== frame.id);
  async function inOthers(code: string): Promise<boolean[]> {
    const answers = others.map((other) => readIn<boolean>(page, other, code).catch(() => false));
    // A dialog that came with the press holds them all.
    const late = async () => {
      for (let waited = 0; waited < PATIENCE_MS && page.dialog() === null; waited += 50) await pause(50);
      return [];
    };
    return others.length ? Promise.race([Promise.all(answers), late()]) : [];
  }
  let pressed: boolean[] = [];
  await inOthers(callOf(SHUT));
  try {
    await press();
  } finally {
    pressed = await inOthers("globalThis.velmoOpen?.() ?? false");
  }
  return pressed.includes(true);
}
