/** Labels for the agent's tool calls. Groups several calls into one short label and never shows internal tool names. */
import type { AgentToolCall, ChatMessage, OutputKind } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import {
  CircleHelp,
  FileText,
  FolderPlus,
  Globe,
  type Icon,
  Link,
  Pencil,
  Plus,
  Search,
  Sparkles,
  SquareTerminal,
} from "../ui/index.ts";
import type { StreamingToolCall } from "./chat-store.ts";

/**
 * Tool input is untyped data, so the label code narrows each value with text() before it shows it.
 * A missing field or one of the wrong type then shortens the label and does not throw.
 */
type Input = Record<string, unknown>;
/**
 * Wording for one tool. describeAgentToolCall uses done, target, own and failed[0] for a single
 * finished call, toolPhrase uses many and failed for a group, and streamingToolCallLabel uses
 * doing.
 */
type ToolLabels = {
  done: string;
  /**
   * Returns the words after the verb, such as a file name. If it is absent or returns undefined,
   * the label is the verb alone.
   */
  target?: (input: Input) => string | undefined;
  /** Description that the agent wrote for the finished call. */
  own?: (input: Input) => string | undefined;
  /** Parts of the error label: "Couldn't read", and the counted noun, "file". */
  failed: [verb: string, unit?: string, units?: string];
  /**
   * Without an icon, agentToolIcon falls back to CircleHelp.
   */
  icon?: Icon;
  /** Label for several finished calls. */
  many: (count: number) => string;
  /** Labels for running calls: one without a target, the verb before a target, and several calls. */
  doing: [alone: string, verb: string, many: (count: number) => string];
};

/**
 * Treats an empty string like a missing value, so that a `??` fallback after it takes effect and
 * no label ends in a blank target.
 */
const text = (value: unknown) => (typeof value === "string" && value ? value : undefined);
const field = (name: string) => (input: Input) => text(input[name]);
/**
 * Leaves the count out for a single call: 1 gives "Ran code", 3 gives "Ran code 3 times".
 */
const times = (number: number, words: string) => (number === 1 ? words : `${words} ${number} times`);
/**
 * Cuts text over 60 characters to 57 plus an ellipsis, so 61 characters become 58 and exactly 60
 * stay whole. Undefined passes through, so callers can chain it after an optional trim.
 */
const short = (value: string | undefined) => (value && value.length > 60 ? `${value.slice(0, 57)}…` : value);
const DEFAULT_LABEL = "Using tool";
/**
 * Shared failure wording for tools without a more fitting verb and noun. The noun is counted by
 * agentToolFailurePhrase; a single call shows only the first part, followed by its target if it
 * has one.
 */
const INCOMPLETE: ToolLabels["failed"] = ["Couldn't complete", "step"];

/**
 * Shortens a web address to its host, with the port if one is given that isn't the default, and
 * drops path and query. Text that can't be parsed is shown as it is, because new URL would throw
 * on it.
 */
function host({ url }: Input) {
  const address = text(url);
  return address && URL.canParse(address) ? new URL(address).host : address;
}
/** Returns the app's title. Numeric ids are left out, because they mean nothing to the person. */
const appOf = ({ brimlo }: Input) => (/^\d+$/.test(String(brimlo)) ? undefined : text(brimlo));
/**
 * Joins app title and binding name with a dot: "Shop" and "db" give "Shop.db". A numeric app id
 * drops out through appOf, so "42" and "db" give just "db". The source is used only if there is no
 * name, and if nothing remains the result is undefined, not an empty string.
 */
function boundTo({ brimlo, name, source }: Input) {
  return [appOf({ brimlo }), text(name) ?? text(source)].filter(Boolean).join(".") || undefined;
}
/**
 * Builds running labels for tools whose wording doesn't depend on a count. The words appear before
 * a target or for several calls of the tool; one call without a target shows the default label.
 */
const same = (words: string): ToolLabels["doing"] => [DEFAULT_LABEL, words, () => words];

/**
 * Keyed by tool name as the agent reports it. The deleteFile entry is also reached by writeFile
 * calls that toolOf recognizes as deletions. A new tool needs done, failed, many and doing; the
 * other fields are optional.
 */
