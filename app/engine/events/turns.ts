/**
 * Decides when a task's turn begins, is stopped and ends. Modules that act at one of these moments subscribe here instead of interpreting
 * the engine's events themselves.
 *
 * A task is what the person sees: one session of the engine, with the sessions of its subagents. Its turn lasts while any of them works.
 */
import { EventEmitter } from "node:events";
import { resolve } from "node:path";
import type { EngineEvent, EventProperties, TurnOutcome } from "../../bridge/engine-events.ts";
import { emitSafely } from "../../common/emit-safely.ts";
import { sameFolder } from "../../common/folders.ts";
import { TaskFolders } from "./task-folders.ts";

export type SessionStatus = EventProperties<"session.status">["status"];

export type TurnEvents = {
  /** The person wrote to a task, perhaps while it works. */
  written: [task: string];
  began: [turn: { task: string; folder: string | null }];
  /** A file changed. The engine doesn't say which task changed it. */
  edited: [edit: { folder: string; file: string }];
  /** The person stopped the task, or the engine reported an abort. The turn ends a moment later. */
  stopped: [task: string];
  /** The engine continues a task that the person stopped, so it must be stopped again. */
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
  /** Maps a subagent's session to its parent session. */
  const openers = new Map<string, string>();
  /** The turns that are running, by task. */
  const turns = new Map<string, { failed: boolean; folder: string | null }>();
  /** Stopped tasks, until the person starts a new turn in them. */
  const stopped = new Set<string>();
  /** Tasks that the person stopped and hasn't written to since. Further work of the engine in them starts no new turn. */
  const held = new Set<string>();

  /** Returns the task that an engine session belongs to. */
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
      // A new message after a stop starts a new turn, even if a subagent of the stopped turn is still ending.
      if (session === task && !works(before) && turns.has(task) && stopped.has(task)) end(task, dir);
      if (!turns.has(task)) begin(task, dir);
    } else if (turns.has(task) && isOver(task)) end(task, dir);
  }

  function stop(task: string) {
    if (stopped.has(task)) return;
    stopped.add(task);
    emitSafely(events, "stopped", task);
  }

  function announceEdit(folder: string | null, file: string) {
    if (folder) emitSafely(events, "edited", { folder, file: resolve(folder, file) });
  }

  return {
    on: events.on.bind(events) as EventEmitter<TurnEvents>["on"],
    folders,
    taskOf,
    isHelper: (session: string) => openers.has(session),

    /** Handles each event of the engine, in order. */
    take({ type, directory, properties }: EngineEvent) {
      folders.note({ type, directory, properties } as EngineEvent);
      if (type === "session.created" || type === "session.updated") {
        const { id, parentID } = properties.info;
        if (parentID && taskOf(parentID) !== id) openers.set(id, parentID);
      } else if (type === "session.status") setStatus(properties.sessionID, properties.status, directory);
      else if (type === "session.idle") {
        // Emit the end of a turn even if its beginning was missed.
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
      } else if (type === "file.edited") announceEdit(folders.folderOf(null, directory), properties.file);
      else if (type === "message.part.updated") {
        const { part } = properties;
        // The application's `edit` tool can't send "file.edited".
        if (part.type === "tool" && part.tool === "edit" && part.state?.status === "completed" && !part.state.time.compacted) {
          announceEdit(folders.folderOf(part.sessionID, directory), String(part.state.input.filePath));
        }
      }
    },

    /** Marks a task as stopped. Call this before the engine gets the request to stop. */
    stopRequested: (session: string) => stop(taskOf(session)),

    /** Ends all turns after the engine stopped. */
    engineStopped() {
      for (const id of statuses.keys()) statuses.set(id, IDLE);
      for (const task of [...turns.keys()]) end(task, null, true);
    },

    /** Stops a task for the person and blocks it until `release`. */
    hold(session: string) {
      const task = taskOf(session);
      held.add(task);
      stop(task);
    },
    /** Unblocks a task because the person writes to it. */
    release(session: string) {
      held.delete(taskOf(session));
      emitSafely(events, "written", taskOf(session));
    },
    /** Whether a session is blocked. `opener` is the parent session that the request names, for sessions that aren't known yet. */
    isHeld: (session: string, opener?: string) => held.has(taskOf(openers.has(session) || !opener ? session : opener)),
    /** Returns all sessions of a task: its own and those of its subagents. */
    sessionsOf: (task: string) => new Set([task, ...[...openers.keys()].filter((id) => taskOf(id) === task)]),

    isStopped: (task: string | null | undefined) => Boolean(task && stopped.has(task)),
    /** Returns the last known status of one session. */
    statusOf: (session: string): SessionStatus => statuses.get(session) ?? IDLE,
    /** Returns the tasks that are working. */
    working: () => [...turns.keys()],
    /** Returns the working task, or null if none or several are working. */
    busySessionId: () => (turns.size === 1 ? [...turns.keys()][0]! : null),
    /** Returns the tasks in this folder that had events since the application started. */
    seenIn: (dir: string) => [...statuses.keys()].filter((id) => !openers.has(id) && isIn(id, dir)),
    /** Returns the last known status of each session in a folder. */
    statusesIn: (dir: string) => new Map([...statuses].filter(([id]) => isIn(id, dir))),
  };
}

export type Turns = ReturnType<typeof createTurns>;
