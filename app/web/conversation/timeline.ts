/** Converts the entries of a chat to the rows on screen: prompts, answers, and tool calls grouped under their answer. */
import type { AgentToolCall, ChatAuthor, ChatMessage, CompactionBoundary } from "../../../server-api/index.ts";
import { groupAgentToolCalls, type Observation, type OutputOf, type ToolCallGroup } from "./tool-call-labels.ts";

type Said = Extract<ChatMessage, { type: "message" }>;
type Command = Extract<ChatMessage, { type: "slashCommand" }>;

export type TimelineRow = { key: string } & (
  | {
      kind: "message";
      message: ChatMessage;
      command?: Command;
      work?: ToolCallGroup | null;
      lastSequence: number;
      /**
       * Time of the message up to which changes were accepted, or from which they were discarded. Missing if that message isn't loaded.
       */
      reaches?: Date;
    }
  /** Steps without text. `work` is null if they only created apps, which have their own cards. */
  | { kind: "workRun"; work: ToolCallGroup | null; lastSequence: number; timestamp: Date }
  | { kind: "modelChange"; author: ChatAuthor }
  /** Code that a person edited and saved in this chat, while it is pending. */
  | { kind: "savedChanges"; message: Extract<ChatMessage, { type: "changes" }> }
  | { kind: "compactionBoundary"; boundary: CompactionBoundary; requestedBy?: ChatAuthor; keptRows?: number }
  /** Divider after the compacted part, shown while the summary is expanded. */
  | { kind: "compactionCut"; boundary: CompactionBoundary }
);

const isBlank = (entry: Said) => !entry.message.trim() && !entry.reasoning?.trim();
/** An answer of an agent or app that has text, reasoning or tool calls. */
const isAnswer = (entry: ChatMessage): entry is Said =>
  entry.type === "message" && entry.author.type !== "user" && !(isBlank(entry) && !entry.toolCalls?.length);
const isObservation = (entry: ChatMessage): entry is Observation =>
  entry.type === "action" && entry.actionLog.type === "observation";

/** `hasAnswer`: whether an answer is among the entries. Then `last` is the last answer, where the turn ends. */
type Work = { calls: AgentToolCall[]; observations: Observation[]; last: ChatMessage; hasAnswer: boolean };
/** Returns the entry's tool calls and observations if the entry has no text; null otherwise. */
function extractWork(entry: ChatMessage): Work | null {
  if (isObservation(entry)) return { calls: [], observations: [entry], last: entry, hasAnswer: false };
  if (isAnswer(entry) && isBlank(entry)) return { calls: entry.toolCalls ?? [], observations: [], last: entry, hasAnswer: true };
  return null;
}

/** Approval or connection request of an agent. */
export const isRequest = ({ type }: ChatMessage) => type === "action" || type === "connectionRequest";

/** The server saves an answer after the requests and changes that its tool calls made. Moves each answer before them. */
function moveAnswersBeforeRequests(messages: readonly ChatMessage[]): ChatMessage[] {
  const read: ChatMessage[] = [];
  let steps = 0;
  for (const entry of messages) {
    if (entry.type !== "message") {
      read.push(entry);
      continue;
    }
    let at = read.length;
    const isStep = (step: ChatMessage) => isRequest(step) || (step.type === "changes" && step.author.type !== "user");
    if (entry.author.type === "agent") while (at > steps && isStep(read[at - 1]!)) at--;
    read.splice(at, 0, entry);
    steps = read.length;
  }
  return read;
}

const isCompaction = (entry: ChatMessage) => entry.type === "slashCommand" && entry.request.id.builtin === true;

/**
 * Returns the rows of a chat. `saved`: the loaded entries. `boundaries`: where the agent's context was compacted. `isProposed`: whether the
 * changes of an entry are still pending.
 */
