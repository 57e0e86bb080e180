/** Converts a task's messages into turns and blocks for the transcript. */
import type { PlanItem } from "../../bridge/records.ts";
import { whyNotRun } from "../../bridge/tool-call-errors.ts";
import { attachedFilesFromParts, picturesFromParts } from "../chat/local-message-parts.ts";
import { engineErrorText, isOutOfTokens } from "../engine/engine-errors.ts";
import {
  type EngineMessage,
  type EnginePart,
  isCutOff,
  isToolPart,
  isUnderWay,
  isVisibleText,
  type ToolPart,
} from "../engine/engine-records.ts";
import { editStats, planTodos, summarizeToolGroup, type ToolOutcome, toolCategory, toolOutcome } from "./tool-call-labels.ts";

/** What an unread message waits for: the end of the agent's current step, or a click of the person because the agent has ended. */
export type Waits = "step" | "person";

/** `at` is in milliseconds since 1970. Undefined if unknown. */
export type UserBlock = {
  kind: "user";
  id: string;
  text: string;
  pictures?: { url: string; filename?: string }[];
  files?: { path: string; size: number }[];
  /** Set if the agent hasn't read the message. */
  waits?: Waits;
  at?: number;
};
export type TextBlock = { kind: "text"; id: string; text: string; at?: number };
export type ToolsBlock = {
  kind: "tools";
  id: string;
  parts: ToolPart[];
  summary: string;
  running: boolean;
  failed: number;
  timedOut: number;
  interrupted: number;
  /** Number of denied calls. */
  refused: number;
  /** One outcome per part. */
  outcomes: ToolOutcome[];
  additions: number;
  deletions: number;
  at?: number;
};
export type PlanBlock = { kind: "plan"; id: string; todos: readonly PlanItem[]; at?: number };
/** Last block of a turn: the whole text of the agent's answer. */
export type ReplyBlock = {
  kind: "reply";
  id: string;
  text: string;
  /** Id of the person's next message. A fork at that message contains the chat up to this reply. */
  forkAt: string | null;
  at?: number;
};
export type ErrorBlock = { kind: "error"; id: string; message: string; outOfTokens: boolean; at?: number };
/** The answer above was interrupted. */
export type BrokenOffBlock = { kind: "broken-off"; id: string; at?: number };
/** A build of the task's folder, identified by its start time. */
export type BuildBlock = { kind: "build"; id: string; at: number };
export type TimelineBlock =
  UserBlock | TextBlock | ToolsBlock | PlanBlock | ReplyBlock | ErrorBlock | BrokenOffBlock | BuildBlock;

/** A message of the person and everything until their next message. */
export type TimelineTurn = { key: string; blocks: readonly TimelineBlock[] };

