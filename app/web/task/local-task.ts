/** One task on this computer: its chat as the engine has it, followed live, and what can be done with it. */

import type { PlanItem, StudioEvent } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";
import { createListeners } from "../../common/listeners.ts";
import { filesFromParts } from "../chat/local-message-parts.ts";
import {
  callLocalEngine,
  ensureLocalEngine,
  FOLDER_GONE,
  type LocalBridge,
  LocalEngineError,
  localEngineErrorText,
  promptParts,
  TASK_DELETED,
} from "../engine/engine-client.ts";
import {
  type EngineMessage,
  type EngineSession,
  isUnderWay,
  type LocalMessagePart,
  type PermissionReply,
  type PermissionRequest,
  type QuestionRequest,
} from "../engine/engine-records.ts";
import { messageLengthError } from "../engine/message-length.ts";
import { readLocalTasks, rememberLocalTask } from "../engine/task-list.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";
import {
  applyHeldEvents,
  EMPTY_CHAT,
  type LocalChatState,
  openRequests,
  reduceEngineEvent,
  withEarlier,
  withoutUnfinished,
} from "./chat-state.ts";
import { deriveTaskStatus } from "./task-status.ts";
import { fromFirstRequest, isAnswered, sentText } from "./timeline.ts";

export type TaskPhase =
  | { kind: "loading" }
  | { kind: "ready" }
  /** `folderGone`: what was said can be read, and the person can say where the folder is now. */
  | { kind: "unavailable"; message: string; folderGone?: true; deleted?: true };
export type LocalTaskView = {
  phase: TaskPhase;
  /** Once loaded. */
  session: EngineSession | null;
  chat: LocalChatState;
  /** The beginning of a long chat comes a moment after its end. */
  whole: boolean;
};
export type TaskChat = ReturnType<typeof createLocalTask>;

const LOADING: LocalTaskView = { phase: { kind: "loading" }, session: null, chat: EMPTY_CHAT, whole: false };
const listOf = <Item>(answer: unknown): Item[] => (Array.isArray(answer) ? answer : []);

/** The latest messages are read first, so that they are on screen while the engine still reads the rest of a long chat. */
const MESSAGES_AT_FIRST = 60;
/** Messages that the agent hasn't read yet are among the last so many. */
const LATEST = 30;

/**
 * `bridge` is null in a browser. Nothing happens until `follow` is called; from then on the chat is kept current, also while
 * nobody looks at it, until `end`.
 */
