/** The agent's tools that act on a page: click, type, scroll and others. They send real input events. */
import { setTimeout as pause } from "node:timers/promises";
import { callStopped } from "../../tools/call-context.ts";
import type { ToolArguments, ToolResult } from "../../tools/tool-server.ts";
import { isFormResponse } from "../form-resubmission.ts";
import { connectTo } from "../page-connection.ts";
import { type ChosenTab, failure, isStillThere, numberFrom, waitForLoad } from "./chosen-tab.ts";
import { click } from "./clicking.ts";
import { withUnloadPrompt } from "./confirm-unload.ts";
import {
  type ActionContext,
  askIfRisky,
  type Collaborators,
  elementOf,
  isGiven,
  mouse,
  Refused,
  report,
  send,
  snapshotTabs,
} from "./dispatch-input.ts";
import { onElement } from "./on-element.ts";
import { describeTab, pageContent, quote } from "./page-content.ts";
import { CHANGED, infoOf, openFrames, type Point, pointOf } from "./page-element.ts";
import { readIn } from "./page-frames.ts";
import { protectedFieldReason } from "./protected-fields.ts";
import { pageIncludes } from "./read-page.ts";
import { riskOf } from "./risk.ts";
import { refusalOf } from "./site-access.ts";
import { key, lastInputs, type } from "./typing.ts";

/** Tools that move the focus. */
const TAKES_FOCUS = new Set(["click", "type", "key"]);
/**
 * act takes a snapshotTabs result before running one of these and passes it to the action as
 * `before`; the other tools, such as scroll and hover, get null there.
 */
const MAY_LEAD_AWAY = new Set([...TAKES_FOCUS, "select_option", "reload"]);
const SENDS_AGAIN =
  "Not reloaded: this page answers a form that was sent, and loading it again would send the form again. Use navigate to open an address afresh, or ask the user to press Reload if the form is to be sent once more.";

/**
 * Sends one mouse wheel event at a point, so what scrolls depends on what lies under that point.
 * For example, "up" with 300 picks [0, -1], which gives deltaX 0 and deltaY -300.
 */
async function scroll(tab: ActionContext, { ref, direction, amount }: ToolArguments): Promise<ToolResult> {
  const ways: Record<string, [number, number]> = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] };
  // Object.hasOwn keeps inherited names out: "constructor" would otherwise find a function on the
  // prototype and pass the check below.
  const way = typeof direction === "string" && Object.hasOwn(ways, direction) ? ways[direction] : undefined;
  if (!way) return failure("direction must be up, down, left or right.");
  const pixels = numberFrom(amount, { usual: 600, least: 1, most: 5_000 });
  const middle = () =>
    readIn<Point>(tab.connection, tab.frames[0]!, "({ x: Math.round(innerWidth / 2), y: Math.round(innerHeight / 2) })");
  // Both branches give page coordinates: pointOf converts from the element's frame, and the middle
  // is measured in frames[0], the main frame, which needs no conversion.
  const at = isGiven(ref) ? (await pointOf(tab.connection, await elementOf(tab, ref))).at : await middle();
  const wheel = { type: "mouseWheel", ...at, deltaX: way[0] * pixels, deltaY: way[1] * pixels } as const;
  await send(tab, () => tab.connection.send("Input.dispatchMouseEvent", wheel));
  await pause(200);
  return report(tab, `Scrolled ${direction} ${pixels}px.`);
}

/**
 * Calls "choose" twice. The first answer supplies an error, the list of choices or the label that
 * was found; the risk of that label is then put to askIfRisky, and only the second answer's
 * `chosen` counts as success.
 */
async function selectOption(tab: ActionContext, { ref, option }: ToolArguments): Promise<ToolResult> {
  const element = await elementOf(tab, ref);
  if (typeof option !== "string" || !option) return failure("Which option?");
  const info = await infoOf(tab.connection, element);
  // This check comes before "choose", so the choices of a protected field are not listed to the
  // agent.
  const reason = protectedFieldReason(info);
  if (reason) return failure(reason);
  type Choice = { error?: string; choices?: string[]; found?: string; chosen?: boolean };
  const { error, choices, found = "" } = await onElement<Choice>(tab.connection, element, "choose", option);
  if (error) return failure(error);
  if (choices) {
    const list = choices.map((choice) => `- ${quote(choice)}`).join("\n");
    return failure(`No such option. The choices are:\n${pageContent(tab.tabs.state(tab.id)!, list)}`);
  }
  // Some pages act as soon as an option is selected.
  await askIfRisky(tab, riskOf(found, { language: info.language, isOption: true }));
  // The page may have changed while askIfRisky was awaited, so the found label goes along and a
  // choice that fails now is reported as CHANGED.
  const { chosen } = await onElement<Choice>(tab.connection, element, "choose", option, found);
  return chosen ? report(tab, `Chose ${quote(found)}.`) : failure(CHANGED);
}

/**
 * Without `text` and `gone` this is a plain wait. With both, one pass must find the first present
 * and the second absent. `seconds` has no effect once either is given.
 */
