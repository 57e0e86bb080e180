import type { ConsoleLogEntry } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { AppData, Branch } from "./app-data.ts";
import type { AppProcess, AppProcesses, CallConnection } from "./process.ts";
import type { ServerSide } from "./server-modules.ts";

/** Who has the app do something: somebody in its workspace, or a visitor of its site. */
export type Caller = "workspace" | "visitor";
export type RunningApps = ReturnType<typeof createRunningApps>;

type Running = {
  code: ServerSide;
  process: Promise<AppProcess>;
  caller: Caller;
  calls: number;
  /** Work that no visitor ends: what it asks of its connections, and what agents and events have it do. */
  busy: number;
  lastCall: number;
};
/** What the app is to do, in the process that runs this code. */
type Work<Result> = (process: AppProcess, code: ServerSide) => Promise<Result>;
type Collaborators = {
  processes: AppProcesses;
  data: AppData;
  /** The app's newest code. Every call asks for it. */
  codeOf: (branch: Branch) => ServerSide;
  log: (branch: Branch, entry: ConsoleLogEntry) => void;
  callConnection: (branch: Branch, ...call: Parameters<CallConnection>) => Promise<unknown>;
  hasConnections: (branch: Branch) => boolean;
  /** Keeps what people entered before a program works on it that might not know it. */
  keepEntries: (branch: Branch, program: string) => Promise<void>;
};

const IDLE_MS = 20_000;
/**
 * How often an idle app is checked for calls that still go on. Together that is longer than a call may wait for a person's
 * answer.
 */
const MAX_LOOKS = 45;
const PATIENCE_MS = 5_000;
/** The same for visitors. */
const LONG_PATIENCE_MS = 30_000;
/** How long a visitor waits after a call of the workspace, since the next one often follows at once. */
const TURN_MS = 1_000;

/** Starts an app with its first call, and ends it when nobody uses it any more. */
export function createRunningApps({ processes, data, codeOf, log, callConnection, hasConnections, keepEntries }: Collaborators) {
  const running = new Map<string, Running>();
  /** Calls of these apps wait: their code or data is being replaced. */
  const held = new Map<string, Promise<unknown>>();
  /** How many pages have each app open. */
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
    const app: Running = { code, process: start(), caller, calls: 0, busy: 0, lastCall: Date.now() };
    const key = keyOf(branch);
    running.set(key, app);
    const forget = () => void (running.get(key) === app && running.delete(key));
    app.process.then((process) => process.ended.then(forget), forget);
    return app;
  }
  async function end(key: string) {
    const app = running.get(key);
    running.delete(key);
    const process = await app?.process.catch(() => null);
    await process?.end("The app was started anew. Try again.");
  }
  /** Gives open calls a moment to finish, once the app is up. */
  async function settle(key: string, goesOn = (_app: Running) => false) {
    await running.get(key)?.process.catch(() => {});
    const until = Date.now() + PATIENCE_MS;
    for (let app = running.get(key); app?.calls && !goesOn(app) && Date.now() < until; app = running.get(key))
      await new Promise((resolve) => setTimeout(resolve, 10));
  }
  /** Ends the app in a while, unless somebody needs it again. A call that never ends keeps it up for a quarter of an hour. */
  function rest(key: string, looks = MAX_LOOKS) {
    clearTimeout(idle.get(key));
    idle.delete(key);
    if (pages.get(key) || !running.has(key)) return;
    const over = () => {
      const isNeeded = held.has(key) || running.get(key)?.calls;
      if (isNeeded && looks) rest(key, looks - 1);
      else void hold([key], () => end(key));
    };
    idle.set(key, setTimeout(over, IDLE_MS).unref());
  }

  async function run<Result>(key: string, app: Running, work: Work<Result>, isPage: boolean) {
    const busy = isPage ? 0 : 1;
    app.busy += busy;
    app.calls++;
    app.lastCall = Date.now();
    if (!pages.has(key)) rest(key);
    try {
      return await work(await app.process, app.code);
    } finally {
      app.busy -= busy;
      app.calls--;
      app.lastCall = Date.now();
      if (!pages.has(key)) rest(key);
    }
  }

  /** Does the work while no call of these apps begins. */
  async function hold<Result>(keys: string[], work: () => Promise<Result>): Promise<Result> {
    const busy = () => keys.find((key) => held.has(key));
    for (let key = busy(); key; key = busy()) await held.get(key);
    const done = work();
    const free = () => keys.forEach((key) => void held.delete(key));
    const over = done.then(free, free);
    for (const key of keys) held.set(key, over);
    return done;
  }
  /** Ends the apps, does the work, and only then lets their calls go on, with the newest code. */
  function replace<Result>(branches: Branch[], work: () => Result | Promise<Result>): Promise<Result> {
    const keys = branches.map(keyOf);
    return hold(keys, async () => {
      await Promise.all(keys.map((key) => settle(key)));
      await Promise.all(keys.map(end));
      return work();
    });
  }
  /** Ends what the workspace does in the app, unless that begins work meanwhile that no visitor ends. */
  const endForVisitor = (key: string) =>
    hold([key], async () => {
      const isBusy = (app = running.get(key)) => Boolean(app?.busy);
      await settle(key, isBusy);
      if (!isBusy()) await end(key);
    });
  /** Lets go of a process whose code isn't the newest. */
  async function refresh(branch: Branch) {
    const key = keyOf(branch);
    while (held.has(key)) await held.get(key);
    const app = running.get(key);
    if (app && app.code.digest !== codeOf(branch).digest) await replace([branch], () => {});
  }

  return {
    /** Why no app can run here, or null. */
    missing: processes.missing,
    replace,
    /** Answers once calls of the app may begin. */
    async free(branch: Branch) {
      for (const key = keyOf(branch); held.has(key); ) await held.get(key);
    },
    refresh,
    /**
     * Pages that have the accepted app open go on with what was accepted since. An app that has connections works for its workspace
     * and for visitors in turns, each time in another process: what visitors have it do, keep or begin never meets a connection.
     */
    async use<Result>(branch: Branch, work: Work<Result>, page?: Caller) {
      const caller = page ?? "workspace";
      const key = keyOf(branch);
      if (branch.chatId === null) await refresh(branch);
      const since = Date.now();
      for (;;) {
        while (held.has(key)) await held.get(key);
        const app = running.get(key);
        if (!app || app.caller === caller || !hasConnections(branch))
          return run(key, app ?? begin(branch, caller), work, page !== undefined);
        const goesOn = Date.now() < Math.min(app.lastCall, since + TURN_MS) + TURN_MS;
        if (caller === "visitor" && (app.busy || goesOn)) {
          if (Date.now() > since + LONG_PATIENCE_MS) throw new PublicError("This site is being changed. Try again.");
          await new Promise((resolve) => setTimeout(resolve, 50));
        } else if (caller === "visitor") await endForVisitor(key);
        else await replace([branch], () => {});
      }
    },
    /** The app stays up until the answer is called. */
    keep(branch: Branch): () => void {
      const key = keyOf(branch);
      pages.set(key, (pages.get(key) ?? 0) + 1);
      rest(key);
      let kept = true;
      return () => {
        if (!kept) return;
        kept = false;
        const left = (pages.get(key) ?? 1) - 1;
        if (left) pages.set(key, left);
        else pages.delete(key);
        rest(key);
      };
    },
    /** Ends the apps of a workspace, or every app. */
    async endAll(workspaceId = "") {
      await Promise.all([...running.keys()].filter((key) => key.startsWith(workspaceId)).map(end));
    },
  };
}
