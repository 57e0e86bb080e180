/** Labels for the agent's tool calls. */

import type { PlanItem } from "../../bridge/records.ts";
import { wasRefused, wasStopped } from "../../bridge/tool-call-errors.ts";
import { isRecord } from "../../common/is-record.ts";
import { pluralize } from "../../common/pluralize.ts";
import { isTestCommand } from "../../common/test-command.ts";
import { type EngineMessage, isToolPart, isUnderWay, isVisibleText, type ToolPart } from "../engine/engine-records.ts";
import { baseName } from "../engine/paths.ts";

export type ToolCategory = "edit" | "read" | "command" | "search" | "web" | "task" | "plan" | "other";
/** "refused": the call never ran, because the person or a rule of Velmo denied it. */
export type ToolOutcome = "completed" | "failed" | "timedOut" | "running" | "interrupted" | "refused";

const CATEGORIES = new Map<string, ToolCategory>(
  (
    [
      ["edit", "edit write patch multiedit apply_patch"],
      ["read", "read"],
      ["command", "bash"],
      ["search", "grep glob list codesearch"],
      ["web", "webfetch websearch"],
      ["task", "task"],
      ["plan", "todowrite todoread"],
    ] as const
  ).flatMap(([category, names]) => names.split(" ").map((name) => [name, category] as const)),
);
export const toolCategory = (tool: string | undefined): ToolCategory => CATEGORIES.get(tool ?? "") ?? "other";

/** Outcome of a call. Calls that are still open while the task is idle were interrupted. */
export function toolOutcome({ tool, state }: ToolPart, idle: boolean): ToolOutcome {
  // Stop ends a call with an error. A command that was already running is "completed", but without an exit code.
  if (tool === "bash" && wasStopped(state?.error)) return "refused";
  const { exit, interrupted, timedOut } = state?.metadata ?? {};
  if (interrupted === true || wasStopped(state?.error)) return "interrupted";
  if (state?.status === "error") return wasRefused(state.error) ? "refused" : "failed";
  if (state?.status !== "completed") return idle ? "interrupted" : "running";
  if (timedOut === true) return "timedOut";
  if (exit === null) return "interrupted";
  return typeof exit === "number" && exit !== 0 ? "failed" : "completed";
}

/** Path of the file that a call is about, as given in its input. */
export function toolFilePath({ state }: ToolPart): string | null {
  const input = state?.input ?? {};
  const path = input.filePath ?? input.path ?? input.file;
  return typeof path === "string" && path ? path : null;
}
const fileName = (part: ToolPart) => {
  const path = toolFilePath(part);
  return path === null ? null : baseName(path);
};
export const createsFile = ({ tool, state }: ToolPart) => tool === "write" && state?.metadata?.exists === false;

/** Plan written by a call. Returns null if the call has none. */
export function planTodos({ state }: ToolPart): PlanItem[] | null {
  const list = [state?.input?.todos, state?.metadata?.todos].find(Array.isArray);
  if (!list) return null;
  return list.flatMap((item: unknown) => {
    if (!isRecord(item) || typeof item.content !== "string") return [];
    const { content, status, priority } = item;
    return [
      {
        content,
        status: typeof status === "string" ? status : "pending",
        ...(typeof priority === "string" && { priority }),
      },
    ];
  });
}

export type EditStats = { additions: number; deletions: number; patch: string };
/** Numbers of added and deleted lines of a call, and its diff if the tool returned one. */
export function editStats({ state }: ToolPart): EditStats {
  const { diff, filediff } = state?.metadata ?? {};
  const patch = typeof diff === "string" ? diff : "";
  if (isRecord(filediff)) {
    const count = (value: unknown) => (typeof value === "number" ? value : 0);
    return { additions: count(filediff.additions), deletions: count(filediff.deletions), patch };
  }
  const lines = (text: string, test: (line: string) => boolean) => text.split("\n").filter(test).length;
  if (patch) {
    return {
      additions: lines(patch, (line) => line.startsWith("+") && !line.startsWith("+++")),
      deletions: lines(patch, (line) => line.startsWith("-") && !line.startsWith("---")),
      patch,
    };
  }
  const content = state?.input?.content;
  const written = typeof content === "string" && content ? content.replace(/\n$/, "").split("\n").length : 0;
  return { additions: written, deletions: 0, patch };
}

