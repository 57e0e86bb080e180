/** Chat state of a local task, and the reducer that applies engine events to it. */

import type { EngineStatus, PlanItem, StudioEvent } from "../../bridge/records.ts";
import { engineErrorText, retryText } from "../engine/engine-errors.ts";
import {
  type EngineMessage,
  type EnginePart,
  isToolPart,
  isUnfinished,
  type MessageInfo,
  type PermissionRequest,
  type QuestionRequest,
} from "../engine/engine-records.ts";

export type LocalChatState = {
  messages: readonly EngineMessage[];
  status: EngineStatus;
  /** Why the engine is waiting before it retries a model request. */
  retry: string | null;
  todos: readonly PlanItem[];
  /** Open permission requests. */
  permissions: readonly PermissionRequest[];
  /** Open questions to the person. */
  questions: readonly QuestionRequest[];
  /** Message of the last error. */
  error: string | null;
  title: string;
  /** Time of the last change to this task, in milliseconds since 1970. */
  updatedAt?: number;
};

export const EMPTY_CHAT: LocalChatState = {
  messages: [],
  status: "idle",
  retry: null,
  todos: [],
  permissions: [],
  questions: [],
  error: null,
  title: "",
};

/**
 * Returns whether requests of an engine session belong to this task: the session is the task itself or one of its running subagents.
 * Subagents have sessions of their own, and their requests can only be answered in this task.
 */
const isTaskOrSubagent = (taskId: string, messages: readonly EngineMessage[], sessionId: unknown): boolean =>
  sessionId === taskId ||
  (typeof sessionId === "string" &&
    messages.some(({ parts }) => parts.some((part) => part.state?.metadata?.sessionId === sessionId && !isFinished(part))));

/** Returns the requests that this task waits for. The engine still lists requests of tool calls that were stopped. */
export const openRequests = <Request extends PermissionRequest | QuestionRequest>(
  taskId: string,
  messages: readonly EngineMessage[],
  requests: readonly Request[],
): Request[] =>
  requests.filter(({ sessionID, tool }) => {
    if (!isTaskOrSubagent(taskId, messages, sessionID)) return false;
    const asking = tool && messages.findLast(({ info }) => info.id === tool.messageID);
    return !asking?.parts.some((part) => part.callID === tool?.callID && isFinished(part));
  });

const concerns = (taskId: string, { messages }: LocalChatState, { type, properties }: StudioEvent): boolean =>
  "sessionID" in properties &&
  (properties.sessionID === taskId ||
    (/^(permission|question)\./.test(type) && isTaskOrSubagent(taskId, messages, properties.sessionID)));

/** Returns the state after an event. Returns the same object if the event doesn't concern this task. */
export function reduceEngineEvent(state: LocalChatState, taskId: string, event: StudioEvent): LocalChatState {
  if (!concerns(taskId, state, event)) return state;
  const { type, properties } = event;
  switch (type) {
    case "message.updated":
      return { ...state, messages: withInfo(state.messages, properties.info) };
    case "message.removed":
      return { ...state, messages: state.messages.filter(({ info }) => info.id !== properties.messageID) };
    case "message.part.updated": {
      const part: EnginePart = properties.part;
      const messages = withParts(state.messages, part.messageID, (parts) => withPart(parts, part));
      const { permissions, questions } = state;
      if (!isFinished(part) || !(permissions.length || questions.length)) return { ...state, messages };
      const open = <Request extends PermissionRequest | QuestionRequest>(requests: readonly Request[]) =>
        openRequests(taskId, messages, requests);
      return { ...state, messages, permissions: open(permissions), questions: open(questions) };
    }
    case "message.part.removed": {
      const { messageID, partID } = properties;
      const rest = (parts: EnginePart[]) => parts.filter(({ id }) => id !== partID);
      return { ...state, messages: withParts(state.messages, messageID, rest) };
    }
    case "message.part.delta": {
      const { messageID, partID, field, delta } = properties;
      return { ...state, messages: withParts(state.messages, messageID, (parts) => withDelta(parts, partID, field, delta)) };
    }
    case "session.status": {
      const { status } = properties;
      if (status.type === "busy") return { ...state, status: "busy", retry: null, error: null };
      if (status.type === "idle") return { ...state, status: "idle", retry: null };
      return status.type === "retry" ? { ...state, status: "retry", retry: retryText(status) || null } : state;
    }
    case "session.idle":
      return { ...state, status: "idle", retry: null };
    case "session.error":
      return { ...state, error: engineErrorText(properties.error) };
    case "session.updated":
      return { ...state, title: properties.info.title ?? state.title };
    case "todo.updated":
      return { ...state, todos: properties.todos };
    case "permission.asked":
      return { ...state, permissions: withRequest(state.permissions, properties) };
    case "permission.replied":
      return { ...state, permissions: state.permissions.filter(({ id }) => id !== properties.requestID) };
    case "question.asked":
      return { ...state, questions: withRequest(state.questions, properties) };
    case "question.replied":
    case "question.rejected":
      return { ...state, questions: state.questions.filter(({ id }) => id !== properties.requestID) };
    default:
      return state;
  }
}

