/** Stops tasks. After the person clicks Stop, no file of the task changes and none of its commands starts. */
import { setTimeout as pause } from "node:timers/promises";
import { isRecord } from "../common/is-record.ts";
import { type EngineClient, sessionRoute } from "./client.ts";
import type { Commands } from "./commands/commands.ts";
import type { EngineFeed } from "./events/feed.ts";
import type { Turns } from "./events/turns.ts";
import type { Requests } from "./permissions/permission-requests.ts";

/**
 * Requests that all succeed once the engine has loaded a folder. If one of them is cancelled, or the task was stopped while the folder was
 * loading, the folder stays broken.
 */
const FOLDER_PARTS = ["/config/providers", "/mcp", "/experimental/tool/ids", "/skill", "/command", "/agent"];
const BETWEEN_LOOKS = 40;
/**
 * Timeout in ms for stopping a task, in case the engine doesn't finish. Longer than the engine may be silent: a busy engine answers late, and a
 * frozen one is restarted first.
 */
const STOP_TIMEOUT = 60_000;

type Collaborators = {
  client: Pick<EngineClient, "call">;
  turns: Pick<Turns, "on" | "hold" | "release" | "isHeld" | "taskOf" | "sessionsOf" | "folders">;
  requests: Pick<Requests, "refuseAll">;
  commands: Pick<Commands, "end" | "leave">;
  feed: Pick<EngineFeed, "on" | "isResponding">;
  /** Replaces the engine with a new one. */
  restart: () => Promise<unknown>;
};
type Statuses = Record<string, { type?: string } | undefined>;

export function createTaskCancellation({ client, turns, requests, commands, feed, restart }: Collaborators) {
  const call = <Answer>(method: "GET" | "POST", route: string, dir: string | null) =>
    client.call<Answer>(method, route, { dir, timeout: STOP_TIMEOUT });
  const underWay = new Map<string, Promise<void>>();
  let restarted: Promise<unknown> | undefined;
  /** Stopped tasks that started working again since the last abort. */
  const resisting = new Set<string>();

  /** Folders that this engine has loaded. They can't break any more. */
  const ready = new Set<string>();

  /** Waits until the engine has loaded a folder, and reloads the folder if loading it was interrupted before. */
  async function ensureFolderLoaded(dir: string | null) {
    if (ready.has(dir ?? "")) return;
    await setUp(dir);
    ready.add(dir ?? "");
  }

  async function setUp(dir: string | null) {
    const checkFolderParts = () =>
      Promise.all(
        FOLDER_PARTS.map((route) =>
          client.call("GET", route, { dir, timeout: 0 }).then(
            () => true,
            ({ status }) => status !== 503 && status !== 499,
          ),
        ),
      );
    if ((await checkFolderParts()).every(Boolean)) return;
    console.warn(`[velmo] the engine could not work in ${dir} any more: reloading the folder`);
    await call("POST", "/instance/dispose", dir);
    await checkFolderParts();
  }

  async function end(task: string, dir: string | null) {
    const giveUp = Date.now() + STOP_TIMEOUT;
    await commands.end(turns.sessionsOf(task));
    await ensureFolderLoaded(dir);
    for (;;) {
      resisting.delete(task);
      const sessions = turns.sessionsOf(task);
      await call("POST", `${sessionRoute(task)}/abort`, dir);
      await Promise.all([commands.end(sessions), requests.refuseAll(sessions), dismissQuestions(sessions, dir)]);
      const statuses = (await call<Statuses>("GET", "/session/status", dir)) ?? {};
      const working = [...sessions].filter((id) => statuses[id] && statuses[id].type !== "idle");
      if ((!working.length && !resisting.has(task)) || Date.now() > giveUp) return;
      for (const id of working) if (id !== task) await call("POST", `${sessionRoute(id)}/abort`, dir);
      await pause(BETWEEN_LOOKS);
    }
  }

  async function dismissQuestions(sessions: ReadonlySet<string>, dir: string | null) {
    const listed = await call("GET", "/question", dir).catch(() => null);
    for (const question of Array.isArray(listed) ? listed : []) {
      if (!isRecord(question) || !sessions.has(String(question.sessionID))) continue;
      await call("POST", `/question/${question.id}/reject`, dir).catch(() => {});
    }
  }

  /** Stops a task with all its subagents. Resolves when none of them works any more. */
  function stop(session: string, dir: string | null = null): Promise<void> {
    const task = turns.taskOf(session);
    turns.hold(task);
    const known = underWay.get(task);
    if (known) return known;
    const stopping = end(task, turns.folders.folderOf(task, dir))
      // If the engine has ended, nothing is left to stop.
      .catch((error) => console.warn(`[velmo] stopping ${task}:`, (error as Error).message))
      .finally(async () => {
        await restarted;
        underWay.delete(task);
      });
    underWay.set(task, stopping);
    restartIfFrozen();
    return stopping;
  }

  /** An engine that doesn't respond can't stop a task. Other tasks can be continued after the restart. */
  function restartIfFrozen() {
    if (underWay.size > 0 && !feed.isResponding()) restarted = restart();
  }
  feed.on("responding", restartIfFrozen);

  // A message was already on its way when the person clicked Stop, or a subagent sent its last result to its parent.
  turns.on("resisted", (task) => {
    resisting.add(task);
    void stop(task);
  });

  turns.on("ended", ({ task, outcome }) => {
    if (outcome !== "stopped") commands.leave(turns.sessionsOf(task));
  });

  return {
    /** Forgets all folders after the engine ended. */
    clear: () => ready.clear(),
    stop,
    /**
     * Call this before each message. Waits until a running stop has finished and the folder is loaded. Only a message from the person
     * unblocks a stopped task; for other messages to such a task, this throws.
     */
    async readyFor(session: string, dir: string | null, { fromPerson }: { fromPerson: boolean }) {
      const task = turns.taskOf(session);
      while (underWay.has(task)) await underWay.get(task);
      if (fromPerson) turns.release(session);
      await ensureFolderLoaded(turns.folders.folderOf(session, dir)).catch(() => {});
      if (!fromPerson && turns.isHeld(session)) throw new Error("The person stopped this task.");
    },
  };
}

export type TaskCancellation = ReturnType<typeof createTaskCancellation>;