async function waitFor(tab: ActionContext, { text, gone, seconds }: ToolArguments): Promise<ToolResult> {
  const wanted = typeof text === "string" ? text : null;
  const unwanted = typeof gone === "string" ? gone : null;
  if (wanted === null && unwanted === null) {
    const wait = numberFrom(seconds, { usual: 1, least: 0, most: 10 });
    // Sleeps in steps of 100 ms so that a stopped call ends the wait early; a wait of 0 skips the
    // loop.
    for (const end = Date.now() + wait * 1_000; Date.now() < end && !callStopped(); ) await pause(100);
    return report(tab, `Waited ${wait} s.`);
  }
  const end = Date.now() + 20_000;
  for (;;) {
    // The text may appear after a navigation. The agent must be allowed on the new page too.
    const shown = { ...tab, visit: tab.tabs.inspect(tab.id)?.visit ?? tab.visit };
    const refused = await refusalOf(shown, tab.permit);
    // A refusal counts only while the tab is still on the visit it was worked out for. After
    // another navigation, the next pass asks again for the new page.
    if (refused && isStillThere(shown)) return failure(refused);
    const says = (words: string) => pageIncludes(tab.connection, tab.access, words);
    // A condition that was not given stays false and can't hold up the result: with only `gone`,
    // isMissing is false and isThere alone decides.
    let isMissing = wanted !== null && !(await says(wanted));
    let isThere = unwanted !== null && (await says(unwanted));
    // The page has changed during the check, so the result is unknown.
    if (!isStillThere(shown)) [isMissing, isThere] = [wanted !== null, unwanted !== null];
    if (!isMissing && !isThere) return report(tab, wanted !== null ? `“${wanted}” is on the page.` : `“${unwanted}” is gone.`);
    // Tested after the check, so the page is looked at at least once, even if the call has already
    // been stopped.
    if (Date.now() > end || callStopped()) {
      const what = isMissing ? `“${wanted}” has not appeared` : `“${unwanted}” is still there`;
      return { ...(await report(tab, `Still waiting after 20 seconds: ${what}.`)), isError: true };
    }
    await pause(250);
  }
}

/**
 * Keys are the tool names that act receives. It looks them up without a check, so a name that is
 * absent here would throw.
 */
const actions: Record<string, (tab: ActionContext, args: ToolArguments) => Promise<ToolResult>> = {
  click,
  type,
  key,
  scroll,
  select_option: selectOption,
  wait_for: waitFor,
  // Moves the pointer without pressing, then waits 300 ms so that a menu or tooltip has time to
  // open before the report.
  async hover(tab, { ref }) {
    const { at } = await pointOf(tab.connection, await elementOf(tab, ref));
    await mouse(tab, "mouseMoved", at);
    await pause(300);
    return report(tab, `Pointer is over ${ref}.`);
  },
  async reload(tab) {
    if (isFormResponse(tab.page)) return failure(SENDS_AGAIN);
    tab.page.reload();
    await waitForLoad(tab.page);
    // The error is read only after waitForLoad, when the outcome of the reload can be known.
    return tab.tabs.state(tab.id)?.error
      ? failure(`Not reloaded: ${describeTab(tab.tabs.state(tab.id))}`)
      : report(tab, "Reloaded.");
  },
};

export function createPageActions(collaborators: Collaborators) {
  /** Runs an action in a tab whose site the agent may use. `seen` returns the element of a ref, or throws. */
  return async function act(name: string, args: ToolArguments, tab: ChosenTab, seen: ActionContext["seen"]): Promise<ToolResult> {
    const connection = await connectTo(tab.page, "act on");
    if (TAKES_FOCUS.has(name)) connection.actWhile(tab.tabs.begin(tab.id));
    const before = MAY_LEAD_AWAY.has(name) ? await snapshotTabs({ ...tab, connection }) : null;
    // A click on a text field focuses it, but doesn't choose a caret position.
    const isChoice = name === "click" && seen(args.ref).role === "textbox";
    return tab.tabs.awake(tab.id, async () => {
      const frames = await openFrames(connection, collaborators.access);
      try {
        // Later spreads win, so a collaborator replaces a tab field of the same name.
        const acting = { ...tab, ...collaborators, connection, frames, seen, before };
        return await withUnloadPrompt(collaborators.confirm, tab.page, () => actions[name]!(acting, args));
      } catch (error) {
        // Tested before the page change, so a refusal keeps its own message even if the tab has
        // moved on meanwhile.
        if (error instanceof Refused) return failure(error.message);
        // The element is gone because the page has changed.
        if (!isStillThere(tab)) return failure(CHANGED);
        throw error;
      } finally {
        // Cleanup also runs after a failed action. A click on a text box forgets the last input,
        // other focus tools record theirs with the visit from before the action, and the remaining
        // tools leave the record alone.
        connection.actWhile(null);
        if (isChoice) lastInputs.delete(tab.page);
        else if (TAKES_FOCUS.has(name)) lastInputs.set(tab.page, { name, visit: tab.visit });
        // Frames of one process share a session, so frames with the sessions "", "" and "A" need
        // two releases, not three.
        const sessions = new Set(frames.map(({ session }) => session));
        for (const session of sessions) {
          // Handles in this group keep page objects alive until released, so an object id must not
          // be kept for a later action. Nothing waits for the release, and its failure is ignored
          // because the session may be gone.
          void connection.send("Runtime.releaseObjectGroup", { objectGroup: "velmo-agent" }, session).catch(() => {});
        }
      }
    });
  };
}
