/**
 * The status badge of each task in the sidebar: working, needs the person, failed, or has news. Tracks all tasks, not only the open one.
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

/** "failed" also covers tasks that were interrupted when the engine ended. */
export type TaskBadge = "working" | "asks" | "failed" | "new";
type StoredBadge = Exclude<TaskBadge, "asks">;
export const BADGE_LABELS: Record<TaskBadge, string> = {
  working: "Working",
  asks: "Needs you",
  failed: "Needs you",
  new: "New answer",
};

const KEY = "velmo:local-task-marks";
const KEPT: readonly unknown[] = ["working", "failed", "new"] satisfies StoredBadge[];

function readStoredBadges(): Map<string, StoredBadge> {
  const stored = localStore.read(KEY);
  return new Map(
    Object.entries(isRecord(stored) ? stored : {}).filter(([, mark]) => KEPT.includes(mark)) as [string, StoredBadge][],
  );
}

type Collaborators = {
  bridge: Pick<LocalBridge, "call" | "onEvent">;
  /** Subscribes to questions of the shell itself, such as about a server. */
  onQuestion?: (listener: (event: QuestionEvent) => void) => unknown;
  /** Whether the task is on screen in the focused window. */
  isSeen: (id: string) => boolean;
  onChange: () => void;
  /** Called when a task that isn't on screen needs attention or has news. */
  onNews: (id: string, mark: TaskBadge) => void;
};

export function createTaskBadges({ bridge, onQuestion, isSeen, onChange, onNews }: Collaborators) {
  const kept = readStoredBadges();
  /** Open permission requests and questions of the engine: request id to task id. */
  const asking = new Map<string, string>();
  /** The same for questions of the shell, which outlive the engine. */
  const askedByShell = new Map<string, string>();

  function keep(id: string, mark: StoredBadge | null) {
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
    // Cards with one button are notices, not questions.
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
  /** The task of a session. Sessions of subagents belong to their parent's task. */
  async function taskOf(session: string, directory: string): Promise<string> {
    const found = await read(`/session/${session}`, directory);
    return isRecord(found) && typeof found.parentID === "string" ? taskOf(found.parentID, directory) : session;
  }

  /** After a page reload: checks which tasks that were working are still running. */
  async function markInterruptedTasks() {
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
          // The request may have been answered during the lookup.
          void taskOf(sessionID, directory).then((task) => asking.has(id) && setAsking(id, task));
        }
      }
    }
    // A task that no longer runs was interrupted, or ended while no page was listening.
    for (const id of working) if (!busy.has(id) && kept.get(id) === "working") keep(id, "failed");
  }
  const areWorking = () => [...kept.values()].includes("working");
  if (areWorking()) void markInterruptedTasks();

  return {
    areWorking,
    stop: bridge.onEvent(take),
    markOf(id: string): TaskBadge | null {
      return [...asking.values(), ...askedByShell.values()].includes(id) ? "asks" : (kept.get(id) ?? null);
    },
    /** Clears the badge of a task that came on screen, unless the task is working. */
    seen(id: string) {
      if (kept.get(id) !== "working") keep(id, null);
    },
  };
}

let taskBadges: ReturnType<typeof createTaskBadges> | null = null;
const changes = createListeners();
let version = 0;

const isSeen = (id: string) =>
  location.pathname === `/local/${id}` && document.visibilityState === "visible" && document.hasFocus();

/** Starts on first use and stays active until the page is unloaded: badges also change while no list is on screen. */
function startTaskBadges() {
  const bridge = getLocalBridge();
  if (taskBadges || !bridge) return taskBadges;
  taskBadges = createTaskBadges({
    bridge,
    onQuestion: getDesktopBridge()?.remote?.onQuestion,
    isSeen,
    onChange() {
      version++;
      changes.tell();
    },
    onNews(id, mark) {
      const title = readLocalTasks().find((task) => task.id === id)?.title;
      announce(`${BADGE_LABELS[mark]}: ${localTaskTitle(title)}`);
    },
  });
  const look = () => {
    const id = /^\/local\/([^/]+)$/.exec(location.pathname)?.[1];
    if (id && isSeen(id)) taskBadges?.seen(id);
  };
  window.addEventListener("focus", look);
  document.addEventListener("visibilitychange", look);
  return taskBadges;
}

const subscribe = (listener: () => void) => {
  startTaskBadges();
  return changes.subscribe(listener);
};

export function useTaskBadges(): (id: string) => TaskBadge | null {
  useSyncExternalStore(subscribe, () => version);
  return (id) => taskBadges?.markOf(id) ?? null;
}
/** Whether any local task is working. */
export const areTasksWorking = () => startTaskBadges()?.areWorking() ?? false;
/** Call this when a task comes on screen. */
export const noteTaskSeen = (id: string) => startTaskBadges()?.seen(id);
