/** Tracks each task's status, plan and last error from the engine's events, and handles the start and end of turns. */

import type { EngineEvent } from "../bridge/engine-events.ts";
import type { EngineStatus, PlanItem } from "../bridge/workspace-records.ts";
import { folderKey, sameFolder } from "../common/folders.ts";
import { formatSessionStorageError } from "../common/session-storage-error.ts";
import { type EngineClient, sessionRoute } from "../engine/client.ts";
import { persistSession } from "../engine/engine-failures.ts";
import type { EngineFeed } from "../engine/events/feed.ts";
import { folderFrom } from "../engine/events/task-folders.ts";
import { isAbortError } from "../engine/events/turns.ts";
import { taskRoute } from "../engine/prompts/task-route.ts";
import type { NetworkWatch } from "./network-watch.ts";
import type { ProjectRunner } from "./project/runner.ts";
import type { Resume } from "./resume.ts";

/** Message that the button "Ask Velmo to fix it" sends. */
const FIX = "Fix what went wrong";
export const PLAN_REMINDER =
  "Velmo reminder: if this request changes the project, call todowrite now with a new plan for THIS request (replace the previous list, even if it is finished), keep it updated as you work, then continue. If it is only a question, ignore this.";

/** State of one request: whether it has its own plan, and whether the agent was reminded to create one. */
type Request = { planned: boolean; reminded: boolean; dir: string | null };
type Task = {
  plan: PlanItem[];
  error: string | null;
  request: Request | null;
  /** Id of the person's last message, and whether the request is too small to need a plan. */
  asked: { id: string; small: boolean };
};

/** Tracks what each task changes. `refreshFolder` and `finish` resolve with whether a list of changes was updated. */
export type ChangeWatch = {
  begin: (sessionId: string, folder: string) => Promise<unknown>;
  refreshFolder: (folder: string) => Promise<boolean>;
  finish: (sessionId: string) => Promise<boolean>;
};

type Collaborators = {
  engine: EngineClient;
  feed: Pick<EngineFeed, "on" | "turns">;
  network: Pick<NetworkWatch, "check">;
  resume: Resume;
  changes: ChangeWatch;
  isAllowedDirectory: (dir: unknown) => boolean;
  lastEditAt: Map<string, number>;
  runnerOf: (dir: string) => Pick<ProjectRunner, "noteEdit" | "live" | "state"> | undefined;
  reloadStatic: (dir: string) => void;
  /** Reads the Git status of a folder in the background. */
  refreshGit: (dir: string) => void;
  /** Runs and checks the app in the task's folder. */
  turnEnd: (sessionId: string, dir: string | null) => Promise<unknown>;
  broadcast: () => void;
};

