/** Clicks an element with real mouse input, after checking what a click at that point would hit. */
import { setTimeout as pause } from "node:timers/promises";
import type { ToolArguments, ToolResult } from "../../tools/tool-server.ts";
import { failure, isStillThere } from "./chosen-tab.ts";
import {
  type ActionContext,
  askIfRisky,
  assertTabUnchanged,
  elementOf,
  fail,
  mouse,
  ownerOf,
  report,
  send,
} from "./dispatch-input.ts";
import { withOtherFramesBlocked } from "./isolate-frame-input.ts";
import type { PageElement } from "./on-element.ts";
import { clean } from "./page-content.ts";
import { CHANGED, clickTargetAt, findReplacement, infoOf, isFrameAt, type Point, pointOf } from "./page-element.ts";
import { frameSiteUrl, framesOf } from "./page-frames.ts";
import { approvalOf, riskOf } from "./risk.ts";

const IN_FRAME =
  "A page within the page lies at that place, and nothing was clicked. Read the page again and use a ref in that frame, or close what covers the element.";

/**
 * Asks the person for permission to read a frame of another site. Frames themselves are never clicked. Always returns an error, which tells
 * the agent how to go on.
 */
async function askAboutFrame(tab: ActionContext, element: PageElement): Promise<ToolResult> {
  const { node } = await tab.connection.send("DOM.describeNode", { objectId: element.objectId }, element.frame.session);
  const frame = (await framesOf(tab.connection)).find(
    ({ owner, parent }) => owner === node.backendNodeId && parent?.id === element.frame.id,
  );
  if (!frame) return failure("That frame shows no page now. Read the page again.");
  const known = tab.frames.some(({ id }) => id === frame.id);
  const answer = known ? { ok: true as const } : await tab.permit(frameSiteUrl(frame));
  if (!answer.ok) return failure(answer.reason);
  return failure(
    "That is a page within the page, and nothing was clicked. You may read it: call read_page again and use the refs in it.",
  );
}

/** Whether the second click of a double click is safe: the first one may have opened something risky at that point. */
async function mayPressAgain(tab: ActionContext, element: PageElement, inside: Point): Promise<boolean> {
  await pause(60);
  if (tab.connection.dialog() !== null || !isStillThere(tab)) return false;
  const now = await clickTargetAt(tab.connection, element, inside);
  if (!now || (await isFrameAt(tab.connection, element, inside))) return false;
  assertTabUnchanged(tab);
  return !now.isListEntry && (now.isEditable || !riskOf(now.words, { ...now, ...ownerOf(tab, now.element.frame) }));
}

export async function click(tab: ActionContext, { ref, double }: ToolArguments): Promise<ToolResult> {
  /** What the person has confirmed: the whole label, and its risk. */
  let confirmed: string | null = null;
  for (let tries = 0; tries < 4; tries++) {
    const wanted = await elementOf(tab, ref);
    const info = await infoOf(tab.connection, wanted);
    if (info.isFrame) return askAboutFrame(tab, wanted);
    const { inside, at } = await pointOf(tab.connection, wanted);
    // Hover first: elements that appear only under the pointer must be checked too.
    await mouse(tab, "mouseMoved", at);
    await pause(60);
    const element = (await findReplacement(tab.connection, wanted, inside, tab.seen(ref))) ?? fail(CHANGED);
    const target = await clickTargetAt(tab.connection, element, inside);
    assertTabUnchanged(tab);
    if (!target) continue;
    if (await isFrameAt(tab.connection, element, inside)) {
      return failure(IN_FRAME);
    }
    if (target.isDisabled)
      return failure("That element is disabled now, and nothing was clicked. The page may want something else first.");
    if (target.isListEntry) return failure("A click there would choose an entry, and nothing was clicked. Use select_option.");
    const risk = target.isEditable ? null : riskOf(target.words, { ...target, ...ownerOf(tab, target.element.frame) });
    const approval = `${target.words}\n${approvalOf(risk, target)}`;
    if (risk && confirmed !== approval) {
      await askIfRisky(tab, risk, target.element);
      confirmed = approval;
      // Check the element again: the page may have changed while the person was asked.
      continue;
    }
    assertTabUnchanged(tab);
    const button = { button: "left", buttons: 1 };
    const press = async (clickCount: number) => {
      await send(tab, () => mouse(tab, "mousePressed", at, { ...button, clickCount }));
      await send(tab, () => mouse(tab, "mouseReleased", at, { button: "left", clickCount }));
    };
    let isTwice = false;
    const hitOtherFrame = await withOtherFramesBlocked(tab.connection, [element.frame], "mouse", async () => {
      assertTabUnchanged(tab);
      await press(1);
      // A click that the person has confirmed isn't repeated.
      isTwice = double === true && confirmed === null && (await mayPressAgain(tab, element, inside).catch(() => false));
      if (isTwice) await press(2);
    });
    if (hitOtherFrame) return failure(IN_FRAME);
    const text = clean(target.words).slice(0, 60);
    const why = confirmed === null ? ": the first click changed what lies there" : "";
    const once = double === true && !isTwice ? ` once only${why}` : "";
    // Warn the agent against a retry: a slow shop would charge the person twice.
    const retryWarning = confirmed === null ? "" : " The user agreed to this once: see what comes of it before you do it again.";
    return report(tab, `Clicked ${ref}${text ? ` (${JSON.stringify(text)})` : ""}${once}.${retryWarning}`, target.isForFile);
  }
  return failure(CHANGED);
}
