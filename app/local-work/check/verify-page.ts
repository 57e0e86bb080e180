/// <reference path="../../build.d.ts" />

import { availableParallelism, loadavg } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import type { PageCheck, QualityFinding } from "../../bridge/runner-records.ts";
import { httpGet } from "../../programs/ports.ts";
import { evaluateAppearance, type VisibleContent } from "./blank-page-check.ts";
import { classifyConsoleError } from "./console-errors.ts";
import { isData, type Missing, missingData, missingFiles, missingFromOutside, withMissingPrograms } from "./failed-requests.ts";
import { type HiddenPage, openHiddenPage } from "./hidden-page.ts";
import { interactionErrorLines } from "./interaction.ts";
import { type Heard, pressMainButton } from "./main-button.ts";
import { createWrittenWords } from "./missing-values.ts";
import MEASURE_SCRIPT from "./page/measure.js?raw";
import UTILITY_PROBE_SCRIPT from "./page/styling.js?raw";
import LOOK from "./page/visible-content.js?raw";
import { type FailedRequest, type Measures, qualityFindings, VIEWPORTS } from "./quality.ts";
import { utilityStylingProblem } from "./styling.ts";

const MAX_FAILED_REQUESTS = 40;
/** How long, in ms, to wait for content after an error in the console. More content is unlikely then. */
const PATIENCE_AFTER_ERROR_MS = 2_500;
/** The check of a page that doesn't respond for this many ms ends: the page may hang, or the computer may be busy. */
const HANGS_MS = 10_000;
/** The same after a click. The page has responded fast before. */
const PRESS_HANGS_MS = 4_000;
const ASK_LIMIT_MS = 2_000;
/** Delay in ms after the page was resized. */
const SETTLE_MS = 600;
/** How long, in ms, to wait for the `load` event after the document has arrived. */
const FILES_MS = 12_000;

type Options = {
  /** Delay after the page has loaded. */
  settleMs?: number;
  /** How long after that to wait for the content of an empty page. */
  patienceMs?: number;
  /** Timeout for loading. A slower page is checked as far as it has loaded. */
  timeoutMs?: number;
  /** Timeout for the whole check. */
  deadlineMs?: number;
  /** Whether the project itself serves a URL. URLs of the page's own server always count. */
  isOwn?: (url: string) => boolean;
  /** The project is served as static files only, without a server program of its own. */
  isPlain?: boolean;
  /** Whether the person has allowed the project's pages to connect to a host. By default, only this computer is allowed. */
  mayReach?: (host: string) => boolean;
  /** Returns the project's code, pages and texts. */
  sources?: () => string;
  /** Ends the check early, if its result isn't needed any more. */
  signal?: AbortSignal;
};

type Used = Pick<PageCheck, "quality" | "interaction">;

