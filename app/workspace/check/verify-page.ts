/// <reference path="../../build.d.ts" />

import { availableParallelism, loadavg } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import type { Interaction, PageCheck, QualityFinding } from "../../bridge/runner-records.ts";
import { riskOf } from "../../browser/agent/risk.ts";
import { appearance, type Look } from "./appearance.ts";
import { type HiddenPage, openHiddenPage } from "./hidden-page.ts";
import { type InteractionReport, interactionErrorLines, interpretInteraction, type Prepared } from "./interaction.ts";
import INTERACT from "./page/interact.js?raw";
import LOOK from "./page/look.js?raw";
import MEASURE from "./page/measure.js?raw";
import STYLING from "./page/styling.js?raw";
import { changedParts, type Picture } from "./picture.ts";
import { type FailedRequest, type Measures, qualityFindings, VIEWPORTS } from "./quality.ts";
import { missingData, outsideFailures, ownFailures, withoutOutsideErrors } from "./requests-judged.ts";
import { utilityStylingProblem } from "./styling.ts";

const IGNORED =
  /Download the React DevTools|favicon\.ico|\[vite\] connect|\[HMR\]|Electron Security Warning|ResizeObserver loop|ERR_BLOCKED_BY_CLIENT|ERR_SOCKS/i;
/** What nobody is there to allow, choose or plug in. */
const NOBODY_THERE =
  /NotAllowedError|AbortError|Requested device not found|User denied|GeolocationPositionError|(?:Read|Write) permission denied/;
const FATAL =
  /^Uncaught|Failed to load module script|Failed to fetch dynamically imported module|Unhandled Runtime Error|Minified React error|The above error occurred in/i;
/** Wrong whatever a page got for an answer: a script that can't be read. */
const UNREADABLE =
  /^Uncaught (?:\(in promise\) )?SyntaxError: (?!Failed to execute)(?!.*JSON)|Failed to load module script|Failed to resolve module specifier/;
/** What a refusal itself is called, and what a page says that gave up before. */
const REFUSED = /Failed to fetch|net::ERR_FAILED|Network ?Error|\btime(?:d )?-?out/i;
/** What only the window of a desktop app has; its page is right all the same. */
const NEEDS_DESKTOP = /__TAURI|reading '(?:invoke|transformCallback)'|ipcRenderer/;
/** As `interact.js` calls it. */
const NEW_WINDOW = "a new window";
const VIEWPORT_SETTLE_MS = 600;
/** How long a busy computer may take to give a page its new size. Some windows keep a width of their own. */
const RESIZE_MS = 2_000;
const MOST_FAILED_REQUESTS = 40;
/** How long a page that shows nothing yet is looked at again, once it has loaded. */
const PATIENCE_MS = 9_000;
/** With an error on the console, nothing more is likely to come. */
const PATIENCE_AFTER_ERROR_MS = 2_500;
/** A page that answers nothing for so long hangs. */
const HANGS_MS = 10_000;
/** How long files are waited for once the document itself is there. */
const FILES_MS = 12_000;

type Options = {
  /** How long the page may settle after it loaded. */
  settleMs?: number;
  /** How long the load is waited for; a slower page is judged as far as it got. */
  timeoutMs?: number;
  /** The limit of the whole check. */
  deadlineMs?: number;
  /** Whether an address is served by the project itself; without it, those of the page's own server. */
  isOwn?: (url: string) => boolean;
  /** Ends the check early when nobody waits for it any more. */
  signal?: AbortSignal;
};