const TOOL_LABELS: Record<string, ToolLabels> = {
  readFile: {
    done: "Read",
    // The attached name is used only when filename is missing or empty.
    target: ({ filename, attached }) => text(filename) ?? text(attached),
    failed: ["Couldn't read", "file"],
    icon: FileText,
    // In each entry, many receives the number of calls without an error, because toolPhrase
    // reports the failed ones separately. That number is at least 1.
    many: (n) => `Read ${pluralize(n, "file")}`,
    doing: ["Reading file", "Reading", (n) => `Reading ${n} files`],
  },
  writeFile: {
    done: "Wrote",
    target: field("filename"),
    failed: ["Couldn't write", "file"],
    icon: FileText,
    many: (n) => `Wrote ${pluralize(n, "file")}`,
    doing: ["Writing file", "Writing", (n) => `Writing ${n} files`],
  },
  deleteFile: {
    done: "Deleted",
    target: field("filename"),
    failed: ["Couldn't delete", "file"],
    icon: FileText,
    many: (n) => `Deleted ${pluralize(n, "file")}`,
    doing: ["Deleting file", "Deleting", (n) => `Deleting ${n} files`],
  },
  editFile: {
    done: "Edited",
    target: field("filename"),
    failed: ["Couldn't edit", "file"],
    icon: Pencil,
    many: (n) => `Made ${pluralize(n, "edit")}`,
    doing: ["Editing file", "Editing", (n) => `Making ${n} edits`],
  },
  describeBinding: {
    done: "Inspected",
    // The check comes first because the template would otherwise turn a missing name into
    // "undefined binding".
    target: ({ name }) => text(name) && `${name} binding`,
    failed: ["Couldn't inspect", "binding"],
    icon: Search,
    many: (n) => `Inspected ${pluralize(n, "binding")}`,
    doing: ["Inspecting binding", "Inspecting", (n) => `Inspecting ${n} bindings`],
  },
  useConnection: {
    done: "Used",
    target: field("connection"),
    failed: ["Couldn't use", "connection"],
    icon: Link,
    many: (n) => `Used ${pluralize(n, "connection")}`,
    doing: ["Using connection", "Using", (n) => `Using ${n} connections`],
  },
  setBindingHook: {
    done: "Connected",
    // With both parts the target reads "db → main". With one part it is shown without the arrow,
    // and with neither the target is undefined.
    target: ({ bindingName, entrypoint }) => [text(bindingName), text(entrypoint)].filter(Boolean).join(" → ") || undefined,
    failed: ["Couldn't connect", "step"],
    icon: Link,
    many: (n) => `Connected ${pluralize(n, "binding")}`,
    doing: ["Connecting binding", "Connecting", (n) => `Connecting ${n} bindings`],
  },
  setBrimloBinding: {
    done: "Wired up",
    target: boundTo,
    failed: ["Couldn't connect", "step"],
    icon: Link,
    many: (n) => `Wired up ${pluralize(n, "binding")}`,
    doing: ["Wiring up binding", "Wiring up", (n) => `Wiring up ${n} bindings`],
  },
  saveCapsuleAsBinding: {
    done: "Saved resource",
    target: field("bindingName"),
    failed: ["Couldn't connect", "step"],
    icon: Link,
    many: (n) => `Saved ${pluralize(n, "resource")}`,
    doing: ["Saving resource", "Saving", (n) => `Saving ${n} resources`],
  },
  createBrimlo: {
    done: "Created app",
    target: field("title"),
    failed: ["Couldn't create", "app"],
    icon: Plus,
    many: (n) => `Created ${pluralize(n, "app")}`,
    doing: ["Creating app", "Creating app", (n) => `Creating ${n} apps`],
  },
  executeCode: {
    done: "Ran code",
    // Replaces the whole label, verb included. A summary of only spaces is empty after trim, so
    // the call falls back to "Ran code".
    own: ({ summary }) => short(text(summary)?.trim()),
    failed: ["Code failed"],
    icon: SquareTerminal,
    many: (n) => times(n, "Ran code"),
    doing: ["Running code", "Running code", (n) => `Running code ${n} times`],
  },
  giveUp: {
    done: "Stopped",
    failed: INCOMPLETE,
    many: (n) => times(n, "Stopped"),
    doing: ["Stopping", "Stopping", () => "Stopping"],
  },
  webFetch: {
    done: "Fetched",
    target: host,
    failed: ["Couldn't fetch", "page"],
    icon: Globe,
    many: (n) => `Fetched ${pluralize(n, "page")}`,
    doing: ["Fetching web page", "Fetching", (n) => `Fetching ${n} pages`],
  },
  webSearch: {
    done: "Searched",
    // The query is trimmed before it is shortened, so surrounding spaces don't use up the 60
    // characters.
    target: ({ query }) => short(text(query)?.trim()),
    failed: ["Couldn't search", "search", "searches"],
    icon: Search,
    many: (n) => times(n, "Searched the web"),
    doing: ["Searching the web", "Searching", (n) => `Searching the web ${n} times`],
  },
  observeUserChanges: {
    done: "Observed user changes",
    failed: INCOMPLETE,
    icon: Search,
    many: (n) => `Observed ${pluralize(n, "change set")}`,
    doing: ["Observing user changes", "Observing user changes", (n) => `Observing ${n} change sets`],
  },
  listBlueprints: {
    done: "Listed blueprints",
    failed: ["Couldn't list blueprints"],
    icon: FolderPlus,
    // Takes no count: listing the blueprints twice reads the same as listing them once.
    many: () => "Listed blueprints",
    doing: same("Listing blueprints"),
  },
  saveMemory: {
    done: "Saved a memory",
    target: field("text"),
    failed: INCOMPLETE,
    // The plural is passed explicitly because "memory" doesn't form it by adding an s.
    many: (n) => `Saved ${pluralize(n, "memory", "memories")}`,
    doing: [DEFAULT_LABEL, "Saving a memory", (n) => `Saving ${n} memories`],
  },
  forgetMemory: {
    done: "Forgot a memory",
    failed: INCOMPLETE,
    many: (n) => `Forgot ${pluralize(n, "memory", "memories")}`,
    doing: [DEFAULT_LABEL, "Forgetting a memory", (n) => `Forgetting ${n} memories`],
  },
  suggestNext: {
    done: "Suggested next steps",
    failed: INCOMPLETE,
    icon: Sparkles,
    many: () => "Suggested next steps",
    doing: same("Thinking about next steps"),
  },
  listConnectableResources: {
    done: "Listed connectable resources",
    target: field("vendorId"),
    failed: INCOMPLETE,
    many: () => "Listed connectable resources",
    doing: same("Listing connectable resources"),
  },
  requestConnection: {
    done: "Requested connection",
    target: field("vendorId"),
    failed: INCOMPLETE,
    // Uses the article for one call, so the label reads "Requested a connection" and not a counted
    // "1 connection".
    many: (n) => (n === 1 ? "Requested a connection" : `Requested ${n} connections`),
    doing: [DEFAULT_LABEL, "Requesting a connection", (n) => `Requesting ${n} connections`],
  },
  generateImage: {
    done: "Generated an image",
    target: field("prompt"),
    failed: INCOMPLETE,
    many: (n) => `Generated ${pluralize(n, "image")}`,
    doing: [DEFAULT_LABEL, "Generating an image", (n) => `Generating ${n} images`],
  },
  drawDiagram: {
    done: "Drew a diagram",
    target: field("title"),
    failed: INCOMPLETE,
    many: (n) => `Drew ${pluralize(n, "diagram")}`,
    doing: [DEFAULT_LABEL, "Drawing a diagram", (n) => `Drawing ${n} diagrams`],
  },
  findImage: {
    done: "Found a photo",
    target: field("query"),
    failed: INCOMPLETE,
    many: (n) => `Found ${pluralize(n, "photo")}`,
    doing: [DEFAULT_LABEL, "Finding a photo", (n) => `Finding ${n} photos`],
  },
  getUiPattern: {
    done: "Read a UI pattern",
    target: field("section"),
    failed: INCOMPLETE,
    many: (n) => `Read ${pluralize(n, "UI pattern")}`,
    doing: [DEFAULT_LABEL, "Reading a UI pattern", (n) => `Reading ${n} UI patterns`],
  },
  verifyApp: {
    done: "Checked the app",
    target: appOf,
    failed: ["Couldn't check the app"],
    many: (n) => times(n, "Checked the app"),
    doing: same("Checking the app works"),
  },
};
/** Returns the tool name for the label. `writeFile` without content deletes the file, which only the call's output shows. */
const toolOf = ({ toolName, output }: AgentToolCall) =>
  toolName === "writeFile" && typeof output === "string" && output.startsWith("Deleted ") ? "deleteFile" : toolName;
