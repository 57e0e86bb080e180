/** What the engine says about each task: its status, its plan, its last error, and when its turns begin and end. */
import type { PlanItem, TaskStatus } from "../bridge/workspace-records.ts";
import { type EngineClient, sessionRoute } from "../engine/client.ts";
import { formatSessionStorageError, persistSession } from "../engine/engine-failures.ts";
import { createStopTracker, isAbortError } from "../engine/events/stopped-sessions.ts";
import type { NetworkWatch } from "./network-watch.ts";
import type { ProjectRunner } from "./project/runner.ts";
import type { Resume } from "./resume.ts";
import { folderFrom, type GlobalEvent, TaskFolders } from "./task-folder.ts";
import { type EngineStatus, isWorking, statusCorrections } from "./workspace-logic.ts";
import { folderKey } from "./workspace-state.ts";

export const PLAN_REMINDER =
  "Velmo reminder: if this request changes the project, call todowrite now with a new plan for THIS request (replace the previous list, even if it is finished), keep it updated as you work, then continue. If it is only a question, ignore this.";
const QUIET_CHECK_MS = 45_000;
const STATUS_TIMEOUT = 5_000;
const MAX_USER_MESSAGES = 500;

/** One turn of a task: whether the request has a plan of its own, and whether the agent was reminded of it. */
type Turn = { planned: boolean; reminded: boolean; dir: string | null };
type Task = { status: EngineStatus | null; plan: PlanItem[]; error: string | null; turn: Turn | null };

type EngineError = { name?: string; message?: string; data?: { message?: string } };
type Part = { type?: string; text?: string; synthetic?: boolean; tool?: string; messageID?: string; sessionID?: string };
type Properties = {
  sessionID?: string;
  status?: EngineStatus;
  todos?: PlanItem[];
  error?: EngineError;
  part?: Part;
  info?: { role?: string; id?: string; parentID?: string };
  file?: string;
};

/** Builds that start by themselves when a task's turn ends. */
export type AutomaticBuilds = {
  noteUserText: (sessionId: string, folder: string | null, text: string) => void;
  /** The person wrote again: the task's attempts start over. */
  noteUserTurn: (sessionId: string) => void;
  noteEdit: (folder: string, file: string) => void;
  stop: (sessionId: string) => void;
};

/** The record of what each task changed. Each answers whether a list changed. */
export type ChangeWatch = {
  begin: (sessionId: string, folder: string) => Promise<unknown>;
  refresh: (sessionId: string) => Promise<boolean>;
  refreshFolder: (folder: string, same: (a: string, b: string) => boolean) => Promise<boolean>;
  finish: (sessionId: string) => Promise<boolean>;
};

type Collaborators = {
  engine: EngineClient;
  network: Pick<NetworkWatch, "check">;
  resume: Resume;
  changes: ChangeWatch;
  builds?: AutomaticBuilds;
  /** Hears every event first, also the ones that a resync makes up for. */
  onEngineEvent: (event: GlobalEvent) => void;
  isAllowedDirectory: (dir: unknown) => boolean;
  lastEditAt: Map<string, number>;
  runnerOf: (dir: string) => Pick<ProjectRunner, "noteEdit" | "live" | "state"> | undefined;
  reloadStatic: (dir: string) => void;
  refreshGit: (dir: string) => Promise<unknown>;
  /** Runs and checks the app of the task's folder. */
  turnEnd: (sessionId: string, dir: string | null) => Promise<unknown>;
  broadcast: () => void;
};

const sameFolder = (a: string, b: string) => folderKey(a) === folderKey(b);
const isIn = (dir: string, own: string | null) => own !== null && sameFolder(own, dir);