/** Opens a running page in a window that nobody sees and judges whether it works, not merely whether it answers. Never rejects. */
export async function verifyPage(url: string, options: Options = {}): Promise<PageCheck> {
  const { settleMs = 2_000, timeoutMs = 45_000, deadlineMs = 75_000, signal } = options;
  const { origin } = new URL(url);
  const isOwn = (address: string) =>
    URL.canParse(address) && (new URL(address).origin === origin || options.isOwn?.(address) === true);
  const errors: string[] = [];
  const warnings: string[] = [];
  /** What was said after the page had been refused something, and may come of that. */
  const excused: string[] = [];
  const failed: FailedRequest[] = [];
  let loadFailure = "";
  const over = new AbortController();
  const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  const late = (seconds: number): PageCheck => ({
    ok: false,
    timedOut: true,
    blank: false,
    errors: [
      `The page did not finish loading and responding within ${Math.round(seconds / 1000)}s: a script on it may be stuck in an endless loop, or waiting on something that never answers.`,
    ],
  });

  let page: HiddenPage | undefined;
  try {
    page = await openHiddenPage({
      isOwn,
      onConsole(level, message, source) {
        if (level !== "error" || !message || IGNORED.test(message) || NOBODY_THERE.test(message) || /favicon\.ico/i.test(source))
          return;
        if (page?.lacking().length && REFUSED.test(message)) return;
        const [headline = ""] = message.split("\n");
        if (page?.goesWithout() && !UNREADABLE.test(message)) excused.push(headline.slice(0, 400));
        else if (FATAL.test(message) && !NEEDS_DESKTOP.test(message)) {
          // Some frameworks repeat an error with another trace each time.
          if (!errors.some((error) => error.startsWith(headline.slice(0, 800)))) errors.push(message.slice(0, 800));
        } else warnings.push(message.slice(0, 400));
      },
      onFailure(sentence) {
        loadFailure = sentence;
      },
      onFailedRequest(request) {
        if (failed.length < MOST_FAILED_REQUESTS) failed.push(request);
      },
    });
    const inspection = inspect(page);
    // The window's end fails whatever the inspection still waits for.
    inspection.catch(() => {});
    const result = await Promise.race([
      inspection,
      pause(deadlineMs, late(deadlineMs), { signal: ends }),
      hangs(page, Math.min(HANGS_MS, deadlineMs), ends).then(late),
    ]);
    return result.timedOut ? { ...result, warnings: warnings.slice(0, 10) } : result;
  } catch (error) {
    return { ok: false, errors: [(error as Error).message], warnings, blank: false };
  } finally {
    over.abort();
    await page?.close();
  }

  async function inspect(page: HiddenPage): Promise<PageCheck> {
    const arrived = page.nextDocument();
    const load = page.load(url).catch((error: Error) => {
      loadFailure ||= error.message;
    });
    // A file that never comes holds up the end of the load for good.
    const enough = arrived.then(() => pause(FILES_MS, undefined, { signal: ends }));
    await Promise.race([load, enough, pause(timeoutMs, undefined, { signal: ends })]);
    if (!loadFailure) await pause(settleMs);
    if (loadFailure) return { ok: false, errors: [loadFailure], warnings, blank: true };

    const { look, blank, problem } = await settled(page);
    const { title } = look;
    const isLacking = page.lacking().length > 0;
    // Some frameworks lay a page's own errors over it like those of a build.
    const isExcused =
      look.overlay === null ? isLacking : page.goesWithout() && /\b(?:runtime|console) \w*error/i.test(look.overlay);
    const overlay = isExcused ? null : look.overlay;
    const unseen = look.overlay ?? problem ?? (blank ? "The page shows nothing." : null);
    const status = page.status();
    const missing = ownFailures(failed, isOwn);
    const outside = outsideFailures(failed, isOwn);
    const isCutOff = outside.length > 0 && !page.hasOutside();
    const notes: string[] = [];
    let interaction: Interaction | undefined;
    let quality: QualityFinding[] = [];
    if (status >= 400) errors.unshift(`The page answers ${status}.`);
    if (overlay !== null) {
      errors.unshift(`Build error shown on the page: ${overlay || "(see the dev server log)"}`);
    } else if (unseen !== null) {
      // What an error of its own keeps from the screen, no answer would have brought.
      if (isExcused) excused.unshift(...(errors.length ? [] : [unseen.slice(0, 400)]));
      else if (problem && !isCutOff) errors.push(problem);
    } else {
      await optional("styling", async () => {
        const problem = utilityStylingProblem(await read(page, STYLING));
        // A stylesheet that is made in the page comes from outside.
        if (problem && !isCutOff) errors.push(problem);
      });
      // Before the button is pressed: what it opens is another page, or one that is held back.
      quality = await measure(page, failed);
      await optional("interaction", async () => {
        const before = errors.length;
        interaction = await interact(page, errors, excused);
        const lines = interactionErrorLines(interaction);
        // The console has said the same.
        if (lines.length) errors.splice(before);
        errors.push(...lines);
        if (interaction.note) notes.push(interaction.note);
      });
    }
    // A bundler's own message says more than the file that it could not make.
    if (overlay === null) errors.unshift(...missing, ...missingData(failed, isOwn, [...errors, ...excused]));
    const real = isCutOff ? withoutOutsideErrors(errors) : errors;
    if (outside.length) {
      notes.push(
        `Not loaded${isCutOff ? ", since this computer seems to have no way to the internet" : ""}: ${outside.slice(0, 5).join(", ")}`,
      );
    }
    const unchecked = isLacking || excused.length > 0;
    if (unchecked) {
      const lacking = page.lacking().slice(0, 3).join(", ");
      const missed = lacking
        ? `what the page does with the answer to ${lacking}, since a check sends nothing that could change data`
        : "what the page does with a window that it opens, since a check opens none";
      const seen = [...new Set(excused)].slice(0, 5).join(" | ");
      notes.unshift(`Not checked: ${missed}.${seen ? ` Seen meanwhile, and perhaps no fault of the app: ${seen}` : ""}`);
    }
    const ok = !real.length && (unseen === null || isExcused);
    return {
      ok,
      errors: real,
      warnings: warnings.slice(0, 10),
      blank: blank && !isExcused,
      title,
      quality,
      interaction,
      ...(notes.length ? { notes } : {}),
      ...(isCutOff && !ok && !real.length ? { cutOff: true } : {}),
      ...(ok && unchecked ? { unchecked: true } : {}),
    };
  }

  /** Looks until there is something to see, or nothing more is to be expected. */
  async function settled(page: HiddenPage) {
    const begun = Date.now();
    for (;;) {
      const seen = appearance((await read(page, LOOK)) as Look, await page.look());
      const patience = errors.length ? PATIENCE_AFTER_ERROR_MS : PATIENCE_MS;
      // Many a page first asks who is there, and shows the rest once that failed.
      const isWaiting = page.lacking().length > 0 && !page.goesWithout();
      const isThere = !seen.blank && !seen.problem && !isWaiting;
      if (isThere || seen.look.overlay !== null || Date.now() - begun > patience) return seen;
      await pause(500, undefined, { signal: ends });
    }
  }

  /** A check that breaks is always mentioned, never counted as a pass. */
  async function optional(name: string, check: () => Promise<void>) {
    try {
      await check();
    } catch (error) {
      warnings.push(`The ${name} check could not run: ${brief(error)}`);
    }
  }
}