/**
 * Looks only at the table's own keys, since a tool named "constructor" would otherwise find a
 * member inherited from Object.prototype. A tool without an entry still gets a complete set of
 * labels, so callers need no null check.
 */
const labelsOfTool = (tool: string): ToolLabels =>
  Object.hasOwn(TOOL_LABELS, tool)
    ? TOOL_LABELS[tool]!
    : { done: tool, failed: INCOMPLETE, many: () => tool, doing: [DEFAULT_LABEL, tool, () => tool] };

/** Returns the output format of the app that a call created. */
export type OutputOf = (call: AgentToolCall) => OutputKind | undefined;

/**
 * Describes one finished call as a verb and a target that the caller joins with a space: readFile
 * of "a.ts" gives "Read" and "a.ts", or "Couldn't read" and "a.ts" if it failed. The agent's own
 * summary comes back as a target without a verb. Both parts are optional, so callers filter out
 * the missing ones.
 */
export function describeAgentToolCall(call: AgentToolCall, outputOf?: OutputOf): { verb?: string; target?: string } {
  const wording = labelsOfTool(toolOf(call));
  // Only app creation has an output format. Without outputOf, or when it returns undefined, the
  // verb stays "Created app".
  const kind = call.toolName === "createBrimlo" ? outputOf?.(call) : undefined;
  // A failed call skips the agent's summary, which would read as if the work had been done.
  const own = call.error ? undefined : wording.own?.(call.input);
  if (own) return { target: own };
  const verb = call.error ? wording.failed[0] : kind ? `Created ${kind.noun}` : wording.done;
  return { verb, target: wording.target?.(call.input) };
}
/**
 * The format's icon wins over the tool's icon. An undefined tool has no entry in the table and
 * ends at CircleHelp.
 */
