/** One task on this computer: its chat as the engine has it, followed live, and what can be done with it. */

import type { PlanItem, StudioEvent } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";
import {
  callLocalEngine,
  ensureLocalEngine,
  FOLDER_GONE,
  type LocalBridge,
  LocalEngineError,
  localEngineErrorText,
  promptParts,
} from "../engine/engine-client.ts";
import type {
  EngineMessage,
  EngineSession,
  LocalMessagePart,
  PermissionReply,
  PermissionRequest,
  QuestionRequest,
} from "../engine/engine-records.ts";
import { messageLengthError } from "../engine/message-length.ts";
import { rememberLocalTask } from "../engine/task-list.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";
import { applyHeldEvents, EMPTY_CHAT, type LocalChatState, openRequests, reduceEngineEvent } from "./chat-state.ts";

export type TaskPhase =
  | { kind: "loading" }
  | { kind: "ready" }
  /** `folderGone`: what was said can be read, and the person can say where the folder is now. */
  | { kind: "unavailable"; message: string; folderGone?: true };
export type LocalTaskView = {
  phase: TaskPhase;
  /** Once loaded. */
  session: EngineSession | null;
  chat: LocalChatState;
};
export type TaskChat = ReturnType<typeof createLocalTask>;

const LOADING: LocalTaskView = { phase: { kind: "loading" }, session: null, chat: EMPTY_CHAT };
const listOf = <Item>(answer: unknown): Item[] => (Array.isArray(answer) ? answer : []);

/** `bridge` is null in a browser. Nothing happens until `follow` is called. */
export function createLocalTask(id: string, bridge: LocalBridge | null) {
  let view = LOADING;
  const listeners = new Set<() => void>();
  const announce = oncePerFrame(() => {
    for (const listener of listeners) listener();
  });
  function show(change: Partial<LocalTaskView>) {
    view = { ...view, ...change };
    announce.ask();
  }
  const changeChat = (change: Partial<LocalChatState>) => show({ chat: { ...view.chat, ...change } });

  /** Ends what the current load began; a newer load or a closed view takes its place. */
  let leave = () => {};

  function load() {
    leave();
    if (!bridge) {
      const message = "Tasks on this computer open in the Velmo desktop app.";
      return show({ ...LOADING, phase: { kind: "unavailable", message } });
    }
    show(LOADING);
    let current = true;
    let held: StudioEvent[] | null = [];
    const stopListening = bridge.onEvent((event) => {
      if (!current) return;
      if (event.type === "engine.stopped") {
        // Nobody will tell of the end of what it was doing.
        const chat: LocalChatState = { ...view.chat, status: "idle", retry: null };
        show({ phase: { kind: "unavailable", message: "The coding engine on this computer stopped." }, chat });
      } else if (held) held.push(event);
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
    readTask(bridge, id).then(
      ({ session, chat, folderGone }) => {
        if (!current) return;
        const events = held ?? [];
        held = null;
        const phase: TaskPhase = folderGone
          ? { kind: "unavailable", message: `${FOLDER_GONE} You can still read the conversation.`, folderGone }
          : { kind: "ready" };
        show({ phase, session, chat: applyHeldEvents(chat, id, events) });
        rememberLocalTask(session);
        // The window's panels follow the task that it shows.
        bridge.workspace.action({ type: "session:focus", id, dir: session.directory }).catch(() => {});
      },
      (error) => {
        if (current) show({ phase: { kind: "unavailable", message: localEngineErrorText(error) } });
      },
    );
  }

  const call = async (method: string, path: string, body?: unknown) => {
    if (!bridge || !view.session) throw new LocalEngineError("This task is not open yet.");
    return callLocalEngine(bridge, method, path, { directory: view.session.directory }, body);
  };

  async function prompt(message: { parts: unknown[] }) {
    changeChat({ status: "busy", error: null, updatedAt: Date.now() });
    try {
      await call("POST", `/session/${id}/prompt_async`, message);
    } catch (error) {
      changeChat({ status: "idle" });
      throw error;
    }
  }

  return {
    get: () => view,
    /** Hears of changes at most once in a frame. */
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Loads the task and follows it until the returned function is called. */
    follow() {
      load();
      return () => {
        leave();
        announce.cancel();
        bridge?.workspace.action({ type: "session:blur", id }).catch(() => {});
      };
    },
    /** What a person does with the task. Failures reject; whatever succeeds shows in the chat when the engine tells of it. */
    deeds: {
      /** Forgets everything read and reads it again, starting the engine when it has stopped. */
      reconnect: load,
      async send(text: string, attachments: readonly LocalMessagePart[] = []) {
        const tooLong = messageLengthError(text, attachments);
        if (tooLong) throw new LocalEngineError(tooLong);
        if (!view.session) throw new LocalEngineError("This task is not open yet.");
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

type ReadTask = { session: EngineSession; chat: LocalChatState; folderGone?: true };
async function readTask(bridge: LocalBridge, id: string): Promise<ReadTask> {
  await ensureLocalEngine(bridge);
  const session = (await callLocalEngine(bridge, "GET", `/session/${id}`)) as EngineSession;
  const read = (path: string) => callLocalEngine(bridge, "GET", path, { directory: session.directory });
  // The chat is worth showing without these.
  let folderGone = false as boolean;
  const tryRead = (path: string) =>
    read(path).catch((error: Error) => {
      folderGone ||= error.message === FOLDER_GONE;
      return null;
    });
  const [messages, todos, statuses, permissions, questions] = await Promise.all([
    read(`/session/${id}/message`),
    tryRead(`/session/${id}/todo`),
    tryRead("/session/status"),
    tryRead("/permission"),
    tryRead("/question"),
  ]);
  const own = <Request extends PermissionRequest | QuestionRequest>(answer: unknown) =>
    openRequests(id, listOf(messages), listOf<Request>(answer));
  const status = isRecord(statuses) && isRecord(statuses[id]) ? statuses[id].type : null;
  return {
    session,
    ...(folderGone && { folderGone: true as const }),
    chat: {
      ...EMPTY_CHAT,
      title: session.title ?? "",
      messages: listOf<EngineMessage>(messages),
      todos: listOf<PlanItem>(todos),
      status: status === "busy" || status === "retry" ? status : "idle",
      permissions: own<PermissionRequest>(permissions),
      questions: own<QuestionRequest>(questions),
      updatedAt: Date.now(),
    },
  };
}
