/// <reference path="../../build.d.ts" />

import { availableParallelism, loadavg } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import type { PageCheck, QualityFinding } from "../../bridge/runner-records.ts";
import { ask } from "../../programs/ports.ts";
import { appearance, type Look } from "./blank-page-check.ts";
import { classifyConsoleError } from "./console-errors.ts";
import { isData, type Missing, missingData, missingFiles, missingFromOutside } from "./failed-requests.ts";
import { type HiddenPage, openHiddenPage } from "./hidden-page.ts";
import { interactionErrorLines } from "./interaction.ts";
import { type Heard, pressMainButton } from "./main-button.ts";
import { createWrittenWords } from "./missing-values.ts";
import MEASURE from "./page/measure.js?raw";
import STYLING from "./page/styling.js?raw";
import LOOK from "./page/visible-content.js?raw";
import { type FailedRequest, type Measures, qualityFindings, VIEWPORTS } from "./quality.ts";
import { utilityStylingProblem } from "./styling.ts";

const MAX_FAILED_REQUESTS = 40;
/** With an error on the console, nothing more is likely to come. */
const PATIENCE_AFTER_ERROR_MS = 2_500;
/** A page that answers nothing for so long hangs. */
const HANGS_MS = 10_000;
/** The same after a press, which the page was quick to answer before. */
const PRESS_HANGS_MS = 4_000;
const ASK_LIMIT_MS = 2_000;
/** How long a page may take to settle in another size. */
const SETTLE_MS = 600;
/** How long files are waited for once the document itself is there. */
const FILES_MS = 12_000;

type Options = {
  /** How long the page may settle after it loaded. */
  settleMs?: number;
  /** How long a page that shows nothing yet is looked at again after that. */
  patienceMs?: number;
  /** How long the load is waited for; a slower page is judged as far as it got. */
  timeoutMs?: number;
  /** The limit of the whole check. */
  deadlineMs?: number;
  /** Whether an address is served by the project itself; without it, those of the page's own server. */
  isOwn?: (url: string) => boolean;
  /** The project is served as files alone, by no program of its own. */
  isPlain?: boolean;
  /** All that people wrote for the project: its code, pages and texts. */
  sources?: () => string;
  /** Ends the check early when nobody waits for it any more. */
  signal?: AbortSignal;
};

type Used = Pick<PageCheck, "quality" | "interaction">;