/** Called before a new request: an answer that is still unfinished now was interrupted. */
export function withoutUnfinished(messages: Messages): Messages {
  const at = messages.findLastIndex(({ info }) => info.role === "assistant");
  const held = messages[at];
  if (!held || !isUnfinished(held.info)) return messages;
  return messages.with(at, { ...held, info: { ...held.info, brokenOff: true } });
}

/** Joins a whole chat with its `end`, which was loaded first. Messages of `end` win, because events kept them up to date. */
export function withEarlier(whole: Messages, end: Messages): Messages {
  const known = new Set(end.map(({ info }) => info.id));
  const from = whole.findIndex(({ info }) => known.has(info.id));
  return [...(from < 0 ? whole : whole.slice(0, from)), ...end];
}

const withRequest = <Request extends { id: string }>(requests: readonly Request[], request: Request): Request[] => [
  ...requests.filter(({ id }) => id !== request.id),
  request,
];

type Messages = readonly EngineMessage[];
/** Searches from the end: most events concern the latest messages. */
const positionOf = (messages: Messages, id: unknown) => messages.findLastIndex(({ info }) => info.id === id);

function withInfo(messages: Messages, info: MessageInfo): Messages {
  const at = positionOf(messages, info.id);
  const held = messages[at];
  if (held) return messages.with(at, { ...held, info });
  const created = (message: EngineMessage) => message.info.time?.created ?? 0;
  const byTime = (a: EngineMessage, b: EngineMessage) => created(a) - created(b) || (a.info.id < b.info.id ? -1 : 1);
  return [...messages, { info, parts: [] }].sort(byTime);
}

/** Changes the parts of one message. If the parts arrive before their message, a placeholder message stores them. */
function withParts(messages: Messages, id: unknown, change: (parts: EnginePart[]) => EnginePart[]): Messages {
  const at = positionOf(messages, id);
  const held = messages[at];
  if (held) {
    const parts = change(held.parts);
    return parts === held.parts ? messages : messages.with(at, { ...held, parts });
  }
  const parts = change([]);
  return parts.length ? [...messages, { info: { id: id as string, role: "assistant" }, parts }] : messages;
}

const isFinished = (part: EnginePart) =>
  isToolPart(part) && (part.state?.status === "completed" || part.state?.status === "error");

function withPart(parts: EnginePart[], part: EnginePart): EnginePart[] {
  const at = parts.findLastIndex(({ id }) => id === part.id);
  const held = parts[at];
  if (!held) return [...parts, part];
  // Updates may arrive out of order: a finished tool call stays finished.
  return isFinished(held) && isToolPart(part) && !isFinished(part) ? parts : parts.with(at, part);
}

function withDelta(parts: EnginePart[], id: unknown, field: string, delta: string): EnginePart[] {
  const at = parts.findLastIndex((part) => part.id === id);
  const held = parts[at] as (EnginePart & Record<string, unknown>) | undefined;
  const text = held && Object.hasOwn(held, field) ? held[field] : null;
  return held && typeof text === "string" ? parts.with(at, { ...held, [field]: text + delta }) : parts;
}

/**
 * Applies the events that arrived while the chat was being loaded. The loaded text may already contain some of their deltas, which are
 * skipped.
 */
export function applyHeldEvents(state: LocalChatState, taskId: string, events: readonly StudioEvent[]): LocalChatState {
  const known = knownDeltas(state.messages, events);
  return events.reduce((next, event) => (known.has(event) ? next : reduceEngineEvent(next, taskId, event)), state);
}

type Delta = Extract<StudioEvent, { type: "message.part.delta" }>;

function knownDeltas(messages: Messages, events: readonly StudioEvent[]): Set<StudioEvent> {
  const deltas = new Map<string, Delta[]>();
  const replaced = new Set<string>();
  for (const event of events) {
    // This event replaces the text of the part, so later deltas always apply.
    if (event.type === "message.part.updated") replaced.add(event.properties.part.id);
    if (event.type !== "message.part.delta" || replaced.has(event.properties.partID)) continue;
    const key = JSON.stringify([event.properties.partID, event.properties.field]);
    deltas.set(key, [...(deltas.get(key) ?? []), event]);
  }
  const known = new Set<StudioEvent>();
  for (const list of deltas.values()) {
    const { messageID, partID, field } = list[0]!.properties;
    const part = messages[positionOf(messages, messageID)]?.parts.find(({ id }) => id === partID) as
      | Record<string, unknown>
      | undefined;
    const text = part?.[field];
    if (typeof text !== "string") continue;
    const said = list.map(({ properties }) => properties.delta);
    let count = list.length;
    while (count && !text.endsWith(said.slice(0, count).join(""))) count--;
    for (const event of list.slice(0, count)) known.add(event);
  }
  return known;
}