export function createTasks(collaborators: Collaborators) {
  const { engine, feed, network, resume, changes, lastEditAt, broadcast } = collaborators;
  const { turns } = feed;
  const tasks = new Map<string, Task>();

  function taskOf(id: string): Task {
    const task = tasks.get(id) ?? { plan: [], error: null, request: null, asked: { id: "", small: false } };
    tasks.set(id, task);
    return task;
  }
  function statusOf(id: string): EngineStatus {
    const { type } = turns.statusOf(id);
    return type === "idle" && turns.working().includes(id) ? "busy" : type;
  }

  /** Logs errors of a promise that nothing awaits. */
  function inBackground(work: Promise<unknown>, what: string) {
    work.catch((error) => console.warn(`[velmo] ${what}:`, (error as Error).message));
  }
  const showChanges = (changed: Promise<boolean>) =>
    inBackground(
      changed.then((any) => any && broadcast()),
      "change list",
    );

  turns.on("began", ({ task: id, folder }) => {
    taskOf(id).request ??= { planned: false, reminded: false, dir: folder };
    if (folder && collaborators.isAllowedDirectory(folder)) inBackground(changes.begin(id, folder), "change list");
    broadcast();
  });

  turns.on("stopped", (id) => {
    taskOf(id).request = null;
    resume.dropFor(id);
    broadcast();
  });

  turns.on("edited", ({ folder }) => {
    lastEditAt.set(folderKey(folder), Date.now());
    showChanges(changes.refreshFolder(folder));
    const runner = collaborators.runnerOf(folder);
    runner?.noteEdit();
    if (runner?.live && runner.state.project?.kind === "static") collaborators.reloadStatic(folder);
  });

  turns.on("ended", ({ task: id, folder, outcome }) => {
    taskOf(id).request = null;
    showChanges(changes.finish(id));
    broadcast();
    // Before the app runs, which may take minutes: the Git button shows the number of changed files.
    if (folder) collaborators.refreshGit(folder);
    // Don't run the app if the engine's exit interrupted the turn.
    if (!folder || outcome === "interrupted") return;
    if (outcome === "stopped") console.log(`[velmo] task ${id} was stopped: skipping the end-of-turn run and build`);
    else inBackground(collaborators.turnEnd(id, folder), `the end of a turn of task ${id}`);
  });

  /** Reminds the agent once per request, if its first tool call isn't the plan (`todowrite`). */
  async function remindOfPlan(id: string, tool: string, dir: string | null) {
    const request = tasks.get(id)?.request;
    if (!request || request.planned || request.reminded || tasks.get(id)?.asked.small || turns.isStopped(id)) return;
    if (tool === "todowrite") {
      request.planned = true;
      return;
    }
    request.reminded = true;
    await engine.say(id, request.dir ?? dir, PLAN_REMINDER, { synthetic: true }).catch(() => {
      request.reminded = false;
    });
  }

  function failed(id: string | undefined, error: unknown, dir: string | null) {
    const { data, message, name } = (error ?? {}) as { name?: string; message?: string; data?: { message?: string } };
    const reason = formatSessionStorageError(error) ?? (data?.message || message || name || "The request failed.");
    if (isAbortError(error)) return;
    if (id) taskOf(id).error = reason;
    const offerToResume = async () => {
      if ((await network.check()) || !id) return;
      resume.make(id, dir, reason);
      broadcast();
    };
    inBackground(offerToResume(), "network check");
  }

  function take({ type, properties, directory }: EngineEvent) {
    // Subagents are part of their task's turn: they have no plan, reminder or resume offer of their own.
    if ("sessionID" in properties && properties.sessionID && turns.isHelper(properties.sessionID)) return;
    const dir = folderFrom(directory);
    if (type === "session.status") {
      const { sessionID: id, status } = properties;
      if (status.type === "retry") inBackground(network.check(), "network check");
      if (status.type === "busy") {
        taskOf(id).error = null;
        resume.dropOpenFor(id);
      }
      broadcast();
    } else if (type === "todo.updated") {
      const task = taskOf(properties.sessionID);
      task.plan = properties.todos;
      if (task.request) task.request.planned = true;
      broadcast();
    } else if (type === "session.error") {
      failed(properties.sessionID, properties.error, dir);
      broadcast();
    } else if (type === "message.updated") {
      const { sessionID: id, info } = properties;
      const task = taskOf(id);
      if (info.role === "user" && task.asked.id !== info.id) task.asked = { id: info.id, small: false };
    } else if (type === "message.part.updated") {
      const { sessionID: id, part } = properties;
      const { asked } = taskOf(id);
      if (part.type === "text" && part.messageID === asked.id && !part.synthetic)
        asked.small = taskRoute(part.text).kind === "direct";
      if (part.type === "tool") void remindOfPlan(id, part.tool, dir);
    }
  }
  feed.on("event", take);

  return {
    statusOf,
    /** Returns the state of a task for a window's snapshot. */
    view(id: string) {
      const task = tasks.get(id);
      const status = turns.statusOf(id);
      return {
        id,
        status: statusOf(id),
        retry: status.type === "retry" ? { attempt: status.attempt ?? 0, message: status.message ?? "" } : null,
        todos: task?.plan ?? [],
        error: task?.error ?? null,
      };
    },
    async readPlan(id: string, dir: string | null) {
      const plan = await engine.call<PlanItem[]>("GET", `${sessionRoute(id)}/todo`, { dir });
      taskOf(id).plan = Array.isArray(plan) ? plan : [];
      broadcast();
    },
    /**
     * Asks the agent to fix the problems in `report`: in the window's task if this task works in the folder, otherwise in a new task.
     * Throws if the engine can't store the request; the task then shows the error.
     */
    async askToFix(dir: string, report: string, sessionId: string | null): Promise<string> {
      const own = turns.folders.folderOf(sessionId);
      const id = sessionId && own && sameFolder(own, dir) ? sessionId : await newTask(dir);
      const onError = (reason: string) => {
        taskOf(id).error = reason;
        broadcast();
      };
      const sent = await persistSession(() => engine.say(id, dir, FIX, { forAgent: report, fromPerson: true }), { onError });
      if (!sent.ok) throw new Error(sent.error);
      return id;
    },
  };

  async function newTask(dir: string): Promise<string> {
    const session = await engine.call<{ id: string }>("POST", "/session", { dir, body: { title: "Fix the app" } });
    if (!session?.id) throw new Error("The engine did not open a task.");
    turns.folders.remember(session.id, dir);
    return session.id;
  }
}

export type Tasks = ReturnType<typeof createTasks>;
