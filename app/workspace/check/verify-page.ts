/// <reference path="../../build.d.ts" />
import { setTimeout as pause } from "node:timers/promises";
import type { Interaction, PageCheck, QualityFinding } from "../../bridge/runner-records.ts";
import { type HiddenPage, openHiddenPage } from "./hidden-page.ts";
import { interactionErrorLines, interpretInteraction } from "./interaction.ts";
import INTERACT from "./page/interact.js?raw";
import LOOK from "./page/look.js?raw";
import MEASURE from "./page/measure.js?raw";
import STYLING from "./page/styling.js?raw";
import { type FailedRequest, type Measures, qualityFindings, VIEWPORTS } from "./quality.ts";
import { utilityStylingProblem } from "./styling.ts";

const IGNORED = /Download the React DevTools|favicon\.ico|\[vite\] connect|\[HMR\]|Electron Security Warning/i;
const FATAL =
  /^Uncaught|Failed to load module script|Failed to fetch dynamically imported module|Unhandled Runtime Error|Minified React error|The above error occurred in/i;
const VIEWPORT_SETTLE_MS = 600;
const MOST_FAILED_REQUESTS = 20;

type Options = {
  /** How long the page may settle after it loaded. */
  settleMs?: number;
  /** How long the load is waited for; a slower page is judged as far as it got. */
  timeoutMs?: number;
  /** The limit of the whole check. */
  deadlineMs?: number;
  /** Ends the check early when nobody waits for it any more. */
  signal?: AbortSignal;
};

/** What the script in the page sees first. */
type Look = { overlay: string | null; textLength: number; elements: number; title: string };

/** Opens a running page in a window that nobody sees and judges whether it works, not merely whether it answers. Never rejects. */
export async function verifyPage(url: string, options: Options = {}): Promise<PageCheck> {
  const { settleMs = 2_500, timeoutMs = 45_000, deadlineMs = 75_000, signal } = options;
  const errors: string[] = [];
  const warnings: string[] = [];
  const failed: FailedRequest[] = [];
  let loadFailure = "";
  const over = new AbortController();
  const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  const late: PageCheck = {
    ok: false,
    timedOut: true,
    blank: false,
    errors: [
      `The page did not finish loading and responding within ${Math.round(deadlineMs / 1000)}s: a script on it may be stuck in an endless loop, or waiting on something that never answers.`,
    ],
  };

  let page: HiddenPage | undefined;
  try {
    page = await openHiddenPage({
      onConsole(level, message, source) {
        if (level !== "error" || !message || IGNORED.test(message) || /favicon\.ico/i.test(source)) return;
        if (FATAL.test(message)) errors.push(message.slice(0, 800));
        else warnings.push(message.slice(0, 400));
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
    const result = await Promise.race([inspection, pause(deadlineMs, late, { signal: ends })]);
    return result === late ? { ...late, warnings: warnings.slice(0, 10) } : result;
  } catch (error) {
    return { ok: false, errors: [(error as Error).message], warnings, blank: false };
  } finally {
    over.abort();
    page?.close();
  }

  async function inspect(page: HiddenPage): Promise<PageCheck> {
    const load = page.load(url).catch((error: Error) => {
      loadFailure ||= error.message;
    });
    await Promise.race([load, pause(timeoutMs, undefined, { signal: ends })]);
    if (!loadFailure) await pause(settleMs);
    if (loadFailure) return { ok: false, errors: [loadFailure], warnings, blank: true };

    const { overlay, textLength, elements, title } = (await read(page, LOOK)) as Look;
    const blank = !textLength && !elements;
    let interaction: Interaction | undefined;
    let quality: QualityFinding[] = [];
    if (overlay !== null) {
      errors.unshift(`Build error shown on the page: ${overlay || "(see the dev server log)"}`);
    } else if (!blank) {
      await optional("styling", async () => {
        const problem = utilityStylingProblem(await read(page, STYLING));
        if (problem) errors.push(problem);
      });
      await optional("interaction", async () => {
        page.resize(1280, 800);
        interaction = await interact(page);
        errors.push(...interactionErrorLines(interaction));
      });
      quality = await measure(page, failed);
    }
    return { ok: !errors.length && !blank, errors, warnings: warnings.slice(0, 10), blank, title, quality, interaction };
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

/** Runs a script that only reads. A dev server may reload the page under it, so it gets a second try on the new document. */
async function read(page: HiddenPage, script: string): Promise<unknown> {
  const moved = page.nextDocument();
  try {
    return await page.run(script);
  } catch (error) {
    const next = await Promise.race([moved, pause(1_000, null)]);
    if (!next) throw error;
    await pause(1_000);
    return page.run(script);
  }
}

/** Presses the page's main button. A form that leads to another document has plainly done something: what counts is how that answered. */
async function interact(page: HiddenPage): Promise<Interaction> {
  const moved = page.nextDocument().then(({ url, status }) => {
    const rpcErrors = status >= 400 ? [`Request to ${url.slice(0, 120)} failed with HTTP ${status}`] : [];
    return { found: true, label: "", filled: [], changed: true, problems: [], rpcErrors, submitBlocked: false, unstable: false };
  });
  const report = await Promise.race([
    moved,
    page.run(INTERACT).catch(async (error) => {
      const next = await Promise.race([moved, pause(1_000, null)]);
      if (!next) throw error;
      return next;
    }),
  ]);
  return interpretInteraction(report);
}

async function measure(page: HiddenPage, failed: FailedRequest[]): Promise<QualityFinding[]> {
  const measured: Record<string, Measures> = {};
  const notes: string[] = [];
  for (const { name, width, height } of VIEWPORTS) {
    const label = `${name} ${width}px`;
    try {
      page.resize(width, height);
      await pause(VIEWPORT_SETTLE_MS);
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