export function createLocalTask(id: string, bridge: LocalBridge | null) {
  const known = () => readLocalTasks().find((task) => task.id === id);
  let view: LocalTaskView = { ...LOADING, chat: { ...EMPTY_CHAT, title: known()?.title ?? "" } };
  const { subscribe, tell } = createListeners();
  const announce = oncePerFrame(tell);
  function show(change: Partial<LocalTaskView>) {
    view = { ...view, ...change };
    announce.ask();
  }
  const changeChat = (change: Partial<LocalChatState>) => show({ chat: { ...view.chat, ...change } });

  /** Ends what the current load began; a newer load takes its place. */
  let leave = () => {};
  const forget = () => {
    leave();
    show({ ...LOADING, phase: { kind: "unavailable", message: TASK_DELETED, deleted: true } });
  };
  let viewers = 0;
  /** The window's panels follow the task that it shows. */
  const focus = () => {
    if (!viewers || !view.session) return;
    bridge?.workspace.action({ type: "session:focus", id, dir: view.session.directory }).catch(() => {});
  };

  function load() {
    leave();
    if (!bridge) {
      const message = "Tasks on this computer open in the Velmo desktop app.";
      return show({ ...LOADING, phase: { kind: "unavailable", message } });
    }
    // What is known stays in sight until the engine has told it anew.
    show({ phase: LOADING.phase });
    let current = true;
    let held: StudioEvent[] | null = [];
    let isStopped = false;
    const stopListening = bridge.onEvent((event) => {
      if (!current) return;
      if (event.type === "engine.started") {
        if (isStopped) load();
      } else if (event.type === "engine.stopped") {
        isStopped = true;
        // Nobody will tell of the end of what it was doing.
        const chat: LocalChatState = { ...view.chat, status: "idle", retry: null, permissions: [], questions: [] };
        show({ phase: { kind: "unavailable", message: "The coding engine on this computer stopped." }, chat });
      } else if (event.type === "session.deleted" && event.properties.info.id === id) forget();
      else if (held) held.push(event);
      else {
        const chat = reduceEngineEvent(view.chat, id, event);
        if (chat === view.chat) return;
        show({ chat: { ...chat, updatedAt: Date.now() } });
      }
    });
    leave = () => {
      current = false;
      stopListening();
      leave = () => {};
    };
    readTask(bridge, id, known()?.directory).then(
      ({ session, chat, whole, folderGone }) => {
        if (!current) return;
        const events = held ?? [];
        held = null;
        const end = chat.messages[0]?.info.id;
        const messages = withEarlier(view.chat.messages, chat.messages);
        const phase: TaskPhase = folderGone
          ? { kind: "unavailable", message: `${FOLDER_GONE} You can still read the conversation.`, folderGone }
          : { kind: "ready" };
        show({ phase, session, chat: applyHeldEvents({ ...chat, messages }, id, events), whole: !whole });
        rememberLocalTask(session);
        focus();
        void tellWhyUnanswered(bridge).catch(() => {});
        whole?.().then(
          (messages) => {
            if (!current) return;
            changeChat({ messages: withEarlier(messages, startingAt(end, view.chat.messages)) });
            show({ whole: true });
          },
          (error) => current && changeChat({ error: localEngineErrorText(error) }),
        );
      },
      (error) => {
        if (!current) return;
        const message = localEngineErrorText(error);
        if (message === TASK_DELETED) forget();
        else show({ phase: { kind: "unavailable", message } });
      },
    );
  }

  /** A request may have failed before this page listened: the shell knows why. */
  async function tellWhyUnanswered({ workspace }: LocalBridge) {
    if (deriveTaskStatus(view.chat) !== "pending") return;
    const { session } = await workspace.get();
    if (session?.id === id && session.error && deriveTaskStatus(view.chat) === "pending") changeChat({ error: session.error });
  }

  const call = async (method: string, path: string, body?: unknown, query = {}) => {
    if (!bridge || !view.session) throw new LocalEngineError("This task is not open yet.");
    return callLocalEngine(bridge, method, path, { directory: view.session.directory, ...query }, body);
  };

  async function prompt(message: { parts: unknown[] }) {
    const { status, messages } = view.chat;
    changeChat({
      status: "busy",
      error: null,
      updatedAt: Date.now(),
      ...(status === "idle" && { messages: withoutUnfinished(messages) }),
    });
    try {
      await call("POST", `/session/${id}/prompt_async`, message);
    } catch (error) {
      changeChat({ status: "idle" });
      // Then the person is asked where it is now.
      if ((error as Error).message === FOLDER_GONE) load();
      throw error;
    }
  }

  return {
    get: () => view,
    /** Hears of changes at most once in a frame. */
    subscribe,
    /** The task is on screen until the returned function is called. */
    follow() {
      viewers++;
      if (!view.session || view.phase.kind === "unavailable") load();
      else focus();
      return () => {
        viewers--;
        bridge?.workspace.action({ type: "session:blur", id }).catch(() => {});
      };
    },
    isOnScreen: () => viewers > 0,
    end() {
      leave();
      announce.cancel();
    },
    /** What a person does with the task. Failures reject; whatever succeeds shows in the chat when the engine tells of it. */
    controls: {
      /** Forgets everything read and reads it again, starting the engine when it has stopped. */
      reconnect: load,
      async send(text: string, attachments: readonly LocalMessagePart[] = []) {
        const tooLong = messageLengthError(text, attachments);
        if (tooLong) throw new LocalEngineError(tooLong);
        if (!view.session) throw new LocalEngineError("This task is not open yet.");
        const latest = Math.max(...view.chat.messages.map(({ info }) => info.time?.created ?? 0));
        if (latest > Date.now()) throw new LocalEngineError(clockIsBehind(latest));
        await prompt({ parts: promptParts(text, attachments) });
      },
      /** Has the task go on in the folder that the person picks. */
      async chooseFolder() {
        const picked = await bridge?.workspace.action({ type: "session:move", id });
        if (picked?.ok) load();
      },
      async stop() {
        await call("POST", `/session/${id}/abort`);
      },
      /** Takes back a message that the agent has not read yet, and gives what was in it. */
      async takeBack(messageId: string): Promise<{ text: string; files: File[] }> {
        // The engine is ahead of what the page has heard.
        const messages = listOf<EngineMessage>(await call("GET", `/session/${id}/message`, undefined, { limit: LATEST }));
        const message = messages.find(({ info }) => info.id === messageId);
        const latest = messages.findLast(({ info }) => info.role === "assistant");
        // Between two steps the agent reads the messages that wait.
        const isReading = view.chat.status !== "idle" && latest !== undefined && !isUnderWay(latest.info);
        if (!message || isReading || isAnswered(messages, message)) throw new LocalEngineError("Velmo has read it already.");
        // The engine can't delete a message while it works, so the message is emptied.
        const [first, ...others] = message.parts;
        if (!first) return { text: "", files: [] };
        const { id: partId, messageID, sessionID } = first;
        const part = { id: partId, messageID, sessionID, type: "text", text: TAKEN_BACK, synthetic: true };
        const path = `/session/${id}/message/${messageId}/part`;
        await call("PATCH", `${path}/${partId}`, part);
        for (const other of others) await call("DELETE", `${path}/${other.id}`);
        return { text: sentText(message.parts), files: filesFromParts(message.parts) };
      },
      /** A new task with this one's messages before the given one, or with all of them; gives its id. */
      async fork(messageId?: string | null): Promise<string> {
        const made = await call("POST", `/session/${id}/fork`, messageId ? { messageID: messageId } : {});
        if (!isRecord(made) || typeof made.id !== "string") {
          throw new LocalEngineError("The coding engine did not make the new task.");
        }
        const { directory, title } = made as Partial<EngineSession>;
        rememberLocalTask({
          id: made.id,
          directory: directory || view.session!.directory,
          title: title ?? "",
          time: { updated: Date.now() },
        });
        return made.id;
      },
      async replyPermission(requestId: string, reply: PermissionReply) {
        await call("POST", `/permission/${requestId}/reply`, { reply });
      },
      /** One list for each question of the request: the labels chosen, or the one answer typed. */
      async answerQuestion(requestId: string, answers: readonly (readonly string[])[]) {
        await call("POST", `/question/${requestId}/reply`, { answers });
      },
      async dismissQuestion(requestId: string) {
        await call("POST", `/question/${requestId}/reject`);
      },
    },
  };
}