export function buildTimeline(
  saved: readonly ChatMessage[],
  boundaries: readonly CompactionBoundary[],
  { outputOf, isProposed = () => false }: { outputOf?: OutputOf; isProposed?: (sequence: number) => boolean } = {},
): TimelineRow[] {
  const messages = moveAnswersBeforeRequests(saved);
  const rows: TimelineRow[] = [];
  /** The commands that requested a compaction, by the end of the compacted part. */
  const commandByBoundary = new Map<number, Command>();
  for (const [index, { to }] of boundaries.entries()) {
    const until = boundaries[index + 1]?.to ?? Number.POSITIVE_INFINITY;
    const command = messages.find((entry) => isCompaction(entry) && entry.sequence >= to && entry.sequence < until);
    if (command) commandByBoundary.set(to, command as Command);
  }
  const cutAt = new Map<number, number>();
  let model: string | null = null;
  let next = 0;

  /** Adds the following entries that have only tool calls or observations to this group. Returns the index after them. */
  function fold(work: Work, from: number): number {
    let at = from;
    for (; at < messages.length; at++) {
      const entry = messages[at]!;
      if (entry.type === "changes" && !(entry.author.type === "user" && isProposed(entry.sequence))) continue;
      if (boundaries.some(({ to }) => to === entry.sequence)) break;
      const more = extractWork(entry);
      if (!more) break;
      work.calls.push(...more.calls);
      work.observations.push(...more.observations);
      if (more.hasAnswer || !work.hasAnswer) work.last = more.last;
      work.hasAnswer ||= more.hasAnswer;
    }
    return at;
  }
  // Leaves out created apps, which have their own cards.
  const grouped = ({ calls, observations }: Work) =>
    groupAgentToolCalls(
      calls.filter(({ toolName, output, error }) => !(toolName === "createBrimlo" && output && !error)),
      observations,
      outputOf,
    );

  for (let at = 0; at < messages.length; ) {
    const entry = messages[at]!;
    for (; next < boundaries.length && boundaries[next]!.to <= entry.sequence; next++) {
      const boundary = boundaries[next]!;
      if (commandByBoundary.has(boundary.to)) {
        rows.push({ kind: "compactionCut", key: `cut-${boundary.to}`, boundary });
        cutAt.set(boundary.to, rows.length);
      } else rows.push({ kind: "compactionBoundary", key: `compacted-${boundary.to}`, boundary });
    }
    const id = `${entry.chatId}-${entry.sequence}`;
    if (isAnswer(entry) && entry.author.type === "agent") {
      if (model !== null && model !== entry.author.id)
        rows.push({ kind: "modelChange", key: `model-${id}`, author: entry.author });
      model = entry.author.id;
    }
    at++;
    if (isCompaction(entry)) {
      const boundary = boundaries.find(({ to }) => commandByBoundary.get(to) === entry);
      if (boundary) {
        const keptRowCount = rows.length - (cutAt.get(boundary.to) ?? rows.length);
        rows.push({
          kind: "compactionBoundary",
          key: `compacted-${boundary.to}`,
          boundary,
          requestedBy: entry.author,
          keptRows: keptRowCount,
        });
      }
      continue;
    }
    if (entry.type === "slashCommand") {
      const written = messages[at];
      const isCommandOutput = written?.type === "message" && written.generatedBySlashCommandSequence === entry.sequence;
      if (isCommandOutput) at++;
      rows.push({
        kind: "message",
        key: `slash-${id}`,
        message: isCommandOutput ? written : entry,
        command: entry,
        lastSequence: entry.sequence,
      });
      continue;
    }
    if (entry.type === "changes") {
      if (entry.author.type === "user" && isProposed(entry.sequence))
        rows.push({ kind: "savedChanges", key: `saved-${id}`, message: entry });
      continue;
    }
    if (entry.type === "message" && entry.author.type !== "user" && !isAnswer(entry)) continue;
    const work = extractWork(entry);
    if (work) {
      const all = { ...work, calls: [...work.calls] };
      at = fold(all, at);
      const { sequence: lastSequence, timestamp } = all.last;
      rows.push({ kind: "workRun", key: `work-${id}`, work: grouped(all), lastSequence, timestamp });
    } else if (isAnswer(entry)) {
      const all: Work = {
        calls: [...(entry.toolCalls ?? [])],
        observations: [],
        last: entry,
        hasAnswer: true,
      };
      at = fold(all, at);
      rows.push({ kind: "message", key: `msg-${id}`, message: entry, work: grouped(all), lastSequence: all.last.sequence });
    } else {
      const reached = entry.type === "merge" ? entry.mergeThrough : entry.type === "revert" ? entry.revertFrom : null;
      const reaches = messages.find(({ sequence }) => sequence === reached)?.timestamp;
      rows.push({ kind: "message", key: `msg-${id}`, message: entry, lastSequence: entry.sequence, ...(reaches && { reaches }) });
    }
  }
  return rows;
}

