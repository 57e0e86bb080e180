import { setTimeout as pause } from "node:timers/promises";
import type { Interaction } from "../../bridge/runner-records.ts";
import { riskOf } from "../../browser/agent/risk.ts";
import type { VisibleContent } from "./blank-page-check.ts";
import type { HiddenPage } from "./hidden-page.ts";
import { type InteractionReport, interpretInteraction, type Prepared } from "./interaction.ts";
import { missingValue } from "./missing-values.ts";
import INTERACTION_SCRIPT from "./page/interact.js?raw";
import LOOK from "./page/visible-content.js?raw";
import { changedParts, type Picture } from "./screenshot-diff.ts";

/** The same text as in `page/interact.js`. */
const NEW_WINDOW = "a new window";
/** What the page's console has reported: errors, and doubts that may have another cause. */
export type Heard = {
  errors: string[];
  doubts: string[];
  /** Moves errors with another explanation to the doubts, beginning at this index. */
  setAside: (from: number) => void;
  /** Whether the project's source contains this text literally. */
  isWritten: (text: string) => boolean;
  /** Called with the label of the button that is clicked, and with null after the page has responded. */
  onPress: (label: string | null) => void;
};
type Pressed = { noticed: string[]; mutated: boolean; failedCalls: string[] };

/** Fills in the page's main form, clicks its main button, and checks whether the person would notice any effect. */
export async function pressMainButton(
  page: HiddenPage,
  { errors, doubts, setAside, isWritten, onPress }: Heard,
): Promise<Interaction> {
  await page.resize(1280, 800);
  page.holdBack();
  const earlier = errors.length;
  const prepared = (await page.run(INTERACTION_SCRIPT)) as Prepared;
  if (!prepared.found) return interpretInteraction(prepared satisfies InteractionReport);
  const { label, isPressable, filled, guessed, restless, answersTyping } = prepared;
  /** Returns texts of the page that contain a missing value. */
  const missing = async () =>
    ((await page.read(LOOK)) as VisibleContent).noValue.filter(({ own }) => !isWritten(own)).map(({ said }) => said);
  const missedBefore = await missing();
  if (riskOf(label)?.category === "delete") {
    return interpretInteraction({ found: false, skippedBecause: "its main button deletes something, so it was not pressed" });
  }

  if (!isPressable) doubts.push(`"${label}" can't be pressed by pointer or finger: its style has pointer-events: none.`);

  const before = await page.look();
  // A second screenshot before the click shows which parts move by themselves.
  const moving = changed(before, await page.look());
  const moved = page.nextDocument().then(({ url, status }) => ({
    noticed: ["another page"],
    mutated: true,
    failedCalls: status >= 400 ? [`Request to ${url.slice(0, 120)} failed with HTTP ${status}`] : [],
  }));
  const press = (): Promise<Pressed> =>
    Promise.race([
      moved,
      (page.run("__velmoPress()") as Promise<Pressed>).catch(async (error) => {
        const next = await Promise.race([moved, pause(1_000, null)]);
        if (!next) throw error;
        return next;
      }),
    ]);
  onPress(label);
  let pressed = await press();
  const { held, downloads: started } = page.attempts();
  if (!pressed.noticed.length && !pressed.mutated && errors.length === earlier && !held.length && !started) {
    // A page that was rendered on the server may show its button before the script behind the button has loaded.
    await pause(1_500);
    pressed = await press();
  }
  onPress(null);
  const { held: heldBack, downloads } = page.attempts();
  const noticed = [...pressed.noticed, ...heldBack];
  if (downloads) noticed.push("a download");
  if (answersTyping) noticed.push("an answer to typing");
  if (pressed.mutated && !restless) noticed.push("a change of the page");
  // A screenshot shows changes that scripts don't see, such as in a canvas.
  if (!noticed.length) {
    const others = [...changed(before, await page.look())].filter((part) => !moving.has(part));
    if (others.length) noticed.push("another picture");
  }
  const value = (await missing()).find((said) => !missedBefore.includes(said));
  if (value) (guessed || page.lacking().length ? doubts : errors).push(missingValue(value));
  const lacksWindow = noticed.includes(NEW_WINDOW);
  if (lacksWindow) doubts.push(...errors.splice(earlier));
  setAside(earlier);
  const isExcused = lacksWindow || page.lacking().length > 0;
  if (isExcused) doubts.push(...pressed.failedCalls);
  return interpretInteraction({
    found: true,
    label,
    filled,
    noticed,
    problems: errors.slice(earlier).map((error) => error.split(/\s+at __velmoPress/)[0]!),
    rpcErrors: isExcused ? [] : pressed.failedCalls,
    // Forms that the browser itself would send are blocked in the page.
    isAnswered: !heldBack.length && !noticed.includes("a form"),
    restless: restless || moving.size > 0,
  } satisfies InteractionReport);
}

const changed = (before: Picture | null, after: Picture | null) =>
  before && after ? changedParts(before, after) : new Set<number>();
