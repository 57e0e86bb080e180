import { randomUUID } from "node:crypto";
import type { ConsoleLogEntry } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { AppData, Branch } from "./app-data.ts";
import type { AppProcess, AppProcesses, CallConnection } from "./process.ts";
import type { ServerSide } from "./server-modules.ts";

/** Who calls the app: a person in its workspace, or a visitor of its site. */
export type Caller = "workspace" | "visitor";
export type RunningApps = ReturnType<typeof createRunningApps>;

type Running = {
  /** Account that owns the app's workspace. */
  owner: string;
  code: ServerSide;
  process: Promise<AppProcess>;
  caller: Caller;
  /** The running calls, oldest first. */
  calls: Set<{ since: number }>;
  /** Number of calls that a visitor must not interrupt: calls to connections, and calls by agents and events. */
  busy: number;
  lastCall: number;
};
/** Work with the app's process, which runs this code. */
type Work<Result> = (process: AppProcess, code: ServerSide) => Promise<Result>;
type Collaborators = {
  processes: AppProcesses;
  data: AppData;
  /** The app's current code. Called on every use, so it must be fast. */
  codeOf: (branch: Branch) => ServerSide;
  log: (branch: Branch, entry: ConsoleLogEntry) => void;
  callConnection: (branch: Branch, ...call: Parameters<CallConnection>) => Promise<unknown>;
  hasConnections: (branch: Branch) => boolean;
  /** Maximum number of processes. */
  maxRunning: () => number;
  ownerOf: (workspaceId: string) => string;
  /** Backs up the app's data before code uses it that may not know it. */
  keepEntries: (branch: Branch, program: string) => Promise<void>;
};

const IDLE_MS = 20_000;
/**
 * Number of idle checks before an app is ended despite a running call. In total, this is longer than a call may wait for a person's
 * approval.
 */
const MAX_LOOKS = 45;
/** How long in ms an app's calls may go on while others wait for its end. */
const PATIENCE_MS = 5_000;
/** Timeout in ms for visitors who wait until the workspace doesn't use the app. */
const VISITOR_TIMEOUT_MS = 30_000;
/** Timeout in ms for calls that wait until another app has ended. */
const ROOM_TIMEOUT_MS = 30_000;
/** How long in ms a visitor waits after a call of the workspace, because the next one often follows at once. */
const TURN_MS = 1_000;