const brief = (error: unknown) => (error as Error).message.slice(0, 200);

/** Settles when the page has been there and answered nothing for the given time; a busy computer gets more of it. */
async function hangs(page: HiddenPage, limit: number, signal: AbortSignal): Promise<number> {
  while (!signal.aborted) {
    await pause(500);
    const documents = page.documents();
    if (!documents) continue;
    const over = new AbortController();
    const patience = limit * Math.min(4, Math.max(1, loadavg()[0]! / availableParallelism()));
    const waited = pause(patience, true, { signal: AbortSignal.any([signal, over.signal]) }).catch(() => false);
    const answered = page.run("1").then(
      () => false,
      () => false,
    );
    const isSilent = await Promise.race([answered, waited]);
    over.abort();
    // A script that is sent while the page goes elsewhere may never be answered.
    if (isSilent && page.documents() === documents) return patience;
  }
  return new Promise(() => {});
}

/** Runs a script that only reads. A dev server may reload the page under it, so it gets a second try on the new document. */
async function read(page: HiddenPage, script: string): Promise<unknown> {
  const moved = page.nextDocument();
  try {
    return await page.read(script);
  } catch (error) {
    const next = await Promise.race([moved, pause(1_000, null)]);
    if (!next) throw error;
    await pause(1_000);
    return page.read(script);
  }
}

