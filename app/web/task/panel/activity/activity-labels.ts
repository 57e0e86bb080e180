/** The agent's steps in words. */
import type { CommandEntry, FileEntry, OutputPiece, ToolEntry, TurnSummary } from "../../../../bridge/records.ts";
import { pluralize } from "../../../../common/pluralize.ts";
import { formatElapsed } from "../../clock.ts";
import { toolPhrase } from "../../tool-call-labels.ts";
import { plainTerminalText } from "./terminal-text.ts";

type Milliseconds = number | null | undefined;

/** "340 ms", "2.5 s" or "75 s"; empty when unknown. */
export function formatDuration(ms: Milliseconds): string {
  if (typeof ms !== "number" || !Number.isFinite(ms)) return "";
  if (ms < 1_000) return `${Math.max(0, Math.round(ms))} ms`;
  return `${ms < 10_000 ? (ms / 1_000).toFixed(1) : Math.round(ms / 1_000)} s`;
}
/** The same, to a tenth of a second however long it was. */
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
  // How far it came is not known.
  const verbs = status === "stopped" ? FILE_COMMANDS : FILE_VERBS;
  return verbs[op] ?? verbs.edit;
}

/** What was done in the browser: here each step has a line of its own. */
const IN_BROWSER: readonly [name: RegExp, done: string, doing: string][] = [
  [/_browser_(?:tabs_create|navigate)$/, "opened a page", "Opening a page"],
  [/_browser_(?:read_page|get_page_text)$/, "read a page", "Reading a page"],
  [/_browser_find$/, "searched a page", "Searching a page"],
  [/_browser_screenshot$/, "took a picture of a page", "Taking a picture of a page"],
];
/** A step with any other tool. The tool's own name says nothing to a person. */
export function toolTitle({ tool, label, status }: Pick<ToolEntry, "tool" | "label" | "status">): string {
  const [, inBrowser, browsing] = IN_BROWSER.find(([name]) => name.test(tool)) ?? [];
  const { done, doing } = inBrowser && browsing ? { done: inBrowser, doing: browsing } : toolPhrase(tool);
  // What was asked was asked, also when the person skipped it.
  const isDone = status === "done" || (tool === "question" && status !== "running");
  const verb = isDone ? done.charAt(0).toUpperCase() + done.slice(1) : doing;
  if (label === tool || tool === "invalid") return verb;
  return label.startsWith(`${tool} `) ? `${verb}: ${label.slice(tool.length + 1)}` : label;
}

/** What a question was about, by its kind. */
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
/** In words, and as a name that is shown as such. */
function askedAbout(permission: string, patterns: readonly string[]): [string, string] {
  const words = ASKED.get(permission);
  if (words && patterns.length > 0) return [words, patterns.join(", ")];
  const { doing } = toolPhrase(permission);
  return [permission ? doing.charAt(0).toLowerCase() + doing.slice(1) : "this", ""];
}
/** What the person was asked to allow. */
export function questionText({ permission, patterns }: { permission: string; patterns: string[] }): [string, string] {
  const [words, about] = askedAbout(permission, patterns);
  return [`Asked your permission: ${about && permission === "bash" ? "" : words}`.trimEnd(), about];
}
type Answered = { reply: string; permission?: string; patterns?: string[] };
/** The person's answer in words, and what it was about. */
export function answerText({ reply, permission = "", patterns = [] }: Answered): [string, string] {
  const [words, about] = askedAbout(permission, patterns);
  return [`${ANSWERS.get(reply) ?? "You allowed"} ${words}`, about];
}

const exitText = ({ exit, signal }: CommandEntry) => `exit ${exit ?? signal ?? "?"}`;

/** How a command goes, and for how long. */
export function commandStatus(entry: CommandEntry, now: number): string {
  return [commandState(entry), commandTimeText(entry, now)].filter(Boolean).join(" · ");
}
/** A command that was stopped while it ran ends without a code. */
const wasCutOff = ({ status, exit, signal }: CommandEntry) => status === "completed" && exit === null && !signal;
function commandState(entry: CommandEntry): string {
  if (entry.status === "running") return entry.awaitingApproval ? "waiting for your approval" : "running…";
  if (entry.timedOut) return "timed out";
  // Its error says it, and no more is to be said.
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

/** The line under a command's whole output. */
export function commandFooter(entry: CommandEntry): string {
  const streams = entry.streams === "combined" ? "stdout and stderr combined" : "stdout / stderr separate";
  return [...commandEnd(entry), streams].filter(Boolean).join(" · ");
}
function commandEnd(entry: CommandEntry): string[] {
  const duration = exactDuration(entry.durationMs);
  if (entry.status === "running") return ["running…"];
  if (entry.timedOut) return [duration ? `timed out after ${duration}` : "timed out"];
  if (entry.status === "stopped" || wasCutOff(entry)) return [entry.error ?? "stopped", duration];
  return entry.error ? [`could not run: ${entry.error}`] : [exitText(entry), duration];
}

/** The last lines are looked for in so many characters at the output's end. */
const TAIL_READ = 20_000;

/** The last 3 lines of what a command printed. */
export function outputTail(pieces: readonly OutputPiece[]): string[] {
  const text = pieces.map((piece) => piece.text).join("");
  const printed = plainTerminalText(text.slice(-TAIL_READ)).trimEnd();
  return printed ? printed.split("\n").slice(-3) : [];
}
