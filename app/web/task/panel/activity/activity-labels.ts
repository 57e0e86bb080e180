/** Labels for the entries of the activity feed. */
import type { CommandEntry, FileEntry, OutputPiece, ToolEntry, TurnSummary } from "../../../../bridge/records.ts";
import { pluralize } from "../../../../common/pluralize.ts";
import { formatElapsed } from "../../clock.ts";
import { toolPhrase } from "../../tool-call-labels.ts";
import { plainTerminalText } from "./terminal-text.ts";

type Milliseconds = number | null | undefined;

/** Formats a duration: "340 ms", "2.5 s" or "75 s". Returns "" if unknown. */
export function formatDuration(ms: Milliseconds): string {
  if (typeof ms !== "number" || !Number.isFinite(ms)) return "";
  if (ms < 1_000) return `${Math.max(0, Math.round(ms))} ms`;
  return `${ms < 10_000 ? (ms / 1_000).toFixed(1) : Math.round(ms / 1_000)} s`;
}
/** Like `formatDuration`, but always with a tenth of a second. */
function exactDuration(ms: Milliseconds): string {
  return typeof ms === "number" && ms >= 1_000 ? `${(ms / 1_000).toFixed(1)} s` : formatDuration(ms);
}

const clock = new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit", second: "2-digit" });
export const entryTime = (at: number) => clock.format(at);

export function turnSummaryText({ commands, filesRead, filesChanged, otherTools }: TurnSummary): string {
  const parts = [
    commands && pluralize(commands, "command"),
    filesRead && `${filesRead} read`,
    filesChanged && `${pluralize(filesChanged, "file")} changed`,
    otherTools && `${otherTools} other`,
  ];
  return parts.filter(Boolean).join(", ") || "nothing run";
}

const FILE_VERBS = { read: "Read", create: "Created", edit: "Edited", delete: "Deleted" };
const FILE_COMMANDS = { read: "Read", create: "Create", edit: "Edit", delete: "Delete" };
export function fileVerb({ op, status }: FileEntry): string {
  if (status === "failed") return `Could not ${op in FILE_VERBS ? op : "edit"}`;
  // A stopped call may have changed the file or not, so its label isn't in the past tense.
  const verbs = status === "stopped" ? FILE_COMMANDS : FILE_VERBS;
  return verbs[op] ?? verbs.edit;
}

/** Labels of browser tools. `toolPhrase` has one label for all of them, but here each step has its own line. */
const IN_BROWSER: readonly [name: RegExp, done: string, doing: string][] = [
  [/_browser_(?:tabs_create|navigate)$/, "opened a page", "Opening a page"],
  [/_browser_(?:read_page|get_page_text)$/, "read a page", "Reading a page"],
  [/_browser_find$/, "searched a page", "Searching a page"],
  [/_browser_screenshot$/, "took a picture of a page", "Taking a picture of a page"],
];
/** Label of a tool call without a card of its own. */
export function toolTitle({ tool, label, status }: Pick<ToolEntry, "tool" | "label" | "status">): string {
  const [, inBrowser, browsing] = IN_BROWSER.find(([name]) => name.test(tool)) ?? [];
  const { done, doing } = inBrowser && browsing ? { done: inBrowser, doing: browsing } : toolPhrase(tool);
  // A skipped question was still asked.
  const isDone = status === "done" || (tool === "question" && status !== "running");
  const verb = isDone ? done.charAt(0).toUpperCase() + done.slice(1) : doing;
  if (label === tool || tool === "invalid") return verb;
  return label.startsWith(`${tool} `) ? `${verb}: ${label.slice(tool.length + 1)}` : label;
}

/** Phrases for permission requests, by permission name. */
const ASKED = new Map(
  Object.entries({
    bash: "this command:",
    edit: "changing",
    read: "reading",
    external_directory: "working in",
    webfetch: "opening",
    websearch: "searching the web for",
  }),
);
const ANSWERS = new Map([
  ["reject", "You didn't allow"],
  ["stopped", "You stopped the task before allowing"],
]);
/** Returns a phrase, and the command, path or URL that is shown as code. */
function askedAbout(permission: string, patterns: readonly string[]): [string, string] {
  const words = ASKED.get(permission);
  if (words && patterns.length > 0) return [words, patterns.join(", ")];
  const { doing } = toolPhrase(permission);
  return [permission ? doing.charAt(0).toLowerCase() + doing.slice(1) : "this", ""];
}
/** Label of a permission request. */
export function questionText({ permission, patterns }: { permission: string; patterns: string[] }): [string, string] {
  const [words, about] = askedAbout(permission, patterns);
  return [`Asked your permission: ${about && permission === "bash" ? "" : words}`.trimEnd(), about];
}
type Answered = { reply: string; permission?: string; patterns?: string[] };
/** Label of the person's answer to a permission request. */
export function answerText({ reply, permission = "", patterns = [] }: Answered): [string, string] {
  const [words, about] = askedAbout(permission, patterns);
  return [`${ANSWERS.get(reply) ?? "You allowed"} ${words}`, about];
}

const exitText = ({ exit, signal }: CommandEntry) => `exit ${exit ?? signal ?? "?"}`;

/** State and duration of a command. */
export function commandStatus(entry: CommandEntry, now: number): string {
  return [commandState(entry), commandTimeText(entry, now)].filter(Boolean).join(" · ");
}
/** A command that was stopped while running has neither exit code nor signal. */
const wasCutOff = ({ status, exit, signal, goesOn }: CommandEntry) =>
  status === "completed" && exit === null && !signal && !goesOn;
function commandState(entry: CommandEntry): string {
  if (entry.status === "running") return entry.awaitingApproval ? "waiting for your approval" : "running…";
  if (entry.timedOut) return "timed out";
  if (entry.goesOn) return "goes on in the background";
  // The card shows the error text instead.
  if (entry.status === "stopped") return "";
  if (wasCutOff(entry)) return "stopped";
  return entry.error ? "could not run" : exitText(entry);
}
function commandTimeText({ status, startedAt, durationMs, timeoutBudgetMs }: CommandEntry, now: number): string {
  if (typeof durationMs === "number") return formatDuration(durationMs);
  if (status !== "running" || !startedAt) return "";
  const budget = timeoutBudgetMs ? ` / ${formatElapsed(timeoutBudgetMs)}` : "";
  return formatElapsed(now - startedAt) + budget;
}

/** Last line below the full output of a command. */
export function commandFooter(entry: CommandEntry): string {
  const streams = entry.streams === "combined" ? "stdout and stderr combined" : "stdout / stderr separate";
  return [...commandEnd(entry), streams].filter(Boolean).join(" · ");
}
function commandEnd(entry: CommandEntry): string[] {
  const duration = exactDuration(entry.durationMs);
  if (entry.status === "running") return ["running…"];
  if (entry.goesOn) return ["goes on in the background"];
  if (entry.timedOut) return [duration ? `timed out after ${duration}` : "timed out"];
  if (entry.status === "stopped" || wasCutOff(entry)) return [entry.error ?? "stopped", duration];
  return entry.error ? [`could not run: ${entry.error}`] : [exitText(entry), duration];
}

/** Number of characters at the end of the output that are searched for the last lines. */
const TAIL_READ = 20_000;

/** Returns the last 3 lines of a command's output. */
export function outputTail(pieces: readonly OutputPiece[]): string[] {
  const text = pieces.map((piece) => piece.text).join("");
  const printed = plainTerminalText(text.slice(-TAIL_READ)).trimEnd();
  return printed ? printed.split("\n").slice(-3) : [];
}