type Pressed = { noticed: string[]; mutated: boolean; failedCalls: string[] };

/** Fills in the page's main form and presses its main button, and looks as a person would whether anything came of it. */
async function interact(page: HiddenPage, errors: string[], excused: string[]): Promise<Interaction> {
  await resize(page, 1280, 800);
  page.holdBack();
  const earlier = errors.length;
  const prepared = (await page.run(INTERACT)) as Prepared;
  if (!prepared.found) return interpretInteraction(prepared satisfies InteractionReport);
  const { label, filled, restless, answersTyping } = prepared;
  if (riskOf(label)?.category === "delete") {
    return interpretInteraction({ found: false, skippedBecause: "its main button deletes something, so it was not pressed" });
  }

  const before = await page.look();
  // What moves by itself is known by another look before anything is pressed.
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
  let pressed = await press();
  if (!pressed.noticed.length && !pressed.mutated && errors.length === earlier && !page.attempts().held.length) {
    // A page that was made on the server may show its button a while before the button works.
    await pause(1_500);
    pressed = await press();
  }
  const { held: heldBack, downloads } = page.attempts();
  const noticed = [...pressed.noticed, ...heldBack];
  if (downloads) noticed.push("a download");
  if (answersTyping) noticed.push("an answer to typing");
  if (pressed.mutated && !restless) noticed.push("a change of the page");
  // The picture says what no script sees, such as a canvas.
  if (!noticed.length) {
    const others = [...changed(before, await page.look())].filter((part) => !moving.has(part));
    if (others.length) noticed.push("another picture");
  }
  const lacksWindow = noticed.includes(NEW_WINDOW);
  if (lacksWindow) excused.push(...errors.splice(earlier));
  const isExcused = lacksWindow || page.lacking().length > 0;
  if (isExcused) excused.push(...pressed.failedCalls);
  return interpretInteraction({
    found: true,
    label,
    filled,
    noticed,
    problems: errors.slice(earlier).map((error) => error.split(/\s+at __velmoPress/)[0]!),
    failedCalls: isExcused ? [] : pressed.failedCalls,
    isAnswered: !heldBack.length,
    restless: restless || moving.size > 0,
  } satisfies InteractionReport);
}

const changed = (before: Picture | null, after: Picture | null) =>
  before && after ? changedParts(before, after) : new Set<number>();

/** Gives the page another size, and time to settle in it. */
async function resize(page: HiddenPage, width: number, height: number) {
  page.resize(width, height);
  const end = Date.now() + RESIZE_MS;
  while ((await read(page, "innerWidth")) !== width && Date.now() < end) await pause(50);
  await pause(VIEWPORT_SETTLE_MS);
}

async function measure(page: HiddenPage, failed: FailedRequest[]): Promise<QualityFinding[]> {
  const measured: Record<string, Measures> = {};
  const notes: string[] = [];
  for (const { name, width, height } of VIEWPORTS) {
    const label = `${name} ${width}px`;
    try {
      await resize(page, width, height);
      measured[label] = (await read(page, MEASURE)) as Measures;
    } catch (error) {
      notes.push(`${label}: ${brief(error)}`);
    }
  }
  const findings = qualityFindings(measured, failed);
  if (notes.length) {
    findings.push({
      check: "unchecked",
      where: "load",
      detail: `the quality checks could not run (${notes.join("; ")}); look at the page yourself before calling it done`,
    });
  }
  return findings;
}