/** Opens a running page in a hidden window and checks whether it works, not only whether it responds. Never rejects. */
export async function verifyPage(url: string, options: Options = {}): Promise<PageCheck> {
  const start = Date.now();
  const { settleMs = 2_000, patienceMs = 9_000, timeoutMs = 45_000, deadlineMs = 75_000, signal } = options;
  const { origin } = new URL(url);
  const isOwn = (address: string) =>
    URL.canParse(address) && (new URL(address).origin === origin || options.isOwn?.(address) === true);
  const isWritten = createWrittenWords(options.sources ?? (() => ""));
  const errors: string[] = [];
  const warnings: string[] = [];
  /** Problems that may have another cause, such as a request that the check blocked. */
  const doubts: string[] = [];
  const listOf = { fault: errors, doubt: doubts, warning: warnings };
  const failed: FailedRequest[] = [];
  let loadFailure = "";
  /** The URL that failed to load belongs to another site, to which the page redirects. */
  let leadsAway = false;
  let pressing: string | null = null;
  const over = new AbortController();
  const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  let hasResponded = false;
  /** Returns what was found so far. */
  const partialResult = (unchecked: string): PageCheck => ({
    ok: !errors.length,
    blank: false,
    errors,
    warnings: warnings.slice(0, 10),
    ...(doubts.length ? { doubts } : {}),
    unchecked: [unchecked],
  });
  function timeoutResult(): PageCheck {
    // The page's scripts run, so the check itself was slow.
    if (hasResponded) return partialResult("the rest of the page, since this computer may be busy");
    const error = `The page did not finish loading and responding within ${Math.round(deadlineMs / 1000)}s: a script on it may be stuck in an endless loop, or waiting on something that never answers.`;
    return { ok: false, timedOut: true, blank: false, errors: [error], warnings: warnings.slice(0, 10) };
  }
  function silentResult(ms: number): PageCheck {
    const what = pressing === null ? "the page" : `what pressing "${pressing}" does`;
    const why = `the page didn't answer for ${Math.round(ms / 1000)} seconds: this computer may be busy, or a script may never end`;
    return partialResult(`${what}, since ${why}`);
  }

  let page: HiddenPage | undefined;
  try {
    page = await openHiddenPage({
      isOwn,
      isPlain: options.isPlain === true,
      mayReach: options.mayReach ?? (() => false),
      onConsole(level, message, source) {
        if (level !== "error") return;
        const missing = {
          lacks: Boolean(page?.lacking().length),
          goesWithout: Boolean(page?.goesWithout()),
          lacksScript: Boolean(page?.lacksScript()),
        };
        const judged = classifyConsoleError(message, source, missing);
        if (!judged) return;
        // Some frameworks repeat an error, each time with another stack trace.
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
    // Closing the window rejects an inspection that is still running.
    inspection.catch(() => {});
    const limit = () => (pressing === null ? Math.min(HANGS_MS, deadlineMs) : PRESS_HANGS_MS);
    const onResponse = () => {
      hasResponded = true;
    };
    return await Promise.race([
      inspection,
      pause(deadlineMs, undefined, { signal: ends }).then(timeoutResult),
      waitUntilHanging(page, { limit, onResponse, signal: ends }).then(silentResult),
    ]);
  } catch (error) {
    return { ok: false, errors: [(error as Error).message], warnings, blank: false };
  } finally {
    over.abort();
    // Close the window in the background.
    void page?.close();
  }

  /** Loads the page and waits until it has settled. Returns whether it could be loaded. */
  async function arrive(page: HiddenPage): Promise<boolean> {
    const arrived = page.nextDocument();
    const load = page.load(url).catch((error: Error) => {
      loadFailure ||= error.message;
    });
    // A file that never arrives would delay the `load` event forever.
    const enough = arrived.then(() => pause(FILES_MS, undefined, { signal: ends }));
    await Promise.race([load, enough, pause(timeoutMs, undefined, { signal: ends })]);
    if (!loadFailure) await pause(settleMs);
    return !loadFailure;
  }

  async function inspect(page: HiddenPage): Promise<PageCheck> {
    if (!(await arrive(page)))
      return { ok: false, errors: [loadFailure], warnings, blank: true, ...(leadsAway ? { cutOff: true } : {}) };
    const seconds = Math.round(timeoutMs / 1000);
    if (!page.documents()) return { ...partialResult(`the page: it didn't arrive within ${seconds}s`), awaitedScript: url };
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
    // Some frameworks show errors of the page in the same overlay as build errors.
    const isExcused =
      look.overlay === null ? isLacking : page.goesWithout() && /\b(?:runtime|console) \w*error/i.test(look.overlay);
    const overlay = isExcused ? null : look.overlay;
    const unseen = look.overlay ?? problem ?? (blank ? "The page shows nothing." : null);
    // A flaw may be caused by a response that never arrived.
    if (overlay === null)
      for (const { text, isSure } of flaws) (isSure && !isLacking && !missing.needed ? errors : doubts).push(text);
    const status = page.status();
    let used: Used = {};
    if (status >= 400) errors.unshift(`The page answers ${status}.`);
    const awaitedScript = unseen !== null && overlay === null && !errors.length ? page.awaitedScript() : undefined;
    if (awaitedScript) {
      const what = `the page: its script ${new URL(awaitedScript).pathname} didn't arrive within ${seconds}s`;
      return { ok: true, errors, warnings, blank: false, title: look.title, unchecked: [what], awaitedScript };
    }
    if (overlay !== null) {
      errors.unshift(`Build error shown on the page: ${overlay || "(see the dev server log)"}`);
    } else if (unseen === null) {
      used = await use(page, missing, { errors, doubts, setAside });
    } else if (isExcused || missing.needed) {
      // If the page has errors of its own, the missing response isn't the reason why it shows nothing.
      if (!errors.length) doubts.unshift(unseen.slice(0, 400));
    } else if (problem) {
      errors.push(problem);
    }
    for (const url of page.unseenScripts().filter(isOwn).slice(0, 5)) {
      const { status } = await httpGet(url, ASK_LIMIT_MS);
      if (status >= 400) failed.push({ url, status, kind: "script" });
    }
    // A bundler's own error message says more than the name of the file that it couldn't build.
    if (overlay === null) {
      const data = missingData(failed, isOwn, [...errors, ...doubts]);
      // A server may fail because of a request that the check blocked.
      const list = isLacking ? doubts : errors;
      list.splice(0, list.length, ...data, ...withMissingPrograms(list, failed, isOwn));
      errors.unshift(...missingFiles(failed, isOwn), ...missing.wrongScripts(errors));
    }

    const ok = !errors.length && (unseen === null || isExcused);
    const { interaction, quality = [] } = used;
    if (interaction?.doubt) doubts.push(interaction.doubt);
    const unchecked = [...notAnswered(page), ...notAllowed(page), interaction?.unchecked ?? [], notLoaded(missing)].flat();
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

  /** Measures a visible page, and clicks its main button. */
  async function use(page: HiddenPage, missing: Missing, heard: Pick<Heard, "errors" | "doubts" | "setAside">): Promise<Used> {
    const used: Used = {};
    await optional("styling", async () => {
      const problem = utilityStylingProblem(await page.read(UTILITY_PROBE_SCRIPT));
      // If a script creates the stylesheet in the page, that script comes from the internet.
      if (problem) (missing.needed ? doubts : errors).push(problem);
    });
    // Measure before the click, which may open another page.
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
      // The console has reported the same errors.
      if (lines.length) errors.splice(before);
      errors.push(...lines);
    });
    return used;
  }

  /** Whether requested data hasn't arrived yet, or has failed to load. */
  function waits(page: HiddenPage): boolean {
    return page.awaitsData() || failed.some(isData);
  }

  async function seenBy(page: HiddenPage) {
    return evaluateAppearance((await page.read(LOOK)) as VisibleContent, await page.look(), {
      waits: () => waits(page),
      isWritten,
    });
  }

  /** Checks the page repeatedly until it shows its content, or no more content is to be expected. */
  async function settled(page: HiddenPage) {
    /** Time at which the last script arrived. Scripts need time to run after that. */
    let quietSince = Date.now();
    for (;;) {
      // Read before the page is examined: a script may arrive meanwhile.
      const isLoading = page.awaitedScript() !== undefined;
      const isTimeUp = Date.now() - start > timeoutMs;
      const seen = await seenBy(page);
      if (isLoading) quietSince = Date.now();
      // Many pages first ask the server who is signed in, and show their content only after that has failed.
      const isWaiting = page.lacking().length > 0 && !page.goesWithout();
      const isFilled = !seen.blank && !seen.problem && !(seen.look.stuck && waits(page)) && !isWaiting;
      const isThere = isFilled && !seen.flaws.length;
      const patience = errors.length ? PATIENCE_AFTER_ERROR_MS : isFilled ? patienceMs / 3 : patienceMs;
      if (isThere || seen.look.overlay !== null || (isLoading && isTimeUp) || Date.now() - quietSince > patience) return seen;
      await pause(500, undefined, { signal: ends });
    }
  }

  /** Runs a part of the check. An error in the check itself is reported, and never counts as a pass. */
  async function optional(name: string, check: () => Promise<void>) {
    try {
      await check();
    } catch (error) {
      warnings.push(`The ${name} check could not run: ${brief(error)}`);
    }
  }
}

const firstFive = (names: readonly string[]) =>
  names.slice(0, 5).join(", ") + (names.length > 5 ? ` and ${names.length - 5} more` : "");

/** Describes the hosts that the check blocked. */
function notAllowed(page: HiddenPage): string[] {
  const hosts = page.notAllowed();
  return hosts.length ? [`what comes from ${firstFive(hosts)}: not allowed yet, the preview asks the user`] : [];
}

/** Describes the requests that the check blocked because they could have changed data. */
function notAnswered(page: HiddenPage): string[] {
  const lacking = page.lackingChanges();
  if (!lacking.length) return [];
  return [`what the page does with the answer to ${firstFive(lacking)}, since a check sends nothing that could change data`];
}

function notLoaded({ addresses, isCutOff }: Missing): string[] {
  if (!addresses.length) return [];
  const why = isCutOff ? "this computer seems to have no way to the internet" : "nothing answered there";
  return [`what comes from ${firstFive(addresses)}, since ${why}`];
}

const brief = (error: unknown) => (error as Error).message.slice(0, 200);

/** Resolves when the page hasn't responded for the given time. On a busy computer, the time is up to 4 times longer. */
async function waitUntilHanging(
  page: HiddenPage,
  { limit, onResponse, signal }: { limit: () => number; onResponse: () => void; signal: AbortSignal },
): Promise<number> {
  while (!signal.aborted) {
    await pause(500);
    const documents = page.documents();
    if (!documents) continue;
    const over = new AbortController();
    const patience = limit() * Math.min(4, Math.max(1, loadavg()[0]! / availableParallelism()));
    const waited = pause(patience, true, { signal: AbortSignal.any([signal, over.signal]) }).catch(() => false);
    const answered = page.run("1").then(
      () => {
        onResponse();
        return false;
      },
      () => false,
    );
    const isSilent = await Promise.race([answered, waited]);
    over.abort();
    // A script that is sent during a navigation may never return.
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
      const measures = (await page.read(MEASURE_SCRIPT)) as Measures;
      // The project's own server program receives what forms send.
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