/** Opens a running page in a window that nobody sees and judges whether it works, not merely whether it answers. Never rejects. */
export async function verifyPage(url: string, options: Options = {}): Promise<PageCheck> {
  const { settleMs = 2_000, patienceMs = 9_000, timeoutMs = 45_000, deadlineMs = 75_000, signal } = options;
  const { origin } = new URL(url);
  const isOwn = (address: string) =>
    URL.canParse(address) && (new URL(address).origin === origin || options.isOwn?.(address) === true);
  const isWritten = createWrittenWords(options.sources ?? (() => ""));
  const errors: string[] = [];
  const warnings: string[] = [];
  /** What may come of something else, such as an answer that the page was refused. */
  const doubts: string[] = [];
  const listOf = { fault: errors, doubt: doubts, warning: warnings };
  const failed: FailedRequest[] = [];
  let loadFailure = "";
  /** What could not be loaded is where the page sends people on to. */
  let leadsAway = false;
  let pressing: string | null = null;
  const over = new AbortController();
  const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  const late = (seconds: number): PageCheck => ({
    ok: false,
    timedOut: true,
    blank: false,
    ...(pressing === null ? {} : { hangsOn: pressing }),
    errors: [
      pressing !== null
        ? `Pressing "${pressing}" makes the page hang: a script that it starts never ends.`
        : `The page did not finish loading and responding within ${Math.round(seconds / 1000)}s: a script on it may be stuck in an endless loop, or waiting on something that never answers.`,
    ],
  });

  let page: HiddenPage | undefined;
  try {
    page = await openHiddenPage({
      isOwn,
      isPlain: options.isPlain === true,
      onConsole(level, message, source) {
        if (level !== "error") return;
        const missing = {
          lacks: Boolean(page?.lacking().length),
          goesWithout: Boolean(page?.goesWithout()),
          lacksScript: Boolean(page?.lacksScript()),
        };
        const judged = classifyConsoleError(message, source, missing);
        if (!judged) return;
        // Some frameworks repeat an error with another trace each time.
        const [headline = ""] = judged.text.split("\n");
        if (judged.as === "fault" && errors.some((error) => error.startsWith(headline))) return;
        listOf[judged.as].push(judged.text);
      },
      onFailure(sentence, url) {
        loadFailure = sentence;
        leadsAway = url !== undefined && !isOwn(url);
      },
      onFailedRequest(request) {
        if (failed.length < MAX_FAILED_REQUESTS) failed.push(request);
      },
    });
    const inspection = inspect(page);
    // The window's end fails whatever the inspection still waits for.
    inspection.catch(() => {});
    const result = await Promise.race([
      inspection,
      pause(deadlineMs, late(deadlineMs), { signal: ends }),
      hangs(page, () => (pressing === null ? Math.min(HANGS_MS, deadlineMs) : PRESS_HANGS_MS), ends).then(late),
    ]);
    return result.timedOut ? { ...result, warnings: warnings.slice(0, 10) } : result;
  } catch (error) {
    return { ok: false, errors: [(error as Error).message], warnings, blank: false };
  } finally {
    over.abort();
    // Nobody has to wait for the window to be put away.
    void page?.close();
  }

  /** Opens the address and gives the page time to settle; whether it could be loaded. */
  async function arrive(page: HiddenPage): Promise<boolean> {
    const arrived = page.nextDocument();
    const load = page.load(url).catch((error: Error) => {
      loadFailure ||= error.message;
    });
    // A file that never comes holds up the end of the load for good.
    const enough = arrived.then(() => pause(FILES_MS, undefined, { signal: ends }));
    await Promise.race([load, enough, pause(timeoutMs, undefined, { signal: ends })]);
    if (!loadFailure) await pause(settleMs);
    return !loadFailure;
  }

  async function inspect(page: HiddenPage): Promise<PageCheck> {
    if (!(await arrive(page)))
      return { ok: false, errors: [loadFailure], warnings, blank: true, ...(leadsAway ? { cutOff: true } : {}) };
    const { look, blank, problem, flaws } = await settled(page);
    const missing = missingFromOutside(failed, isOwn, page.hasOutside());
    const setAside = (from: number) => {
      for (const error of errors.splice(from)) {
        if (missing.explains(error)) doubts.push(error.split("\n")[0]!);
        else errors.push(error);
      }
    };
    setAside(0);
    const isLacking = page.lacking().length > 0;
    // Some frameworks lay a page's own errors over it like those of a build.
    const isExcused =
      look.overlay === null ? isLacking : page.goesWithout() && /\b(?:runtime|console) \w*error/i.test(look.overlay);
    const overlay = isExcused ? null : look.overlay;
    const unseen = look.overlay ?? problem ?? (blank ? "The page shows nothing." : null);
    // Also what stands in an answer that never came.
    if (overlay === null)
      for (const { text, isSure } of flaws) (isSure && !isLacking && !missing.needed ? errors : doubts).push(text);
    const status = page.status();
    let used: Used = {};
    if (status >= 400) errors.unshift(`The page answers ${status}.`);
    if (overlay !== null) {
      errors.unshift(`Build error shown on the page: ${overlay || "(see the dev server log)"}`);
    } else if (unseen === null) {
      used = await use(page, missing, { errors, doubts, setAside });
    } else if (isExcused || missing.needed) {
      // What an error of its own keeps from the screen, no answer would have brought.
      if (!errors.length) doubts.unshift(unseen.slice(0, 400));
    } else if (problem) {
      errors.push(problem);
    }
    for (const url of page.unseenScripts().filter(isOwn).slice(0, 5)) {
      const { status } = await ask(url, ASK_LIMIT_MS);
      if (status >= 400) failed.push({ url, status, kind: "script" });
    }
    // A bundler's own message says more than the file that it could not make.
    if (overlay === null) {
      const data = missingData(failed, isOwn, [...errors, ...doubts]);
      // A server may fail over what the check did not let it have.
      (isLacking ? doubts : errors).unshift(...data);
      errors.unshift(...missingFiles(failed, isOwn), ...missing.wrongScripts(errors));
    }

    const ok = !errors.length && (unseen === null || isExcused);
    const { interaction, quality = [] } = used;
    if (interaction?.doubt) doubts.push(interaction.doubt);
    const unchecked = [...notAnswered(page), interaction?.unchecked ?? [], notLoaded(missing)].flat();
    return {
      ok,
      errors,
      warnings: warnings.slice(0, 10),
      blank: blank && !isExcused,
      title: look.title,
      quality,
      interaction,
      ...(doubts.length ? { doubts: [...new Set(doubts)] } : {}),
      ...(unchecked.length ? { unchecked } : {}),
      ...(!ok && !errors.length && missing.needed ? { cutOff: true } : {}),
    };
  }

  /** Measures a page that can be seen, and presses its main button. */
  async function use(page: HiddenPage, missing: Missing, heard: Pick<Heard, "errors" | "doubts" | "setAside">): Promise<Used> {
    const used: Used = {};
    await optional("styling", async () => {
      const problem = utilityStylingProblem(await page.read(STYLING));
      // A stylesheet that is made in the page comes from outside.
      if (problem) (missing.needed ? doubts : errors).push(problem);
    });
    // Before the button is pressed: what it opens is another page, or one that is held back.
    used.quality = await measure(page, failed, options.isPlain === true);
    await optional("phone", async () => {
      const { blank, problem } = await seenBy(page);
      if (blank || problem) doubts.push(`On a phone: ${problem ?? "The page shows nothing."}`);
    });
    await optional("interaction", async () => {
      const before = errors.length;
      used.interaction = await pressMainButton(page, {
        ...heard,
        isWritten,
        onPress: (label) => {
          pressing = label;
        },
      });
      const lines = interactionErrorLines(used.interaction);
      // The console has said the same.
      if (lines.length) errors.splice(before);
      errors.push(...lines);
    });
    return used;
  }

  /** Whether data that the page asked for is still to come, or never will. */
  function waits(page: HiddenPage): boolean {
    return page.awaitsData() || failed.some(isData);
  }

  async function seenBy(page: HiddenPage) {
    return appearance((await page.read(LOOK)) as Look, await page.look(), { waits: () => waits(page), isWritten });
  }

  /** Looks until there is something to see, or nothing more is to be expected. */
  async function settled(page: HiddenPage) {
    const begun = Date.now();
    for (;;) {
      const seen = await seenBy(page);
      // Many a page first asks who is there, and shows the rest once that failed.
      const isWaiting = page.lacking().length > 0 && !page.goesWithout();
      const isFilled = !seen.blank && !seen.problem && !(seen.look.stuck && waits(page)) && !isWaiting;
      const isThere = isFilled && !seen.flaws.length;
      const patience = errors.length ? PATIENCE_AFTER_ERROR_MS : isFilled ? patienceMs / 3 : patienceMs;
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

/** What a page does with answers and windows that a check doesn't let it have. */
function notAnswered(page: HiddenPage): string[] {
  const lacking = page.lacking();
  if (!lacking.length) return [];
  const more = lacking.length > 5 ? ` and ${lacking.length - 5} more` : "";
  return [
    `what the page does with the answer to ${lacking.slice(0, 5).join(", ")}${more}, since a check sends nothing that could change data`,
  ];
}

function notLoaded({ addresses, isCutOff }: Missing): string[] {
  if (!addresses.length) return [];
  const why = isCutOff ? "this computer seems to have no way to the internet" : "nothing answered there";
  const more = addresses.length > 5 ? ` and ${addresses.length - 5} more` : "";
  return [`what comes from ${addresses.slice(0, 5).join(", ")}${more}, since ${why}`];
}

const brief = (error: unknown) => (error as Error).message.slice(0, 200);

/** Settles when the page has been there and answered nothing for the given time; a busy computer gets more of it. */
async function hangs(page: HiddenPage, limit: () => number, signal: AbortSignal): Promise<number> {
  while (!signal.aborted) {
    await pause(500);
    const documents = page.documents();
    if (!documents) continue;
    const over = new AbortController();
    const patience = limit() * Math.min(4, Math.max(1, loadavg()[0]! / availableParallelism()));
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

async function measure(page: HiddenPage, failed: FailedRequest[], isPlain: boolean): Promise<QualityFinding[]> {
  const measured: Record<string, Measures> = {};
  const notes: string[] = [];
  for (const { name, width, height } of VIEWPORTS) {
    const label = `${name} ${width}px`;
    try {
      if (await page.resize(width, height)) await pause(SETTLE_MS);
      const measures = (await page.read(MEASURE)) as Measures;
      // A program of the project's takes what is sent to it.
      measured[label] = isPlain ? measures : { ...measures, ownForms: [] };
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