export function createTasks(collaborators: Collaborators) {
  const { engine, network, resume, changes, builds, lastEditAt, broadcast } = collaborators;
  const tasks = new Map<string, Task>();
  const folders = new TaskFolders();
  const stops = createStopTracker();
  /** Sessions of the agent's own helpers: part of their task's turn, with none of their own to remind, run or stop. */
  const helpers = new Set<string>();
  /** The person's latest messages, and whether each has been counted as a new turn. */
  const userMessages = new Map<string, boolean>();
  let resyncing: Promise<void> | null = null;

  function taskOf(id: string): Task {
    const task = tasks.get(id) ?? { status: null, plan: [], error: null, turn: null };
    tasks.set(id, task);
    return task;
  }
  const statusOf = (id: string): TaskStatus => tasks.get(id)?.status?.type ?? "idle";
  const working = () => [...tasks].filter(([, task]) => isWorking(task.status)).map(([id]) => id);

  /** For work that nobody waits for. */
  function inBackground(work: Promise<unknown>, what: string) {
    work.catch((error) => console.warn(`[velmo] ${what}:`, (error as Error).message));
  }
  const showChanges = (changed: Promise<boolean>) =>
    inBackground(
      changed.then((any) => any && broadcast()),
      "change list",
    );

  async function endTurn(id: string, dir: string | null) {
    const folder = folders.folderOf(id, dir);
    showChanges(changes.finish(id));
    if (!folder) return;
    inBackground(collaborators.refreshGit(folder), "Git status");
    if (stops.isStopped(id)) {
      console.log(`[velmo] task ${id} was stopped: skipping the end-of-turn run and build`);
      return;
    }
    await collaborators.turnEnd(id, dir);
  }
  const turnIsOver = (id: string, dir: string | null) => inBackground(endTurn(id, dir), `the end of a turn of task ${id}`);

  function wasStopped(id: string) {
    taskOf(id).turn = null;
    resume.dropFor(id);
    builds?.stop(id);
    broadcast();
  }

  function turnBegins(id: string, task: Task, dir: string | null) {
    task.error = null;
    resume.dropOpenFor(id);
    task.turn ??= { planned: false, reminded: false, dir };
    if (dir && collaborators.isAllowedDirectory(dir)) inBackground(changes.begin(id, dir), "change list");
  }

  /** A request whose first tool call is not its plan is reminded once, inside the turn. */
  async function remindOfPlan(id: string, tool: string | undefined, dir: string | null) {
    const turn = tasks.get(id)?.turn;
    if (!turn || turn.planned || turn.reminded || stops.isStopped(id)) return;
    if (tool === "todowrite") {
      turn.planned = true;
      return;
    }
    turn.reminded = true;
    await engine.say(id, turn.dir ?? dir, PLAN_REMINDER, { synthetic: true }).catch(() => {
      turn.reminded = false;
    });
  }

  const handlers: Record<string, (properties: Properties, dir: string | null) => void> = {
    "session.status"({ sessionID: id, status }, dir) {
      if (!id || !status) return;
      const task = taskOf(id);
      const before = task.status?.type;
      task.status = status;
      if (status.type === "busy" && before !== "busy") turnBegins(id, task, dir);
      if (status.type === "retry") inBackground(network.check(), "network check");
      if (status.type === "idle") {
        task.turn = null;
        if (before && before !== "idle") turnIsOver(id, dir);
      }
      broadcast();
    },

    "session.idle"({ sessionID: id }, dir) {
      if (!id) return;
      const task = taskOf(id);
      if (task.status?.type !== "idle") {
        task.status = { type: "idle" };
        task.turn = null;
        turnIsOver(id, dir);
      }
      broadcast();
    },

    "todo.updated"({ sessionID: id, todos }) {
      if (!id) return;
      const task = taskOf(id);
      task.plan = todos ?? [];
      if (task.turn) task.turn.planned = true;
      broadcast();
    },

    "session.error"({ sessionID: id, error }, dir) {
      const reason =
        formatSessionStorageError(error) ?? (error?.data?.message || error?.message || error?.name || "The request failed.");
      if (id) taskOf(id).error = reason;
      if (!isAbortError(error)) {
        const offerToResume = async () => {
          if ((await network.check()) || !id) return;
          resume.make(id, dir, reason);
          broadcast();
        };
        inBackground(offerToResume(), "network check");
      }
      broadcast();
    },

    "message.part.updated"({ sessionID, part }, dir) {
      const id = sessionID ?? part?.sessionID;
      if (!id || !part) return;
      if (part.type === "tool") void remindOfPlan(id, part.tool, dir);
      if (part.type !== "text") return;
      builds?.noteUserText(id, folders.folderOf(id, dir), part.text ?? "");
      if (part.synthetic || !part.messageID || userMessages.get(part.messageID) !== false) return;
      userMessages.set(part.messageID, true);
      builds?.noteUserTurn(id);
    },

    "message.updated"({ info }) {
      if (info?.role !== "user" || !info.id || userMessages.has(info.id)) return;
      userMessages.set(info.id, false);
      if (userMessages.size > MAX_USER_MESSAGES) userMessages.delete(userMessages.keys().next().value as string);
    },

    "file.edited"({ sessionID: id, file = "" }, dir) {
      if (!dir) return;
      lastEditAt.set(folderKey(dir), Date.now());
      builds?.noteEdit(dir, file);
      showChanges(id ? changes.refresh(id) : changes.refreshFolder(dir, sameFolder));
      const runner = collaborators.runnerOf(dir);
      runner?.noteEdit();
      if (runner?.live && runner.state.project?.kind === "static") collaborators.reloadStatic(dir);
    },
  };

  function handle(event: GlobalEvent) {
    const { type, properties } = (event.payload ?? event) as { type?: string; properties?: Properties };
    const id = properties?.sessionID;
    folders.note(event);
    const { info } = properties ?? {};
    if (info?.parentID && info.id && type?.startsWith("session.")) {
      helpers.add(info.id);
      tasks.delete(info.id);
    }
    if (id && helpers.has(id) && type !== "file.edited") return;
    const stoppedBefore = stops.isStopped(id);
    stops.note(type, properties);
    if (id && !stoppedBefore && stops.isStopped(id)) wasStopped(id);
    if (type && Object.hasOwn(handlers, type)) handlers[type]!(properties ?? {}, folderFrom(event.directory));
  }

  const folderOf = (id: string) => folders.folderOf(id) ?? tasks.get(id)?.turn?.dir ?? null;

  /** Asks the engine how the working tasks of each folder stand, and plays the status events that were missed. */
  async function compareWithEngine() {
    const dirs = new Map<string, string>();
    for (const dir of working().map(folderOf)) if (dir) dirs.set(folderKey(dir), dir);
    for (const dir of dirs.values()) {
      const known = new Map<string, EngineStatus>();
      for (const [id, { status }] of tasks) if (status && isIn(dir, folderOf(id))) known.set(id, status);
      // A folder whose status can't be read stays as it is.
      const answer = await engine.call("GET", "/session/status", { dir, timeout: STATUS_TIMEOUT }).catch(() => null);
      for (const properties of statusCorrections(known, answer)) {
        const { sessionID: id, status } = properties;
        // The stream told more of this task meanwhile, and it is newer than the answer.
        if ((tasks.get(id)?.status ?? undefined) !== known.get(id)) continue;
        console.log(`[velmo] task ${id}: the engine says ${status.type}; correcting a missed update`);
        take({ directory: dir, payload: { type: "session.status", properties } });
      }
    }
  }

  function resync() {
    resyncing ??= compareWithEngine().finally(() => {
      resyncing = null;
    });
    inBackground(resyncing, "task status");
  }

  /** One event, from the engine or made up for a missed one. */
  function take(event: GlobalEvent) {
    try {
      collaborators.onEngineEvent(event);
    } catch (error) {
      console.warn("[velmo] engine event:", (error as Error).message);
    }
    handle(event);
  }

  return {
    folders,
    take,
    resync,
    statusOf,
    isStopped: stops.isStopped,
    /** What a window shows of its task. */
    view(id: string) {
      const task = tasks.get(id);
      const { attempt = 0, message = "" } = task?.status ?? {};
      const status = statusOf(id);
      return {
        id,
        status,
        retry: status === "retry" ? { attempt, message } : null,
        todos: task?.plan ?? [],
        error: task?.error ?? null,
      };
    },
    /** Tasks seen in this run that work now. */
    working,
    /** The one task that works now; null when none or several do. */
    busySessionId() {
      const ids = working();
      return ids.length === 1 ? ids[0]! : null;
    },
    /** Tasks seen in this run whose own folder this is. */
    seenIn: (dir: string) => [...tasks.keys()].filter((id) => isIn(dir, folders.folderOf(id))),
    /** The studio asks the engine to stop a task; the engine hears of it after this. */
    noteStopRequested(id: string | null | undefined) {
      if (!id || stops.isStopped(id)) return;
      stops.request(id);
      wasStopped(id);
    },
    /** The engine is gone, and with it whatever its tasks were doing: nobody will tell of their end, and no app is run for it. */
    engineStopped() {
      for (const id of working()) {
        const task = taskOf(id);
        task.status = { type: "idle" };
        task.turn = null;
        showChanges(changes.finish(id));
      }
      broadcast();
    },
    /** A stream that sent nothing for long, not even its heartbeat, may have lost a task's end. */
    checkQuietStream(quietFor: number) {
      if (quietFor > QUIET_CHECK_MS && working().length) resync();
    },
    async readPlan(id: string, dir: string | null) {
      const plan = await engine.call<PlanItem[]>("GET", `${sessionRoute(id)}/todo`, { dir });
      taskOf(id).plan = Array.isArray(plan) ? plan : [];
      broadcast();
    },
    /**
     * Sends a request into the window's task when it works in this folder, else into a new one there. When the engine
     * cannot store it, the task shows why and the request counts as failed.
     */
    async askIn(dir: string, text: string, sessionId: string | null): Promise<string> {
      const id = sessionId && isIn(dir, folders.folderOf(sessionId)) ? sessionId : await newTask(dir);
      const onError = (reason: string) => {
        taskOf(id).error = reason;
        broadcast();
      };
      const sent = await persistSession(() => engine.say(id, dir, text), { onError });
      if (!sent.ok) throw new Error(sent.error);
      return id;
    },
  };

  async function newTask(dir: string): Promise<string> {
    const session = await engine.call<{ id: string }>("POST", "/session", { dir, body: { title: "Fix the app" } });
    if (!session?.id) throw new Error("The engine did not open a task.");
    folders.remember(session.id, dir);
    return session.id;
  }
}

export type Tasks = ReturnType<typeof createTasks>;
