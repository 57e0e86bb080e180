/** A local task: loads its chat from the engine, keeps it up to date by events, and provides the actions of the person. */

import type { PlanItem, StudioEvent } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";
import { createListeners } from "../../common/listeners.ts";
import { sentFiles } from "../chat/local-message-parts.ts";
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
  /** `folderGone`: the folder is missing. The chat is readable, and the person can choose the new folder. */
  | { kind: "unavailable"; message: string; folderGone?: true; deleted?: true };
export type LocalTaskView = {
  phase: TaskPhase;
  /** Null until loaded. */
  session: EngineSession | null;
  chat: LocalChatState;
  /** False while only the end of a long chat is loaded. */
  whole: boolean;
  /** The person clicked Stop, and the agent hasn't ended yet. */
  stopping: boolean;
};
export type TaskChat = ReturnType<typeof createLocalTask>;

const LOADING: LocalTaskView = { phase: { kind: "loading" }, session: null, chat: EMPTY_CHAT, whole: false, stopping: false };
const listOf = <Item>(answer: unknown): Item[] => (Array.isArray(answer) ? answer : []);

/** Number of messages in the first request. The end of a long chat is shown while the rest loads. */
const MESSAGES_AT_FIRST = 60;
/** Number of latest messages to check before a message is taken back. Unread messages are always among them. */
const LATEST = 30;

/** `bridge` is null in a browser. The task loads at the first `follow` and then stays up to date until `end`, also while it isn't shown. */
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

  /** Cancels the current load and its subscription. */
  let cancelLoad = () => {};
  const forget = () => {
    cancelLoad();
    show({ ...LOADING, phase: { kind: "unavailable", message: TASK_DELETED, deleted: true } });
  };
  let viewers = 0;
  /** Tells the shell which task the window shows, so that its panels show the same task. */
  const focus = () => {
    if (!viewers || !view.session) return;
    bridge?.workspace.action({ type: "session:focus", id, dir: view.session.directory }).catch(() => {});
  };

  function load() {
    cancelLoad();
    if (!bridge) {
      const message = "Tasks on this computer open in the Velmo desktop app.";
      return show({ ...LOADING, phase: { kind: "unavailable", message } });
    }
    // The old chat stays visible during the load.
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
        // The stopped engine sends no more events, so running requests are ended here.
        const chat: LocalChatState = { ...view.chat, status: "idle", retry: null, permissions: [], questions: [] };
        show({ phase: { kind: "unavailable", message: "The coding engine on this computer stopped." }, chat });
      } else if (event.type === "session.deleted" && event.properties.info.id === id) forget();
      else if (event.type === "session.next.moved" && event.properties.sessionID === id) load();
      else if (held) held.push(event);
      else {
        const chat = reduceEngineEvent(view.chat, id, event);
        if (chat === view.chat) return;
        show({ chat: { ...chat, updatedAt: Date.now() } });
      }
    });
    cancelLoad = () => {
      current = false;
      stopListening();
      cancelLoad = () => {};
    };
    readTask(bridge, id, known()?.directory).then(
      ({ session, chat, whole, folderGone }) => {
        // Responses of an engine that has stopped since don't make the task ready. The next engine's start loads it again.
        if (!current || isStopped) return;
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
        void showStoredError(bridge).catch(() => {});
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

  /** Shows the error of a request that failed before this page subscribed. The shell has stored the error. */
  async function showStoredError({ workspace }: LocalBridge) {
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
      // Loading again shows the prompt for the new folder.
      if ((error as Error).message === FOLDER_GONE) load();
      throw error;
    }
  }

  return {
    get: () => view,
    /** Notifies at most once per animation frame. */
    subscribe,
    /** Marks the task as visible until the returned function is called. */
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
      cancelLoad();
      announce.cancel();
    },
    /** Actions of the person. They reject on errors. Results appear in the chat through engine events. */
    controls: {
      /** Discards the loaded chat and loads it again. Starts the engine if it has stopped. */
      reconnect: load,
      async send(text: string, attachments: readonly LocalMessagePart[] = []) {
        const tooLong = messageLengthError(text, attachments);
        if (tooLong) throw new LocalEngineError(tooLong);
        if (!view.session) throw new LocalEngineError("This task is not open yet.");
        const latest = Math.max(...view.chat.messages.map(({ info }) => info.time?.created ?? 0));
        if (latest > Date.now()) throw new LocalEngineError(clockIsBehind(latest));
        await prompt({ parts: promptParts(text, attachments) });
      },
      /** Prompts for a folder and continues the task in it. */
      async chooseFolder() {
        const picked = await bridge?.workspace.action({ type: "session:move", id });
        if (picked?.ok) load();
      },
      async stop() {
        show({ stopping: true });
        await call("POST", `/session/${id}/abort`).finally(() => show({ stopping: false }));
      },
      /** Takes back a message that the agent hasn't read yet. Returns its text and files. */
      async takeBack(messageId: string): Promise<{ text: string; files: File[] }> {
        // Reads the messages from the engine, because the page may not have received the latest events.
        const messages = listOf<EngineMessage>(await call("GET", `/session/${id}/message`, undefined, { limit: LATEST }));
        const message = messages.find(({ info }) => info.id === messageId);
        const latest = messages.findLast(({ info }) => info.role === "assistant");
        // The agent reads waiting messages between two steps.
        const isReading = view.chat.status !== "idle" && latest !== undefined && !isUnderWay(latest.info);
        if (!message || isReading || isAnswered(messages, message)) throw new LocalEngineError("Velmo has read it already.");
        // The engine can't delete a message during a turn, so its content is replaced.
        const [first, ...others] = message.parts;
        if (!first) return { text: "", files: [] };
        const { id: partId, messageID, sessionID } = first;
        const part = { id: partId, messageID, sessionID, type: "text", text: TAKEN_BACK, synthetic: true };
        const path = `/session/${id}/message/${messageId}/part`;
        await call("PATCH", `${path}/${partId}`, part);
        for (const other of others) await call("DELETE", `${path}/${other.id}`);
        return { text: sentText(message.parts), files: sentFiles(message.parts) };
      },
      /** Creates a task with the messages before `messageId`, or with all messages. Returns its id. */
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
      /** `answers` has one list per question: the chosen labels, or the one typed answer. */
      async answerQuestion(requestId: string, answers: readonly (readonly string[])[]) {
        await call("POST", `/question/${requestId}/reply`, { answers });
      },
      async dismissQuestion(requestId: string) {
        await call("POST", `/question/${requestId}/reject`);
      },
    },
  };
}

/** The engine answers the message with the latest timestamp. After the clock was set back, that is an old message. */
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
  /** For a long chat, only its end. */
  chat: LocalChatState;
  /** Loads the whole chat. Null if `chat` is complete. */
  whole: (() => Promise<EngineMessage[]>) | null;
  folderGone?: true;
};

/** `folder` is the last known folder of the task. With it, all requests can start in parallel. */
async function readTask(bridge: LocalBridge, id: string, folder?: string): Promise<ReadTask> {
  await ensureLocalEngine(bridge);
  const asked = callLocalEngine(bridge, "GET", `/session/${id}`) as Promise<EngineSession>;
  const directory = folder ?? (await asked).directory;
  const read = (path: string, query = {}) => callLocalEngine(bridge, "GET", path, { directory, ...query });
  // The chat is shown even if these requests fail.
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
