/**
 * What the sidebar says of each task at a glance: it works, it waits for the person, or there is something new in it. Followed
 * for all tasks at once, whichever is on screen.
 */
import { useSyncExternalStore } from "react";
import type { StudioEvent, TurnOutcome } from "../../bridge/engine-events.ts";
import type { QuestionEvent } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";
import { createListeners } from "../../common/listeners.ts";
import { localTaskTitle } from "../../common/local-task-title.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";
import { localStore } from "../foundation/storage.ts";
import { announce } from "../ui/index.ts";
import { getLocalBridge, type LocalBridge } from "./engine-client.ts";
import type { PermissionRequest, QuestionRequest } from "./engine-records.ts";
import { readLocalTasks } from "./task-list.ts";

/** "failed" also for a task that broke off with the engine: like a question, it needs the person. */
export type TaskBadge = "working" | "asks" | "failed" | "new";
type KeptMark = Exclude<TaskBadge, "asks">;
export const MARK_WORDS: Record<TaskBadge, string> = {
  working: "Working",
  asks: "Needs you",
  failed: "Needs you",
  new: "New answer",
};

const KEY = "velmo:local-task-marks";
const KEPT: readonly unknown[] = ["working", "failed", "new"] satisfies KeptMark[];

function readKept(): Map<string, KeptMark> {
  const stored = localStore.read(KEY);
  return new Map(
    Object.entries(isRecord(stored) ? stored : {}).filter(([, mark]) => KEPT.includes(mark)) as [string, KeptMark][],
  );
}

type Collaborators = {
  bridge: Pick<LocalBridge, "call" | "onEvent">;
  /** Tells of the shell's own questions, such as those about a server. */
  onQuestion?: (listener: (event: QuestionEvent) => void) => unknown;
  /** Whether the person looks at this task now. */
  isSeen: (id: string) => boolean;
  onChange: () => void;
  /** A task that the person doesn't look at has something for them. */
  onNews: (id: string, mark: TaskBadge) => void;
};