const PHRASES: readonly [name: RegExp, done: string, doing: string][] = [
  [/preview_run$/, "ran the preview", "Running the preview"],
  [/preview_status$/, "checked the preview", "Checking the preview"],
  [/preview_logs$/, "read the preview's output", "Reading the preview's output"],
  [/preview_stop$/, "stopped the preview", "Stopping the preview"],
  [/build_start$/, "built the app", "Building the app"],
  [/toolchains_ensure$/, "set up the build tools", "Setting up the build tools"],
  [/toolchains_list$/, "checked the build tools", "Checking the build tools"],
  [/build_(status|logs)$/, "checked the build", "Checking the build"],
  [/build_stop$/, "stopped the build", "Stopping the build"],
  [/reference_add$/, "added a reference repository", "Fetching a reference repository"],
  [/reference_read$/, "read the reference", "Reading the reference"],
  [/reference_search$/, "searched the reference", "Searching the reference"],
  [/^question$/, "asked you a question", "Waiting for your answer"],
  [/remote_connect$/, "connected to a server", "Connecting to a server"],
  [/remote_(exec|git)$/, "ran commands on a server", "Running a command on a server"],
  [/remote_(write|edit|delete)$/, "changed files on a server", "Changing files on a server"],
  [/remote_/, "looked at a server", "Looking at a server"],
  [/browser/, "used the browser", "Using the browser"],
  [/screenshots_/, "took pictures of a page", "Taking pictures of a page"],
  [/mobile_/, "used the phone", "Using the phone"],
  [/_to_phone$/, "copied a file to the phone", "Copying a file to the phone"],
  [/^skill$/, "read a skill", "Reading a skill"],
  // The engine reports calls of unknown tools and invalid calls as "invalid".
  [/^invalid$/, "tried a step that isn’t possible", "Trying a step"],
];
/** Phrases for tools without a category. */
export function toolPhrase(tool: string): { done: string; doing: string } {
  const [, done, doing] = PHRASES.find(([name]) => name.test(tool)) ?? [];
  if (done && doing) return { done, doing };
  const name = tool.replace(/^velmo_/, "").replaceAll("_", " ");
  return { done: `used ${name}`, doing: `Using ${name}` };
}

/** Joins names: "a.ts", "a.ts, b.ts and c.ts", or "a.ts, b.ts and 4 more files". */
export function listNames(names: readonly string[]): string {
  const [last] = names.slice(-1);
  if (names.length < 2) return last ?? "";
  if (names.length <= 3) return `${names.slice(0, -1).join(", ")} and ${last}`;
  return `${names.slice(0, 2).join(", ")} and ${names.length - 2} more files`;
}

/** Summarizes a group of tool calls in one sentence, such as "Edited a.ts, read b.ts, ran 2 commands". */
export function summarizeToolGroup(parts: readonly ToolPart[]): string {
  const created = new Set<string>();
  const edited = new Set<string>();
  const missed = new Set<string>();
  const read = new Set<string>();
  const others = new Set<string>();
  const nameless = { edit: 0, read: 0 };
  const count = { command: 0, search: 0, web: 0, task: 0 };
  let tests = false;
  for (const part of parts) {
    const category = toolCategory(part.tool);
    const name = fileName(part);
    if (category === "edit") {
      if (part.state?.status === "error") missed.add(name ?? "a file");
      else if (name === null) nameless.edit++;
      else if (createsFile(part)) created.add(name);
      else if (!created.has(name)) edited.add(name);
    } else if (category === "read") {
      if (name === null) nameless.read++;
      else read.add(name);
    } else if (category === "other") others.add(toolPhrase(part.tool ?? "").done);
    else if (category === "command" && isTestCommand(part.state?.input?.command)) tests = true;
    else if (category !== "plan") count[category]++;
  }
  const several = (number: number, one: string, many: string) => (number > 1 ? many : number ? one : "");
  const edits = nameless.edit ? pluralize(edited.size + nameless.edit, "file") : listNames([...edited]);
  // A failed edit is left out if a later attempt succeeded.
  const tried = listNames([...missed].filter((name) => !created.has(name) && !edited.has(name)));
  const reads = nameless.read || read.size > 2 ? pluralize(read.size + nameless.read, "file") : listNames([...read]);
  const sentence = [
    created.size && `created ${listNames([...created])}`,
    edits && `edited ${edits}`,
    tried && `tried to edit ${tried}`,
    reads && `read ${reads}`,
    tests && "ran the tests",
    several(count.command, "ran a command", `ran ${count.command} commands`),
    several(count.search, "searched the code", `searched ${count.search} times`),
    several(count.web, "looked up a page", `looked up ${count.web} pages`),
    several(count.task, "ran a subtask", `ran ${count.task} subtasks`),
    ...others,
  ]
    .filter(Boolean)
    .join(", ");
  return sentence.charAt(0).toUpperCase() + sentence.slice(1);
}

/** What a running call does, and its start time. */
export function toolProgressLabel(part: ToolPart): { text: string; since?: number } {
  const start = part.state?.time?.start;
  return { text: progressText(part), ...(typeof start === "number" && { since: start }) };
}