/** Cached turn. `over` is null if the turn has no unfinished calls, because it then looks the same in both cases. */
type KnownTurn = {
  messages: readonly EngineMessage[];
  over: boolean | null;
  waits: Waits | null;
  next: string | null;
  turn: TimelineTurn;
};
const knownTurns = new WeakMap<EngineMessage, KnownTurn>();
export const sameItems = <Item>(a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/** Result of the last build of a chat: the indexes where turns start, and the index of the latest answer. */
type KnownChat = {
  messages: readonly EngineMessage[];
  starts: readonly number[];
  answered: number;
  turns: readonly TimelineTurn[];
};
const UNKNOWN: KnownChat = { messages: [], starts: [], answered: -1, turns: [] };
/** Cache key: the first message of the chat. */
const knownChats = new WeakMap<EngineMessage, KnownChat>();

/**
 * Returns the number of leading turns that can be reused: unchanged up to the start of the next turn, and followed by an answer both before
 * and now.
 */
function countUnchangedTurns(known: KnownChat, messages: readonly EngineMessage[], answered: number): number {
  let same = 0;
  while (same < messages.length && messages[same] === known.messages[same]) same++;
  const settled = Math.min(same - 1, answered, known.answered);
  const next = known.starts.findLastIndex((start) => start <= settled);
  return Math.max(0, next);
}

/**
 * Converts messages into turns. `idle`: the engine isn't working on the task, so open calls count as interrupted. Unchanged turns and
 * blocks stay the same objects, so that React renders only what changed in a long chat.
 */
export function buildTaskTimeline(messages: readonly EngineMessage[], idle: boolean): TimelineTurn[] {
  const [first] = messages;
  if (!first) return [];
  const answered = messages.findLastIndex(isAnswer);
  const known = knownChats.get(first) ?? UNKNOWN;
  const standing = countUnchangedTurns(known, messages, answered);
  const starts = known.starts.slice(0, standing);
  for (let at = standing ? known.starts[standing]! : 0; at < messages.length; at++) {
    const message = messages[at]!;
    const opens = message.info.role === "user" ? userBlock(message) && !isRepeated(messages, at, starts.at(-1)) : !starts.length;
    if (opens) starts.push(at);
  }
  const latest = messages[answered]?.info;
  const unread = latest && (idle ? "person" : isUnderWay(latest) ? "step" : null);
  const turns = starts.map((start, index) => {
    if (index < standing) return known.turns[index]!;
    const end = starts[index + 1] ?? messages.length;
    const own = messages.slice(start, end);
    const next = messages[end]?.info.id ?? null;
    // A turn has ended when the agent has answered a later request.
    const over = idle || end <= answered || (start <= answered && latest?.brokenOff === true);
    const waits = (start > answered && unread) || null;
    const before = knownTurns.get(own[0]!);
    const holds = before && (before.over ?? over) === over && before.waits === waits && before.next === next;
    if (holds && sameItems(before.messages, own)) return before.turn;
    const turn = { key: own[0]!.info.id, blocks: turnBlocks(own, { over, waits, next }) };
    const open = own.some((message) => isAnswer(message) && isCutOff(message.info)) || turn.blocks.some(isOpen);
    knownTurns.set(own[0]!, { messages: own, over: open ? over : null, waits, next, turn });
    return turn;
  });
  knownChats.set(first, { messages, starts, answered, turns });
  return turns;
}

const isOpen = (block: TimelineBlock) => block.kind === "tools" && (block.running || block.interrupted > 0);
/** The engine summarizes a long chat in a message that isn't shown. */
export const isSummary = (message: EngineMessage | undefined) =>
  message?.info.role === "assistant" && message.info.summary === true;
/** If a request makes the chat too long, the engine sends it again after the summary, with file names in place of images. */
const isRepeated = (messages: readonly EngineMessage[], at: number, asked: number | undefined) =>
  asked !== undefined &&
  isSummary(messages[at - 1]) &&
  sentText(messages[at]!.parts)
    .replace(/^\[Attached \S+: .*\]$/gm, "")
    .trim() === sentText(messages[asked]!.parts);
const isAnswer = ({ info }: EngineMessage) => info.role === "assistant";
/** Returns whether the agent has read a message of the person. */
export const isAnswered = (messages: readonly EngineMessage[], message: EngineMessage) =>
  messages.findLastIndex(isAnswer) > messages.indexOf(message);
/** Drops messages before the first request, which belong to a turn that isn't loaded. */
export function fromFirstRequest(messages: readonly EngineMessage[]): readonly EngineMessage[] {
  const first = messages.findIndex((message) => message.info.role === "user" && userBlock(message));
  return first > 0 ? messages.slice(first) : messages;
}
const timed = (at: number | undefined) => (at === undefined ? {} : { at });

/** Text of a message as the person wrote it. */
export const sentText = (parts: readonly EnginePart[]) =>
  parts
    .filter(isVisibleText)
    .map((part) => part.text)
    .join("\n")
    .trim();

// Caches: an unchanged block stays the same object, so React doesn't render the block again.
const userBlocks = new WeakMap<EngineMessage, UserBlock | null>();
/** Block of a message from the person. Returns null for messages that the application wrote. */
function userBlock(message: EngineMessage): UserBlock | null {
  const known = userBlocks.get(message);
  if (known !== undefined) return known;
  const { info, parts } = message;
  const text = sentText(parts);
  const pictures = picturesFromParts(parts);
  const files = attachedFilesFromParts(parts);
  const block: UserBlock | null =
    text || pictures.length || files.length
      ? {
          kind: "user",
          id: info.id,
          text,
          ...(pictures.length && { pictures }),
          ...(files.length && { files }),
          ...timed(info.time?.created),
        }
      : null;
  userBlocks.set(message, block);
  return block;
}

/** Reminders are messages from the application to the agent. The person doesn't wait for an answer to them. */
export const isReminder = (message: EngineMessage) =>
  message.info.role === "user" && message.parts.length > 0 && userBlock(message) === null;

/** Cache of text blocks, as above. */
const textBlocks = new WeakMap<EnginePart, TextBlock>();
function textBlock(part: EnginePart & { text: string }, at: number | undefined): TextBlock {
  const known = textBlocks.get(part);
  if (known && known.at === at) return known;
  const block: TextBlock = { kind: "text", id: part.id, text: part.text, ...timed(at) };
  textBlocks.set(part, block);
  return block;
}

/** Cache of blocks with tool calls, by their first call. */
const toolsBlocks = new WeakMap<ToolPart, { idle: boolean; block: ToolsBlock }>();
function toolsBlock(parts: ToolPart[], idle: boolean, at: number | undefined): ToolsBlock {
  const first = parts[0]!;
  const known = toolsBlocks.get(first);
  const holds = known && (known.idle === idle || !isOpen(known.block)) && known.block.at === at;
  if (holds && sameItems(known.block.parts, parts)) return known.block;
  const outcomes = parts.map((part) => toolOutcome(part, idle));
  const count = (outcome: ToolOutcome) => outcomes.filter((item) => item === outcome).length;
  const edits = parts
    .filter(({ tool, state }) => toolCategory(tool) === "edit" && state?.status === "completed")
    .map((part) => editStats(part));
  // A skipped question was still asked.
  const ran = parts.filter(({ tool }, index) => outcomes[index] !== "refused" || tool === "question");
  const block: ToolsBlock = {
    kind: "tools",
    id: first.id,
    parts,
    summary: ran.length ? summarizeToolGroup(ran) : whyNotRun(String(first.state?.error)),
    running: outcomes.includes("running"),
    failed: count("failed"),
    timedOut: count("timedOut"),
    interrupted: count("interrupted"),
    refused: parts.length - ran.length,
    outcomes,
    additions: edits.reduce((sum, { additions }) => sum + additions, 0),
    deletions: edits.reduce((sum, { deletions }) => sum + deletions, 0),
    ...timed(at),
  };
  toolsBlocks.set(first, { idle, block });
  return block;
}

/** `next`: id of the person's message after this turn. Null in the last turn. */
function turnBlocks(
  messages: readonly EngineMessage[],
  { over, waits, next }: { over: boolean; waits: Waits | null; next: string | null },
): TimelineBlock[] {
  const [{ info: opening }] = messages as [EngineMessage];
  const blocks: TimelineBlock[] = [];
  const said: string[] = [];
  let plan: readonly PlanItem[] = [];
  let written: number | undefined;
  let tools: { parts: ToolPart[]; at: number | undefined } | null = null;
  const endTools = () => {
    if (tools?.parts.length) blocks.push(toolsBlock(tools.parts, over, tools.at));
    tools = null;
  };

  for (const message of messages) {
    const { info, parts } = message;
    const at = info.time?.created;
    if (info.role === "user") {
      // Reminders and repeated requests are invisible, and don't split a group of tool calls.
      const block = message === messages[0] && userBlock(message);
      if (block) blocks.push(waits ? { ...block, waits } : block);
      continue;
    }
    written = info.time?.completed ?? at ?? written;
    for (const part of isSummary(message) ? [] : parts) {
      if (isToolPart(part)) {
        tools ??= { parts: [], at };
        if (toolCategory(part.tool) === "plan") plan = planTodos(part) ?? plan;
        else tools.parts.push(part);
      } else if (isVisibleText(part) && part.text.trim()) {
        endTools();
        blocks.push(textBlock(part, at));
        said.push(part.text.trim());
      }
    }
    const error = engineErrorText(info.error);
    if (error) {
      endTools();
      blocks.push({
        kind: "error",
        id: `${info.id}:error`,
        message: error,
        outOfTokens: isOutOfTokens(info.error),
        ...timed(at),
      });
    }
  }
  endTools();
  const last = messages.findLast(isAnswer);
  if (over && last && isCutOff(last.info)) {
    blocks.push({ kind: "broken-off", id: `${last.info.id}:broken-off`, ...timed(last.info.time?.created) });
  }
  const key = opening.id;
  if (next === null && plan.length) {
    blocks.push({ kind: "plan", id: `plan:${key}`, todos: plan, ...timed(written ?? opening.time?.created) });
  }
  if (said.length) blocks.push({ kind: "reply", id: `reply:${key}`, text: said.join("\n\n"), forkAt: next, ...timed(written) });
  return blocks;
}