export function createTaskMarks({ bridge, onQuestion, isSeen, onChange, onNews }: Collaborators) {
  const kept = readKept();
  /** From an open request of the engine to the task that waits for it. */
  const asking = new Map<string, string>();
  /** The same for the shell's questions, which outlive the engine. */
  const askedByShell = new Map<string, string>();

  function keep(id: string, mark: KeptMark | null) {
    if ((kept.get(id) ?? null) === mark) return;
    if (mark) kept.set(id, mark);
    else kept.delete(id);
    localStore.set(KEY, JSON.stringify(Object.fromEntries(kept)));
    onChange();
  }
  function setAsking(request: string, task: string | null) {
    if (task) asking.set(request, task);
    else if (!asking.delete(request)) return;
    onChange();
  }
  const asks = (task: string | null) => task && !isSeen(task) && onNews(task, "asks");
  onQuestion?.((event) => {
    // What has one button is only told.
    if (event.type === "done") askedByShell.delete(event.id);
    else if (event.card.task && event.card.buttons.length > 1) {
      askedByShell.set(event.card.id, event.card.task);
      asks(event.card.task);
    }
    onChange();
  });
  function ended(task: string, outcome: TurnOutcome) {
    if (kept.get(task) !== "working") return;
    if (outcome === "interrupted") keep(task, "failed");
    else keep(task, outcome === "stopped" || isSeen(task) ? null : outcome === "failed" ? "failed" : "new");
    const mark = kept.get(task);
    if (mark) onNews(task, mark);
  }

  function take({ type, task, properties }: StudioEvent) {
    switch (type) {
      case "turn.began":
        if (task) keep(task, "working");
        break;
      case "turn.ended":
        if (task) ended(task, properties.outcome);
        break;
      case "session.deleted":
        keep(properties.info.id, null);
        break;
      case "permission.asked":
      case "question.asked":
        setAsking(properties.id, task);
        asks(task);
        break;
      case "permission.replied":
      case "question.replied":
      case "question.rejected":
        setAsking(properties.requestID, null);
        break;
      case "engine.stopped":
        asking.clear();
        onChange();
        break;
    }
  }

  const read = async (path: string, directory: string) => (await bridge.call("GET", path, { directory }).catch(() => null))?.data;
  /** The task that a session belongs to: its own, or that of the agent which it helps. */
  async function taskOf(session: string, directory: string): Promise<string> {
    const found = await read(`/session/${session}`, directory);
    return isRecord(found) && typeof found.parentID === "string" ? taskOf(found.parentID, directory) : session;
  }

  /** A page that was loaded anew asks how the tasks stand that it left at work. */
  async function compare() {
    const working = new Set([...kept].flatMap(([id, mark]) => (mark === "working" ? id : [])));
    const folders = new Set(readLocalTasks().flatMap(({ id, directory }) => (working.has(id) ? directory : [])));
    const busy = new Set<string>();
    for (const directory of folders) {
      const [statuses, ...requests] = await Promise.all(
        ["/session/status", "/permission", "/question"].map((path) => read(path, directory)),
      );
      for (const id of Object.keys(isRecord(statuses) ? statuses : {})) busy.add(id);
      for (const list of requests as (PermissionRequest | QuestionRequest)[][]) {
        for (const { id, sessionID } of Array.isArray(list) ? list : []) {
          setAsking(id, sessionID);
          // It may be answered meanwhile.
          void taskOf(sessionID, directory).then((task) => asking.has(id) && setAsking(id, task));
        }
      }
    }
    // Whatever is not at work any more was cut off, or ended while nobody followed it.
    for (const id of working) if (!busy.has(id) && kept.get(id) === "working") keep(id, "failed");
  }
  const areWorking = () => [...kept.values()].includes("working");
  if (areWorking()) void compare();

  return {
    areWorking,
    stop: bridge.onEvent(take),
    markOf(id: string): TaskBadge | null {
      return [...asking.values(), ...askedByShell.values()].includes(id) ? "asks" : (kept.get(id) ?? null);
    },
    /** The person looks at the task: whatever was new in it is no longer. */
    seen(id: string) {
      if (kept.get(id) !== "working") keep(id, null);
    },
  };
}

let marks: ReturnType<typeof createTaskMarks> | null = null;
const changes = createListeners();
let version = 0;

const isSeen = (id: string) =>
  location.pathname === `/local/${id}` && document.visibilityState === "visible" && document.hasFocus();

/** Begins with the first who asks and goes on as long as the page: news come also while no list is on screen. */
function followMarks() {
  const bridge = getLocalBridge();
  if (marks || !bridge) return marks;
  marks = createTaskMarks({
    bridge,
    onQuestion: getDesktopBridge()?.remote?.onQuestion,
    isSeen,
    onChange() {
      version++;
      changes.tell();
    },
    onNews(id, mark) {
      const title = readLocalTasks().find((task) => task.id === id)?.title;
      announce(`${MARK_WORDS[mark]}: ${localTaskTitle(title)}`);
    },
  });
  const look = () => {
    const id = /^\/local\/([^/]+)$/.exec(location.pathname)?.[1];
    if (id && isSeen(id)) marks?.seen(id);
  };
  window.addEventListener("focus", look);
  document.addEventListener("visibilitychange", look);
  return marks;
}

const subscribe = (listener: () => void) => {
  followMarks();
  return changes.subscribe(listener);
};

/** The mark of each task. */
export function useTaskBadges(): (id: string) => TaskBadge | null {
  useSyncExternalStore(subscribe, () => version);
  return (id) => marks?.markOf(id) ?? null;
}
/** Whether a task on this computer is at work. */
export const areTasksWorking = () => followMarks()?.areWorking() ?? false;
/** To be called when a task comes on screen. */
export const noteTaskSeen = (id: string) => followMarks()?.seen(id);
