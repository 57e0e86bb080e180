/** A task's messages as the blocks of its chat: what was asked, said and done, turn by turn. */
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

/** Until when: the agent's current step ends, or, since it was stopped or failed, the person has it read. */
export type Waits = "step" | "person";

/** `at` is in milliseconds since 1970, and missing when unknown. */
export type UserBlock = {
  kind: "user";
  id: string;
  text: string;
  pictures?: { url: string; filename?: string }[];
  files?: { path: string; size: number }[];
  /** The agent has not read it. */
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
  /** How many the person did not allow. */
  refused: number;
  /** One for each part. */
  outcomes: ToolOutcome[];
  additions: number;
  deletions: number;
  at?: number;
};
export type PlanBlock = { kind: "plan"; id: string; todos: readonly PlanItem[]; at?: number };
/** Ends a turn: everything that the agent said in it. */
export type ReplyBlock = {
  kind: "reply";
  id: string;
  text: string;
  /** The person's next message: a fork made there holds the chat up to this reply. */
  forkAt: string | null;
  at?: number;
};
export type ErrorBlock = { kind: "error"; id: string; message: string; outOfTokens: boolean; at?: number };
/** The answer above is not whole. */
export type BrokenOffBlock = { kind: "broken-off"; id: string; at?: number };
/** A build of the task's folder, by when it began. */
export type BuildBlock = { kind: "build"; id: string; at: number };
export type TimelineBlock =
  UserBlock | TextBlock | ToolsBlock | PlanBlock | ReplyBlock | ErrorBlock | BrokenOffBlock | BuildBlock;

/** From one message of the person to the next. */
export type TimelineTurn = { key: string; blocks: readonly TimelineBlock[] };

/** `over` is null for one in which nothing is open, which looks the same in any case. */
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

/** A chat as it was last built: where its turns start, and which message was the latest answer. */
type KnownChat = {
  messages: readonly EngineMessage[];
  starts: readonly number[];
  answered: number;
  turns: readonly TimelineTurn[];
};
const UNKNOWN: KnownChat = { messages: [], starts: [], answered: -1, turns: [] };
/** By the first message. */
const knownChats = new WeakMap<EngineMessage, KnownChat>();

/** How many turns stand as they did: an answer follows them, then and now, and nothing changed up to the next turn's start. */
function countStanding(known: KnownChat, messages: readonly EngineMessage[], answered: number): number {
  let same = 0;
  while (same < messages.length && messages[same] === known.messages[same]) same++;
  const settled = Math.min(same - 1, answered, known.answered);
  const next = known.starts.findLastIndex((start) => start <= settled);
  return Math.max(0, next);
}

/**
 * The blocks of the chat, turn by turn. `idle`: the engine isn't working on the task, so calls that are open stay unfinished.
 * A turn, and in the turn at work each block, stays the same object until something in it changes: a view that compares them
 * draws only what is new, however long the chat is.
 */
export function buildTaskTurns(messages: readonly EngineMessage[], idle: boolean): TimelineTurn[] {
  const [first] = messages;
  if (!first) return [];
  const answered = messages.findLastIndex(isAnswer);
  const known = knownChats.get(first) ?? UNKNOWN;
  const standing = countStanding(known, messages, answered);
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
    // A turn is over once the agent has gone on to a later request.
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
/** The engine sums up a long chat in a message that nobody sees. */
export const isSummary = (message: EngineMessage | undefined) =>
  message?.info.role === "assistant" && message.info.summary === true;
/** A request that made the chat too long is asked once more after the summary, with the names of its pictures in their place. */
const isRepeated = (messages: readonly EngineMessage[], at: number, asked: number | undefined) =>
  asked !== undefined &&
  isSummary(messages[at - 1]) &&
  sentText(messages[at]!.parts)
    .replace(/^\[Attached \S+: .*\]$/gm, "")
    .trim() === sentText(messages[asked]!.parts);
const isAnswer = ({ info }: EngineMessage) => info.role === "assistant";
/** Whether the agent has read a message of the person. */
export const isAnswered = (messages: readonly EngineMessage[], message: EngineMessage) =>
  messages.findLastIndex(isAnswer) > messages.indexOf(message);
/** Without what belongs to a request before the first one that is there. */
export function fromFirstRequest(messages: readonly EngineMessage[]): readonly EngineMessage[] {
  const first = messages.findIndex((message) => message.info.role === "user" && userBlock(message));
  return first > 0 ? messages.slice(first) : messages;
}
const timed = (at: number | undefined) => (at === undefined ? {} : { at });

/** A message's words as the person wrote them. */
export const sentText = (parts: readonly EnginePart[]) =>
  parts
    .filter(isVisibleText)
    .map((part) => part.text)
    .join("\n")
    .trim();

const userBlocks = new WeakMap<EngineMessage, UserBlock | null>();
/** What the person sent; null for a message that only the application wrote. */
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

/** The application reminds the agent of things in messages of its own: they ask for nothing that the person waits for. */
export const isReminder = (message: EngineMessage) =>
  message.info.role === "user" && message.parts.length > 0 && userBlock(message) === null;

const textBlocks = new WeakMap<EnginePart, TextBlock>();
function textBlock(part: EnginePart & { text: string }, at: number | undefined): TextBlock {
  const known = textBlocks.get(part);
  if (known && known.at === at) return known;
  const block: TextBlock = { kind: "text", id: part.id, text: part.text, ...timed(at) };
  textBlocks.set(part, block);
  return block;
}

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
  // A question that the person skipped was asked all the same.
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

/** `next`: the person's message after this turn; null in the last one. */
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
      // What only the application wrote, or the engine repeats, leaves no trace between the agent's steps.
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