/** Returns the sequences of the last answers of finished turns. */
export function turnEnds(messages: readonly ChatMessage[], working: boolean): number[] {
  const ends: number[] = [];
  let answer: number | null = null;
  for (const entry of messages) {
    if (entry.type === "message" && entry.author.type === "user") {
      if (answer !== null) ends.push(answer);
      answer = null;
    } else if (isAnswer(entry)) answer = entry.sequence;
  }
  if (answer !== null && !working) ends.push(answer);
  return ends;
}

export type MadeApp = { brimloId: number; title: string };
type Creation = Extract<ChatMessage, { type: "changes" }> & { createdBrimlos: MadeApp[] };
/** Returns the apps that each turn created, by the sequence of the turn's last answer. Apps of a running turn are added when it ends. */
export function turnApps(messages: readonly ChatMessage[], ends: readonly number[]): Map<number, MadeApp[]> {
  const apps = new Map<number, MadeApp[]>();
  const creations = messages.filter((entry) => entry.type === "changes" && entry.createdBrimlos?.length) as Creation[];
  // The first decision about a change counts: accepted apps stay when later changes are discarded.
  const decided = (sequence: number) =>
    messages.find(
      (entry) =>
        entry.sequence > sequence &&
        ((entry.type === "merge" && entry.mergeThrough >= sequence) || (entry.type === "revert" && entry.revertFrom <= sequence)),
    );
  const discarded = creations.filter(({ sequence }) => decided(sequence)?.type === "revert");
  const gone = new Set(discarded.flatMap(({ createdBrimlos }) => createdBrimlos.map(({ brimloId }) => brimloId)));
  for (const entry of creations) {
    const made = entry.createdBrimlos.filter(({ brimloId }) => !gone.has(brimloId));
    if (entry.author.type === "user" || !made.length) continue;
    // Find the last answer of the turn to which the changes belong: between the prompt before them and the prompt after them.
    const asked = messages.findLast(
      (item) => item.sequence < entry.sequence && item.type === "message" && item.author.type === "user",
    );
    const following = messages.find(
      (item) => item.sequence > entry.sequence && item.type === "message" && item.author.type === "user",
    );
    const end = ends.findLast(
      (sequence) => sequence > (asked?.sequence ?? -1) && sequence < (following?.sequence ?? Number.POSITIVE_INFINITY),
    );
    if (end !== undefined) apps.set(end, [...(apps.get(end) ?? []), ...made]);
  }
  return apps;
}

export type NextPrompt = { label: string; prompt: string };
/** Returns the prompts that the agent suggests; none after the person has sent the next message. */
export function nextPromptSuggestions(messages: readonly ChatMessage[]): NextPrompt[] {
  for (const entry of [...messages].reverse()) {
    if (entry.type !== "message") continue;
    if (entry.author.type === "user") return [];
    const suggestions = entry.toolCalls?.find(({ toolName }) => toolName === "suggestNext")?.input.suggestions;
    if (!Array.isArray(suggestions)) continue;
    return suggestions
      .filter((item): item is NextPrompt =>
        [item?.label, item?.prompt].every((words) => typeof words === "string" && words.trim()),
      )
      .slice(0, 4);
  }
  return [];
}