/** Starts an app's process on its first call, and ends it when it is idle. */
export function createRunningApps(collaborators: Collaborators) {
  const { processes, data, codeOf, log, callConnection, hasConnections, maxRunning, ownerOf, keepEntries } = collaborators;
  const running = new Map<string, Running>();
  /** Locks by app: calls wait while the app's code or data is being replaced. */
  const locks = new Map<string, Promise<unknown>>();
  /** Number of open pages by app. */
  const pages = new Map<string, number>();
  const idle = new Map<string, NodeJS.Timeout>();
  const keyOf = ({ workspaceId, brimloId, chatId }: Branch) => `${workspaceId}/${brimloId}/${chatId ?? "accepted"}`;

  function begin(branch: Branch, caller: Caller): Running {
    const code = codeOf(branch);
    async function start() {
      const { modules } = code;
      if (!modules["server.js"]) throw new PublicError("This app has no server.js yet.");
      const folder = await data.begin(branch);
      await keepEntries(branch, code.digest);
      const asked: Parameters<AppProcesses["start"]>[0] = {
        workspaceId: branch.workspaceId,
        folder,
        modules,
        log: (entry) => log(branch, entry),
        async callConnection(...call) {
          if (caller === "visitor")
            throw new PublicError(
              "A published app has no access to its owner’s connections. It can only use what it has stored itself.",
            );
          app.busy++;
          try {
            return await callConnection(branch, ...call);
          } finally {
            app.busy--;
          }
        },
      };
      return data.storing(branch, () => data.startOn(branch, code.digest, () => processes.start(asked)), { doer: "app" });
    }
    const owner = ownerOf(branch.workspaceId);
    const app: Running = { owner, code, process: start(), caller, calls: new Set(), busy: 0, lastCall: Date.now() };
    return track(keyOf(branch), app);
  }
  function track(key: string, app: Running): Running {
    running.set(key, app);
    const forget = () => void (running.get(key) === app && running.delete(key));
    app.process.then((process) => process.ended.then(forget), forget);
    return app;
  }
  async function end(key: string) {
    const app = running.get(key);
    const process = await app?.process.catch(() => null);
    await process?.end("The app was started anew. Try again.");
    // Only now: until it has ended, the process takes up memory and counts.
    if (running.get(key) === app) running.delete(key);
  }
  /** Waits until the app has started and its running calls have finished, up to the timeout. `goesOn` can end the wait earlier. */
  async function waitForCalls(key: string, goesOn = (_app: Running) => false) {
    await running.get(key)?.process.catch(() => {});
    const until = Date.now() + PATIENCE_MS;
    for (let app = running.get(key); app?.calls.size && !goesOn(app) && Date.now() < until; app = running.get(key))
      await new Promise((resolve) => setTimeout(resolve, 10));
  }
  /** Ends the app after a delay, unless it is used again. A call that never ends keeps it running for 15 minutes at most. */
  function scheduleEnd(key: string, looks = MAX_LOOKS) {
    clearTimeout(idle.get(key));
    idle.delete(key);
    if (pages.get(key) || !running.has(key)) return;
    const over = () => {
      const isNeeded = locks.has(key) || running.get(key)?.calls.size;
      if (isNeeded && looks) scheduleEnd(key, looks - 1);
      else void withLock([key], () => end(key));
    };
    idle.set(key, setTimeout(over, IDLE_MS).unref());
  }

  async function run<Result>(key: string, app: Running, work: Work<Result>, isPage: boolean) {
    const busy = isPage ? 0 : 1;
    app.busy += busy;
    const call = { since: Date.now() };
    app.calls.add(call);
    app.lastCall = call.since;
    if (!pages.has(key)) scheduleEnd(key);
    try {
      return await work(await app.process, app.code);
    } finally {
      app.busy -= busy;
      app.calls.delete(call);
      app.lastCall = Date.now();
      if (!pages.has(key)) scheduleEnd(key);
    }
  }

  /**
   * The apps of which one must end before an app of this workspace may start. Null if there are few enough. One account's apps take half of
   * all places at most, and those of one workspace a quarter, so that busy apps can't block all others.
   */
  function crowdFor(workspaceId: string): [key: string, app: Running][] | null {
    const owner = ownerOf(workspaceId);
    const all = [...running];
    const own = all.filter(([, app]) => app.owner === owner);
    const here = own.filter(([key]) => key.startsWith(workspaceId));
    if (here.length >= Math.max(1, maxRunning() / 4)) return here;
    if (own.length >= Math.max(1, maxRunning() / 2)) return own;
    return all.length >= maxRunning() ? all : null;
  }
  /**
   * Ends an app to make room for a call that has waited since then: the one that has been idle longest or, if all are busy, after a few
   * seconds the one with the longest-running call. Otherwise calls that never end could block all other apps. `start` is called as soon as
   * there is room, before new calls of the ended app can take it.
   */
  async function makeRoom(crowd: [key: string, app: Running][], since: number, start = () => {}) {
    if (Date.now() > since + ROOM_TIMEOUT_MS)
      throw new PublicError("Too many apps are busy on this server. Try again in a moment.");
    const free = crowd.filter(([key]) => !locks.has(key));
    const idle = free.filter(([, { calls }]) => !calls.size);
    const candidates = idle.length || Date.now() < since + PATIENCE_MS ? idle : free;
    const sinceOf = ([, { calls, lastCall }]: (typeof free)[number]) => [...calls][0]?.since ?? lastCall;
    const [key] = candidates.sort((a, b) => sinceOf(a) - sinceOf(b))[0] ?? [];
    if (key) await withLock([key], () => end(key).then(start));
    else await new Promise((resolve) => setTimeout(resolve, 50));
  }

  /** Runs the work while new calls of these apps wait (lock). */
  async function withLock<Result>(keys: string[], work: () => Promise<Result>): Promise<Result> {
    const busy = () => keys.find((key) => locks.has(key));
    for (let key = busy(); key; key = busy()) await locks.get(key);
    const done = work();
    const free = () => keys.forEach((key) => void locks.delete(key));
    const over = done.then(free, free);
    for (const key of keys) locks.set(key, over);
    return done;
  }
  /** Ends the apps and runs the work. New calls wait, and then start the apps with the newest code. */
  function replace<Result>(branches: Branch[], work: () => Result | Promise<Result>): Promise<Result> {
    const keys = branches.map(keyOf);
    return withLock(keys, async () => {
      await Promise.all(keys.map((key) => waitForCalls(key)));
      await Promise.all(keys.map(end));
      return work();
    });
  }
  /** Ends the app's process for a visitor, unless the workspace has started a call that visitors must not interrupt. */
  const endForVisitor = (key: string) =>
    withLock([key], async () => {
      const isBusy = (app = running.get(key)) => Boolean(app?.busy);
      await waitForCalls(key, isBusy);
      if (!isBusy()) await end(key);
    });
  /** Ends the process if its code is outdated. */
  async function refresh(branch: Branch) {
    const key = keyOf(branch);
    while (locks.has(key)) await locks.get(key);
    const app = running.get(key);
    if (app && app.code.digest !== codeOf(branch).digest) await replace([branch], () => {});
  }

  return {
    /** Why no app can run on this computer, or null. */
    missing: processes.missing,
    replace,
    /** Like `replace` for one app, but does nothing while calls are running: it would interrupt long ones. */
    replaceIfIdle(branch: Branch, work: () => Promise<void>): Promise<void> {
      const key = keyOf(branch);
      return withLock([key], async () => {
        if (running.get(key)?.calls.size) return;
        await end(key);
        await work();
      });
    },
    /** Resolves when new calls of the app may start. */
    async free(branch: Branch) {
      for (const key = keyOf(branch); locks.has(key); ) await locks.get(key);
    },
    refresh,
    /**
     * Runs work in the app's process, and starts it if needed. Open pages of the accepted app continue with newly accepted code. An app
     * with connections serves its workspace and its visitors alternately, in separate processes, so that nothing that a visitor does or
     * starts can use a connection.
     */
    async use<Result>(branch: Branch, work: Work<Result>, page?: Caller) {
      const caller = page ?? "workspace";
      const key = keyOf(branch);
      if (branch.chatId === null) await refresh(branch);
      const since = Date.now();
      for (;;) {
        while (locks.has(key)) await locks.get(key);
        const app = running.get(key);
        const crowd = app ? null : crowdFor(branch.workspaceId);
        if (crowd) {
          let result: Promise<Result> | undefined;
          await makeRoom(crowd, since, () => {
            if (!running.has(key) && !locks.has(key) && !crowdFor(branch.workspaceId))
              result = run(key, begin(branch, caller), work, page !== undefined);
          });
          if (result) return result;
          continue;
        }
        if (!app || app.caller === caller || !hasConnections(branch))
          return run(key, app ?? begin(branch, caller), work, page !== undefined);
        const goesOn = Date.now() < Math.min(app.lastCall, since + TURN_MS) + TURN_MS;
        if (caller === "visitor" && (app.busy || goesOn)) {
          if (Date.now() > since + VISITOR_TIMEOUT_MS) throw new PublicError("This site is being changed. Try again.");
          await new Promise((resolve) => setTimeout(resolve, 50));
        } else if (caller === "visitor") await endForVisitor(key);
        else await replace([branch], () => {});
      }
    },
    /** Starts a process for a trial of the app. It counts as busy until it ends. */
    async startTrial(branch: Branch, start: () => Promise<AppProcess>): Promise<AppProcess> {
      const since = Date.now();
      for (let crowd = crowdFor(branch.workspaceId); crowd; crowd = crowdFor(branch.workspaceId)) await makeRoom(crowd, since);
      const trial = { owner: ownerOf(branch.workspaceId), code: codeOf(branch), caller: "workspace" as const };
      const key = `${branch.workspaceId}/trial/${randomUUID()}`;
      return track(key, { ...trial, process: start(), calls: new Set([{ since: Date.now() }]), busy: 1, lastCall: Date.now() })
        .process;
    },
    /** Keeps the app running until the returned function is called. */
    keep(branch: Branch): () => void {
      const key = keyOf(branch);
      pages.set(key, (pages.get(key) ?? 0) + 1);
      scheduleEnd(key);
      let kept = true;
      return () => {
        if (!kept) return;
        kept = false;
        const left = (pages.get(key) ?? 1) - 1;
        if (left) pages.set(key, left);
        else pages.delete(key);
        scheduleEnd(key);
      };
    },
    /** Ends the apps of a workspace, or all apps. */
    async endAll(workspaceId = "") {
      await Promise.all([...running.keys()].filter((key) => key.startsWith(workspaceId)).map(end));
    },
  };
}