export function agentToolIcon(tool: string | undefined, output?: OutputKind): Icon {
  return output ? outputFormatIcon(output.icon) : (labelsOfTool(tool ?? "").icon ?? CircleHelp);
}

/**
 * Words a group in which each call of the tool failed, for example "Couldn't read 2 files".
 */
function agentToolFailurePhrase(tool: string, number: number): string {
  const [verb, unit, units] = labelsOfTool(tool).failed;
  // executeCode has no noun to count, so repeated failures are counted as "Code failed 2 times".
  // Other tools without a noun show the verb alone, whatever the number.
  if (tool === "executeCode") return times(number, verb);
  return unit ? `${verb} ${pluralize(number, unit, units)}` : verb;
}
/**
 * Summarizes the calls of one tool within a mixed group. Of five readFile calls with two errors,
 * many gets 3 and the result is "Read 3 files · 2 failed".
 */
function toolPhrase(tool: string, calls: readonly AgentToolCall[]): string {
  // Must map names with toolOf, as groupAgentToolCalls does when it collects the tools. Comparing
  // toolName directly would count deletions as writes and find no calls for deleteFile.
  const mine = calls.filter((call) => toolOf(call) === tool);
  const failed = mine.filter(({ error }) => error).length;
  if (failed === mine.length) return agentToolFailurePhrase(tool, failed);
  return labelsOfTool(tool).many(mine.length - failed) + (failed ? ` · ${failed} failed` : "");
}
/**
 * Lowercases the first letter of each piece after the first, so that the label reads as one
 * sentence: "Read 3 files" and "Ran code" become "Read 3 files, ran code".
 */
const join = (pieces: readonly string[]) =>
  pieces.map((piece, index) => (index ? piece.charAt(0).toLowerCase() + piece.slice(1) : piece)).join(", ");
/**
 * Drops undefined and empty values and keeps the order of first appearance, which sets the order
 * of phrases and details in the labels.
 */
const distinct = (values: readonly (string | undefined)[]) => [
  ...new Set(values.filter((value): value is string => Boolean(value))),
];

export type Observation = Extract<ChatMessage, { type: "action" }>;
/**
 * Data for one row. The label is the summary, while calls and observations are kept in full so
 * that the expanded row can show each of them.
 */
export type ToolCallGroup = {
  key: string;
  icon: Icon;
  label: string;
  detailLines: string[];
  calls: readonly AgentToolCall[];
  observations: readonly Observation[];
};