function progressText(part: ToolPart): string {
  const name = fileName(part);
  switch (toolCategory(part.tool)) {
    case "edit":
      return name === null ? "Editing files" : `${part.tool === "write" ? "Writing" : "Editing"} ${name}`;
    case "read":
      return `Reading ${name ?? "files"}`;
    case "command": {
      const { description, command } = part.state?.input ?? {};
      const text = (value: unknown) => (typeof value === "string" ? value : "");
      const what = text(description).trim() || text(command).split("\n", 1)[0]!.trim().slice(0, 80);
      return what ? `Running ${what.charAt(0).toLowerCase()}${what.slice(1)}` : "Running a command";
    }
    case "search":
      return "Searching the code";
    case "web":
      return "Looking up a page";
    case "task":
      return "Running a subtask";
    case "plan":
      return "Updating the plan";
    default:
      return toolPhrase(part.tool ?? "").doing;
  }
}

export type ChangesMade = {
  /** Number of finished edits. Changes whenever the task's files may have changed. */
  edits: number;
  /** The agent may have changed something on a server. Such changes aren't in the task's list of changed files. */
  onServer: boolean;
};
const changesIn = new WeakMap<EngineMessage, ChangesMade>();
/** Cached per message, because each streamed word calls this for the whole chat. */
export function countChanges(messages: readonly EngineMessage[]): ChangesMade {
  const all = { edits: 0, onServer: false };
  for (const message of messages) {
    let own = changesIn.get(message);
    if (!own) {
      const done = message.parts.filter((part) => isToolPart(part) && part.state?.status === "completed");
      own = {
        edits: done.filter(({ tool }) => toolCategory(tool) === "edit").length,
        onServer: done.some(({ tool }) => /^velmo_remote_(?:exec|git|write|edit|delete)$/.test(tool ?? "")),
      };
      changesIn.set(message, own);
    }
    all.edits += own.edits;
    all.onServer ||= own.onServer;
  }
  return all;
}

/** The running tool call: the latest open call since the last message that the agent has read. */
export function findActiveTool(messages: readonly EngineMessage[]): ToolPart | null {
  const answer = messages.findLastIndex(({ info }) => info.role === "assistant");
  // While an answer is in progress, the agent hasn't read later messages.
  const isReading = answer < 0 || !isUnderWay(messages[answer]!.info);
  for (let at = isReading ? messages.length - 1 : answer; at >= 0; at--) {
    const { info, parts } = messages[at]!;
    const open = parts.findLast(
      (part) => isToolPart(part) && (part.state?.status === "running" || part.state?.status === "pending"),
    );
    if (open) return open as ToolPart;
    if (info.role === "user" && parts.some(isVisibleText)) return null;
  }
  return null;
}

/** Short target of a call: path, command, pattern or URL. */
export function toolTargetLabel(part: ToolPart, folder: string | null): string {
  const path = toolFilePath(part);
  if (path !== null) return relativeToFolder(path, folder);
  const { command, pattern, url, query, description } = part.state?.input ?? {};
  const about = command ?? pattern ?? url ?? query ?? description;
  return (typeof about === "string" && about.trim()) || part.state?.title || "";
}

/** Verbs for the target of a call. */
const VERBS: Partial<Record<ToolCategory, readonly [done: string, todo: string]>> = {
  edit: ["Edited", "edit"],
  read: ["Read", "read"],
  command: ["Ran", "run"],
  search: ["Searched for", "search for"],
  web: ["Looked up", "look up"],
  task: ["Had a helper do:", "have a helper do:"],
};

/** Describes a call in a sentence with its target, such as "Edited a.ts" or "Couldn't read b.ts". */
export function verbAndTarget(part: ToolPart, outcome: ToolOutcome, folder: string | null): { verb: string; target: string } {
  const category = toolCategory(part.tool);
  const target = toolTargetLabel(part, folder);
  if (outcome === "running" || outcome === "interrupted") return { verb: toolProgressLabel(part).text, target: "" };
  const [done, todo] = createsFile(part) ? ["Created", "create"] : (VERBS[category] ?? []);
  if (!done || !target) {
    const phrase = summarizeToolGroup([part]) || toolPhrase(part.tool ?? "").done;
    // A skipped question was still asked.
    const isDone = outcome === "completed" || part.tool === "question";
    return isDone ? { verb: phrase, target: "" } : { verb: `Not done: ${phrase}`, target: "" };
  }
  const ran = outcome === "completed" || part.state?.status === "completed";
  if (ran && category === "command" && isTestCommand(target)) return { verb: "Ran the tests:", target };
  return { verb: ran ? done : outcome === "refused" ? `Didn't ${todo}` : `Couldn't ${todo}`, target };
}

const DRIVE = /^[a-z]:[\\/]/i;
const normalForm = (path: string) => (DRIVE.test(path) ? path.replaceAll("\\", "/").toLowerCase() : path);
/** Path relative to the task's folder. Paths outside the folder stay unchanged. */
export function relativeToFolder(path: string, folder: string | null | undefined): string {
  if (!folder) return path;
  const inside = `${normalForm(folder).replace(/\/+$/, "")}/`;
  return normalForm(path).startsWith(inside) ? path.slice(inside.length) : path;
}