/** The engine answers the message with the latest time: after the clock was set back, that is an old one. */
const clockIsBehind = (latest: number) =>
  `This task’s last message is from ${new Date(latest).toLocaleString()}, which is later than this computer’s clock says it is now. Until then, Velmo would not see a new one here. Correct the clock, or start a new task.`;

const startingAt = (id: string | undefined, messages: readonly EngineMessage[]) =>
  messages.slice(
    Math.max(
      0,
      messages.findIndex(({ info }) => info.id === id),
    ),
  );

const TAKEN_BACK = "The person took back what they had written here before you read it. Go on as before.";

type ReadTask = {
  session: EngineSession;
  /** Of a long chat it holds the end. */
  chat: LocalChatState;
  /** Reads the rest of one that is not whole. */
  whole: (() => Promise<EngineMessage[]>) | null;
  folderGone?: true;
};

/** `folder`: where the task was when it was last seen, which saves asking for that first. */
async function readTask(bridge: LocalBridge, id: string, folder?: string): Promise<ReadTask> {
  await ensureLocalEngine(bridge);
  const asked = callLocalEngine(bridge, "GET", `/session/${id}`) as Promise<EngineSession>;
  const directory = folder ?? (await asked).directory;
  const read = (path: string, query = {}) => callLocalEngine(bridge, "GET", path, { directory, ...query });
  // The chat is worth showing without these.
  let folderGone = false as boolean;
  const tryRead = (path: string) =>
    read(path).catch((error: Error) => {
      folderGone ||= error.message === FOLDER_GONE;
      return null;
    });
  const [session, answer, todos, statuses, permissions, questions] = await Promise.all([
    asked,
    read(`/session/${id}/message`, { limit: MESSAGES_AT_FIRST }),
    tryRead(`/session/${id}/todo`),
    tryRead("/session/status"),
    tryRead("/permission"),
    tryRead("/question"),
  ]);
  if (session.directory !== directory) return readTask(bridge, id, session.directory);
  const messages = listOf<EngineMessage>(answer);
  const isWhole = messages.length < MESSAGES_AT_FIRST;
  const own = <Request extends PermissionRequest | QuestionRequest>(answer: unknown) =>
    openRequests(id, messages, listOf<Request>(answer));
  const status = isRecord(statuses) && isRecord(statuses[id]) ? statuses[id].type : null;
  return {
    session,
    ...(folderGone && { folderGone: true as const }),
    whole: isWhole ? null : async () => listOf<EngineMessage>(await read(`/session/${id}/message`)),
    chat: {
      ...EMPTY_CHAT,
      title: session.title ?? "",
      messages: isWhole ? messages : fromFirstRequest(messages),
      todos: listOf<PlanItem>(todos),
      status: status === "busy" || status === "retry" ? status : "idle",
      permissions: own<PermissionRequest>(permissions),
      questions: own<QuestionRequest>(questions),
      updatedAt: Date.now(),
    },
  };
}
