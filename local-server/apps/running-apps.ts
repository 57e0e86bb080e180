import type { ConsoleLogEntry } from "../../server-api/index.ts";
import { Refusal } from "../refusal.ts";
import type { AppData } from "./app-data.ts";
import type { AppProcess, AppProcesses, CallConnection, Caller } from "./process.ts";

/** One app as a chat would change it, or, without a chat, as it was accepted. */
export type Branch = { workspaceId: string; brimloId: number; chatId: number | null };
export type RunningApps = ReturnType<typeof createRunningApps>;

type Running = {
  /** The modules that it runs, as one text. */
  code: string;
  process: Promise<AppProcess>;
  calls: number;
  /** Those among them that somebody of the workspace makes. */
  ownCalls: number;
  /** It was refused a connection, and may keep that answer in its memory. */
  wasRefused: boolean;
  /** The workspace's next call is the first one of another process. */
  isSpoiled: boolean;
};
type Collaborators = {
  processes: AppProcesses;
  data: AppData;
  /** The modules of the app's server side. */
  modulesOf: (branch: Branch) => Record<string, string>;
  log: (branch: Branch, entry: ConsoleLogEntry) => void;
  callConnection: (branch: Branch, ...call: Parameters<CallConnection>) => Promise<unknown>;
};

/** How it begins what an app is told that asks for a connection and doesn't get it, since it is published. */
export const NO_ACCESS = "A published app has no access to its owner’s connections";
const IDLE_MS = 20_000;
const PATIENCE_MS = 5_000;

/** Starts an app with its first call, and ends it when nobody uses it any more. */
export function createRunningApps({ processes, data, modulesOf, log, callConnection }: Collaborators) {
  const running = new Map<string, Running>();
  /** Calls of these apps wait: their code or data is being replaced. */
  const held = new Map<string, Promise<unknown>>();
  /** How many pages have each app open. */
  const pages = new Map<string, number>();
  const idle = new Map<string, NodeJS.Timeout>();
  const keyOf = ({ workspaceId, brimloId, chatId }: Branch) => `${workspaceId}/${brimloId}/${chatId ?? "accepted"}`;
  const codeOf = (branch: Branch) => JSON.stringify(modulesOf(branch));

  function begin(branch: Branch): Running {
    const code = codeOf(branch);
    async function start() {
      const modules: Record<string, string> = JSON.parse(code);
      if (!modules["server.js"]) throw new Refusal("This app has no server.js yet.");
      const folder = data.begin(branch.workspaceId, branch.brimloId, branch.chatId);
      return processes.start({
        folder,
        modules,
        log: (entry) => log(branch, entry),
        callConnection: (...call) =>
          callConnection(branch, ...call).catch((error) => {
            if (String(error).includes(NO_ACCESS)) app.wasRefused = true;
            throw error;
          }),
      });
    }
    const app: Running = { code, process: start(), calls: 0, ownCalls: 0, wasRefused: false, isSpoiled: false };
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
  /** Gives open calls a moment to finish. */
  async function settle(key: string) {
    const until = Date.now() + PATIENCE_MS;
    while (running.get(key)?.calls && Date.now() < until) await new Promise((resolve) => setTimeout(resolve, 10));
    await end(key);
  }
  /** Ends the app in a while, unless somebody needs it again. A call that never ends keeps it up for some minutes only. */
  function rest(key: string, patience = 10) {
    clearTimeout(idle.get(key));
    idle.delete(key);
    if (pages.get(key) || !running.has(key)) return;
    const over = () => (running.get(key)?.calls && patience ? rest(key, patience - 1) : void end(key));
    idle.set(key, setTimeout(over, IDLE_MS).unref());
  }

  async function run<Result>(key: string, app: Running, work: (process: AppProcess) => Promise<Result>, caller: Caller) {
    const own = caller === "workspace" ? 1 : 0;
    app.calls++;
    app.ownCalls += own;
    if (!pages.has(key)) rest(key);
    try {
      return await work(await app.process);
    } catch (error) {
      if (!own || !app.wasRefused || !String(error).includes(NO_ACCESS)) throw error;
      app.isSpoiled = true;
      throw new Refusal("A visitor of this app’s website got in between. Try again.");
    } finally {
      app.calls--;
      app.ownCalls -= own;
      if (!pages.has(key)) rest(key);
    }
  }

  /** Ends the apps, does the work, and only then lets their calls go on, with the newest code. */
  async function replace<Result>(branches: Branch[], work: () => Result | Promise<Result>): Promise<Result> {
    const keys = branches.map(keyOf);
    const busy = () => keys.find((key) => held.has(key));
    for (let key = busy(); key; key = busy()) await held.get(key);
    const done = (async () => {
      await Promise.all(keys.map(settle));
      return work();
    })();
    const over = done.catch(() => {}).finally(() => keys.forEach((key) => void held.delete(key)));
    for (const key of keys) held.set(key, over);
    return done;
  }
  /** Lets go of a process whose code isn't the newest. */
  async function refresh(branch: Branch) {
    const key = keyOf(branch);
    while (held.has(key)) await held.get(key);
    const app = running.get(key);
    if (app && app.code !== codeOf(branch)) await replace([branch], () => {});
  }

  return {
    /** Why no app can run here, or null. */
    missing: processes.missing,
    replace,
    refresh,
    /** Pages that have the accepted app open go on with what was accepted since. */
    async use<Result>(branch: Branch, work: (process: AppProcess) => Promise<Result>, caller: Caller = "workspace") {
      const key = keyOf(branch);
      if (branch.chatId === null) await refresh(branch);
      while (held.has(key)) await held.get(key);
      if (caller === "workspace" && running.get(key)?.isSpoiled) {
        let answer!: Promise<Result>;
        await replace([branch], async () => {
          const app = begin(branch);
          answer = run(key, app, work, caller);
          await Promise.race([answer, app.process]).catch(() => {});
        });
        return answer;
      }
      return run(key, running.get(key) ?? begin(branch), work, caller);
    },
    /** Somebody of the workspace opens the app: what it keeps of its visitors' refusals isn't for them. */
    renew(branch: Branch) {
      const app = running.get(keyOf(branch));
      if (app?.wasRefused && !app.ownCalls) app.isSpoiled = true;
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
    /** Whether a page has the app open, or opens it within a moment. */
    async isOpen(branch: Branch): Promise<boolean> {
      const until = Date.now() + PATIENCE_MS;
      while (!pages.get(keyOf(branch)) && Date.now() < until) await new Promise((resolve) => setTimeout(resolve, 100));
      return pages.has(keyOf(branch));
    },
    /** Ends the apps of a workspace, or every app. */
    async endAll(workspaceId = "") {
      await Promise.all([...running.keys()].filter((key) => key.startsWith(workspaceId)).map(end));
    },
  };
}
