/**
 * Where it is decided that a task's turn begins, was stopped, and is over. Whoever does something at one of these moments
 * listens here, and nobody reads them out of the engine's events a second time.
 *
 * A task is what the person sees: one session of the engine, with the sessions that its agent opened for helpers. Its turn
 * lasts while any of them works.
 */
import { EventEmitter } from "node:events";
import type { EngineEvent, EventProperties, TurnOutcome } from "../../bridge/engine-events.ts";
import { emitSafely } from "../../common/emit-safely.ts";
import { sameFolder } from "../../common/folders.ts";
import { TaskFolders } from "./task-folders.ts";

export type SessionStatus = EventProperties<"session.status">["status"];

export type TurnEvents = {
  /** The person writes to a task, also while it works. */
  written: [task: string];
  began: [turn: { task: string; folder: string | null }];
  /** A file changed; the engine does not say which task did it. */
  edited: [edit: { folder: string; file: string }];
  /** The person stopped the task, or the engine reports that it was. Its turn ends a moment later. */
  stopped: [task: string];
  /** The engine goes on in a task that the person stopped: it has to be stopped again. */
  resisted: [task: string];
  ended: [turn: { task: string; folder: string | null; outcome: TurnOutcome }];
};

const IDLE: SessionStatus = { type: "idle" };
export const works = (status: SessionStatus | undefined) => status !== undefined && status.type !== "idle";
export const isAbortError = (error: unknown) => /abort/i.test(String((error as { name?: unknown } | null)?.name ?? ""));

export function createTurns() {
  const events = new EventEmitter<TurnEvents>();
  const folders = new TaskFolders();
  const statuses = new Map<string, SessionStatus>();
  /** From a helper's session to the one that opened it. */
  const openers = new Map<string, string>();
  /** The turns under way. */
  const turns = new Map<string, { failed: boolean; folder: string | null }>();
  /** Stopped tasks stay so until the person starts a new turn in them. */
  const stopped = new Set<string>();
  /** Those that the person stopped and has not written to since: whatever the engine still does in them is no new turn. */
  const held = new Set<string>();

  /** The task that a session of the engine belongs to. */
  function taskOf(session: string): string {
    const opener = openers.get(session);
    return opener === undefined ? session : taskOf(opener);
  }
  const isIn = (session: string, dir: string) => {
    const folder = folders.folderOf(session);
    return folder !== null && sameFolder(folder, dir);
  };
  const isOver = (task: string) => ![...statuses].some(([id, status]) => works(status) && taskOf(id) === task);

  function begin(task: string, dir: string | null) {
    stopped.delete(task);
    const folder = folders.folderOf(task, dir);
    turns.set(task, { failed: false, folder });
    emitSafely(events, "began", { task, folder });
  }

  function end(task: string, dir: string | null = null, interrupted = false) {
    const turn = turns.get(task);
    turns.delete(task);
    const outcome = stopped.has(task) ? "stopped" : interrupted ? "interrupted" : turn?.failed ? "failed" : "completed";
    emitSafely(events, "ended", { task, folder: folders.folderOf(task, dir) ?? turn?.folder ?? null, outcome });
  }

  function setStatus(session: string, status: SessionStatus, dir: string | null) {
    const task = taskOf(session);
    const before = statuses.get(session);
    statuses.set(session, status);
    if (works(status) && held.has(task)) return emitSafely(events, "resisted", task);
    if (works(status)) {
      // What the person starts after a stop is a new turn, also while a helper of the stopped one still winds up.
      if (session === task && !works(before) && turns.has(task) && stopped.has(task)) end(task, dir);
      if (!turns.has(task)) begin(task, dir);
    } else if (turns.has(task) && isOver(task)) end(task, dir);
  }

  function stop(task: string) {
    if (stopped.has(task)) return;
    stopped.add(task);
    emitSafely(events, "stopped", task);
  }

  return {
    on: events.on.bind(events) as EventEmitter<TurnEvents>["on"],
    folders,
    taskOf,
    isHelper: (session: string) => openers.has(session),

    /** Takes each event of the engine, in order. */
    take({ type, directory, properties }: EngineEvent) {
      folders.note({ type, directory, properties } as EngineEvent);
      if (type === "session.created" || type === "session.updated") {
        const { id, parentID } = properties.info;
        if (parentID && taskOf(parentID) !== id) openers.set(id, parentID);
      } else if (type === "session.status") setStatus(properties.sessionID, properties.status, directory);
      else if (type === "session.idle") {
        // A turn whose beginning was missed has an end all the same.
        const unseen = !statuses.has(properties.sessionID) && !openers.has(properties.sessionID);
        setStatus(properties.sessionID, IDLE, directory);
        if (unseen) end(properties.sessionID, directory);
      } else if (type === "session.error" && properties.sessionID && !openers.has(properties.sessionID)) {
        const turn = turns.get(properties.sessionID);
        if (isAbortError(properties.error)) stop(properties.sessionID);
        else if (turn) turn.failed = true;
      } else if (type === "session.deleted") {
        const { id } = properties.info;
        statuses.set(id, IDLE);
        if (turns.has(id)) {
          stop(id);
          end(id, directory);
        }
        stopped.delete(id);
      } else if (type === "file.edited") {
        const folder = folders.folderOf(null, directory);
        if (folder) emitSafely(events, "edited", { folder, file: properties.file });
      }
    },

    /** The person asks to stop a task; the engine hears of it after this. */
    stopRequested: (session: string) => stop(taskOf(session)),

    /** The engine is gone, and with it whatever its tasks were doing. */
    engineStopped() {
      for (const id of statuses.keys()) statuses.set(id, IDLE);
      for (const task of [...turns.keys()]) end(task, null, true);
    },

    /** The person stops a task: it does nothing more until `release`. */
    hold(session: string) {
      const task = taskOf(session);
      held.add(task);
      stop(task);
    },
    /** The person writes to the task again. */
    release(session: string) {
      held.delete(taskOf(session));
      emitSafely(events, "written", taskOf(session));
    },
    /** Whether a session may do nothing now; `opener` is the one that it says opened it. */
    isHeld: (session: string, opener?: string) => held.has(taskOf(openers.has(session) || !opener ? session : opener)),
    /** Every session of a task: its own and its helpers'. */
    sessionsOf: (task: string) => new Set([task, ...[...openers.keys()].filter((id) => taskOf(id) === task)]),

    isStopped: (task: string | null | undefined) => Boolean(task && stopped.has(task)),
    /** What the engine last said of one session. */
    statusOf: (session: string): SessionStatus => statuses.get(session) ?? IDLE,
    /** The tasks that work now. */
    working: () => [...turns.keys()],
    /** The one task that works now; null when none or several do. */
    onlyWorking: () => (turns.size === 1 ? [...turns.keys()][0]! : null),
    /** Tasks seen in this run whose own folder this is. */
    seenIn: (dir: string) => [...statuses.keys()].filter((id) => !openers.has(id) && isIn(id, dir)),
    /** What was last heard of the sessions in a folder. */
    statusesIn: (dir: string) => new Map([...statuses].filter(([id]) => isIn(id, dir))),
  };
}

export type Turns = ReturnType<typeof createTurns>;