/** Combines consecutive tool calls and observations into one row; null if there are none. */
export function groupAgentToolCalls(
  calls: readonly AgentToolCall[],
  observations: readonly Observation[],
  outputOf?: OutputOf,
): ToolCallGroup | null {
  const [first] = calls;
  const [read] = observations;
  if (!first && !read) return null;
  const tools = distinct(calls.map(toolOf));
  // Calls without outputOf because only the target is used here, and the output format affects
  // only the verb.
  const details = distinct([
    ...calls.map((call) => describeAgentToolCall(call).target),
    ...observations.map(({ actionLog }) => actionLog.resourceTitle),
  ]);
  const pieces: string[] = [];
  const one = first && describeAgentToolCall(first, outputOf);
  // True if the calls all use one tool, none failed, nothing was observed and they share one
  // distinct detail. Three edits of "a.ts" then read "Edited a.ts" and not "Made 3 edits".
  const oneTarget = tools.length === 1 && details.length === 1 && !read && !calls.some(({ error }) => error);
  // The extra check of one.target covers a first call without a target, where the single detail
  // came from a later call; the count is shown then. Up to three tools get a phrase each, and more
  // collapse into a total such as "7 tool calls".
  if (one && (calls.length === 1 || (oneTarget && one.target))) pieces.push([one.verb, one.target].filter(Boolean).join(" "));
  else if (tools.length > 3) pieces.push(`${calls.length} tool calls`);
  else pieces.push(...tools.map((tool) => toolPhrase(tool, calls)));
  // Reads come after the calls: one edit and one observation give "Edited a.ts, read 1 resource".
  if (read) pieces.push(observations.length === 1 ? "Read 1 resource" : `${observations.length} resource reads`);
  // The key comes from the first call, so it stays the same when later calls join the group.
  // Without a call there must be an observation, because the case with neither has already
  // returned null.
  return {
    key: first ? `group-${first.toolCallId}` : `group-observation-${read!.chatId}-${read!.sequence}`,
    icon: first ? agentToolIcon(first.toolName, outputOf?.(first)) : Search,
    label: join(pieces),
    detailLines: details,
    calls,
    observations,
  };
}

/** Label for the tool calls that are running now. */
export function streamingToolCallLabel(calls: readonly StreamingToolCall[]): { label: string; details: string[] } {
  const [first] = calls;
  // A single call with a known output format names what is being created, before the wording of
  // the tool is considered.
  if (calls.length === 1 && first?.outputFormat) return { label: `Creating ${first.outputFormat.noun}`, details: [] };
  const tools = distinct(calls.map(({ toolName }) => toolName));
  const targets = distinct(calls.map(({ target }) => target));
  const [tool] = tools;
  // Reached when there are no calls or none of them has a tool name.
  if (!tool) return { label: DEFAULT_LABEL, details: [] };
  if (tools.length > 1) {
    // For mixed tools, each gets its own phrase: two readFile calls and one webSearch give
    // "Reading 2 files, searching the web". The targets move to the details, so the verb that
    // expects a target is skipped.
    const many = (name: string) => {
      const number = calls.filter(({ toolName }) => toolName === name).length;
      const [alone, , several] = labelsOfTool(name).doing;
      return number > 1 ? several(number) : alone;
    };
    return { label: join(tools.map(many)), details: targets };
  }
  const [alone, verb, several] = labelsOfTool(tool).doing;
  // Also applies to several calls that share one target: three edits of "a.ts" read "Editing
  // a.ts". The details stay empty because the label already contains the target.
  if (targets.length === 1) return { label: `${verb} ${targets[0]}`, details: [] };
  // A single call that gets here has no target, so it needs the label that stands alone.
  return calls.length === 1 ? { label: alone, details: [] } : { label: several(calls.length), details: targets };
}

/** Returns progress text such as "Working · step 2 · 01:05"; null if no person has sent a message. */
export function runProgressText(messages: readonly ChatMessage[], now: number): string | null {
  // Gives -1 if there is no such message. Index -1 of an array is undefined, which leads to the
  // null below.
  const from = messages.findLastIndex(({ type, author }) => type === "message" && author.type === "user");
  const asked = messages[from];
  if (!asked) return null;
  // Starts at 1 and rises with each agent message after the person's last one, so two such
  // messages mean step 3.
  const step = 1 + messages.slice(from + 1).filter(({ type, author }) => type === "message" && author.type === "agent").length;
  // Held at 0 or above, because the message's timestamp can lie ahead of the clock that supplied
  // now.
  const seconds = Math.max(0, Math.floor((now - Number(asked.timestamp)) / 1000));
  const two = (value: number) => String(value).padStart(2, "0");
  // Minutes are not carried into hours: 3,725 seconds show as "62:05".
  return `Working · step ${step} · ${two(Math.floor(seconds / 60))}:${two(seconds % 60)}`;
}
