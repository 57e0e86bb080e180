import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { BaseWindow } from "electron";
import { freeBytesAt, isDiskFull } from "../common/disk-full.ts";
import { emitSafely } from "../common/emit-safely.ts";
import { freePort } from "../programs/ports.ts";
import { startCommandServer } from "./commands/command-server.ts";
import type { Commands } from "./commands/commands.ts";
import { prepareAgentHome } from "./config-folder.ts";
import type { Engine, EngineEvents, EngineRun, McpEntries, RunningEngine, ToolSet } from "./engine.ts";
import { engineConfiguration, toolServer } from "./engine-configuration.ts";
import { engineConfigHome, engineCredentials, engineEnvironment, withEngineEnvironment } from "./engine-environment.ts";
import { engineStore, isStoreDamaged, setStoreAside } from "./engine-store.ts";
import { codeModelEntry, FALLBACK_CODE_MODEL, FALLBACK_CODE_MODELS, fetchCodeCatalog } from "./model-catalog.ts";
import { type EngineNote, stopEnginesOn } from "./stale-engines.ts";
import { type IsHeld, type Routes, startTokenProxy } from "./token-proxy.ts";

const START_LIMIT = 120_000;
const MIN_ROOM = 1024 * 1024;

export type HostSettings = {
  dataFolder: string;
  /** The server's model services: `code` for the engine, `phone` for the mobile runtime. */
  routes: Routes & { code: string };
  /** A model that the person's environment asks for, by the engine's full id. */
  modelOverride: string | null;
  /** The test flavour reaches no public address. */
  offline: boolean;
  readToken: (window: BaseWindow | null) => Promise<string | null>;
  findEngine: () => string | null;
  /** Said when the engine's program is missing. */
  productSite: string;
  projectFolder: () => string;
  /** Writes the agent's instructions into a folder and gives the file. */
  instructionsPath: (folder: string) => string;
  /** Called with each new engine. Nobody else knows of it before this completes. */
  beforeUse: (origin: string, authorization: string) => Promise<unknown>;
  note: EngineNote;
};
type Collaborators = HostSettings & {
  /** Runs the agent's commands. */
  commands: Pick<Commands, "run" | "end">;
  /** Whether a task may not go on. */
  isHeld?: IsHeld;
};

const coded = (message: string, code: string) => Object.assign(new Error(message), { code });
const signedOut = () => coded("Sign in to Velmo first.", "NEEDS_AUTH");

/** One start of the engine and all that was made for it. */
type Run = {
  /** Aborted when nobody wants this run any more; the start then goes no further. */
  over: AbortController;
  /** Ends the engine's own process at once, and nothing else. */
  kill: AbortController;
  /** The account it works for, once known. */
  token: string | null;
  /** Its port, from just before its process exists. */
  port: number | null;
  engine: RunningEngine | null;
  ready: Promise<RunningEngine>;
  closers: (() => Promise<unknown>)[];
};

/** Keeps one coding engine: started when first needed, for the account signed in then, and never two at once. */
export function createEngineHost(collaborators: Collaborators) {
  const { dataFolder, routes, modelOverride, offline, readToken, findEngine, productSite, note, commands, isHeld } =
    collaborators;
  const events = new EventEmitter<EngineEvents>();
  const toolSets: ToolSet[] = [];
  let lent: readonly string[] = [];
  let current: Run | null = null;
  /** Completes when every earlier run has ended: two engines would meet in the same store. */
  let ended: Promise<unknown> = Promise.resolve();

  async function ensureCodeAgent(window: BaseWindow | null): Promise<RunningEngine> {
    await checkEngine();
    current ??= begin(window);
    return current.ready;
  }

  async function checkEngine() {
    const known = current;
    if (!known?.engine || (await answers(known.engine.origin)) || current !== known) return;
    console.warn("[velmo] the coding engine ended by itself");
    void end(known);
  }

  function begin(window: BaseWindow | null): Run {
    const made = { over: new AbortController(), kill: new AbortController(), token: null, port: null, engine: null, closers: [] };
    const ready = Promise.resolve().then(() => start(run, window, ended));
    const run: Run = Object.assign(made, {
      // If the run was ended on purpose, that reason says more than the error that followed.
      ready: ready.catch((error) => Promise.reject(made.over.signal.aborted ? made.over.signal.reason : error)),
    });
    run.ready.catch(() => {
      if (current !== run) return;
      current = null;
      ended = close(run);
    });
    return run;
  }

  async function start(run: Run, window: BaseWindow | null, earlier: Promise<unknown>): Promise<RunningEngine> {
    const { signal } = run.over;
    await earlier;
    await note.cleanupStaleOpencodeServe();
    const token = await readToken(window);
    signal.throwIfAborted();
    if (!token) throw signedOut();
    run.token = token;
    const programFolder = findEngine();
    if (!programFolder) {
      throw coded(
        `Velmo could not find its coding engine. Reinstall Velmo from ${productSite} to repair it.`,
        "OPENCODE_MISSING",
      );
    }
    const { createOpencodeServer } = await import("@opencode-ai/sdk/server");
    const proxy = await startTokenProxy(token, routes, isHeld && { isHeld });
    run.closers.push(proxy.close);
    const commandServer = await startCommandServer(commands);
    run.closers.push(commandServer.close);
    const [tools, catalog] = await Promise.all([
      startTools(run, { window, proxy }),
      fetchCodeCatalog(routes.code, token, { signal }),
    ]);
    lent = Object.keys(tools);
    const configFolder = join(engineConfigHome(dataFolder), "opencode");
    prepareAgentHome(configFolder);
    const instructions = collaborators.instructionsPath(configFolder);
    signal.throwIfAborted();

    const workingFolder = collaborators.projectFolder();
    const credentials = engineCredentials();
    const { authorization } = credentials;
    const changes = engineEnvironment({
      env: process.env,
      dataFolder,
      store: engineStore(dataFolder, token),
      programFolder,
      workingFolder,
      credentials,
      commandServer,
      offline,
    });
    const model = modelOverride ?? catalog?.defaultModel ?? FALLBACK_CODE_MODEL;
    const name = model.replace("velmo/", "");
    const config = engineConfiguration({
      model,
      // The engine asks for none that it wasn't told of; the server has one for every name.
      models: { [name]: codeModelEntry(name), ...(catalog?.models ?? FALLBACK_CODE_MODELS) },
      proxy,
      mcp: tools,
      instructions,
    });
    const spawn = async () => {
      const port = await freePort();
      signal.throwIfAborted();
      // Noted before it exists: a shell that dies while its engine starts must leave a trace of it.
      note.rememberCodeServer(port);
      run.port = port;
      return withEngineEnvironment(changes, workingFolder, () =>
        createOpencodeServer({ hostname: "127.0.0.1", port, timeout: START_LIMIT, config, signal: run.kill.signal }),
      );
    };
    // Another program may take the port before the engine does; a second one is hardly ever taken too.
    const server = await spawn().catch((error) => {
      if (signal.aborted || !/^Server exited/.test(error?.message)) throw error;
      return spawn();
    });
    const { origin } = new URL(server.url);
    await collaborators.beforeUse(origin, authorization);
    // Nobody watched the account while there was no engine to stop.
    const now = await readToken(window);
    signal.throwIfAborted();
    if (now !== token) {
      void end(run, now ? undefined : signedOut());
      signal.throwIfAborted();
    }
    run.engine = { origin, headers: { Authorization: authorization }, token };
    emitSafely(events, "started", run.engine);
    return run.engine;
  }

  /** Starts what is lent to the engine. A set that does not start is missing, and the engine works without it. */
  async function startTools(run: Run, details: EngineRun): Promise<McpEntries> {
    const own = toolSets.map(async ({ label, start }) => {
      try {
        const { entries, close } = await start(details);
        if (close) run.closers.push(close);
        return entries;
      } catch (error) {
        console.error(`${label} did not start:`, error);
        return {};
      }
    });
    return Object.assign({}, ...(await Promise.all(own)));
  }

  /** Ends the current run, also in the middle of its start. */
  function end(run: Run, reason = new Error("The coding engine was stopped while it was starting.")): Promise<unknown> {
    current = null;
    run.over.abort(reason);
    // Who follows the engine ends first, while it still answers.
    emitSafely(events, "stopped");
    const closing = close(run);
    ended = Promise.all([ended, closing]);
    return closing;
  }

  async function close(run: Run) {
    if (run.port) await Promise.all([stopEnginesOn(run.port), commands.end()]);
    run.kill.abort();
    // A start that was called off goes no further than its current step, and may have opened more by then.
    await run.ready.catch(() => {});
    await Promise.all(run.closers.splice(0).map((closeOne) => closeOne().catch(() => {})));
    if (run.port) note.forget(run.port);
  }

  /** The engine belongs to one account: another one, or none, ends it. */
  function holdTo(token: string | null) {
    if (current?.token && current.token !== token) void end(current, token ? undefined : signedOut());
  }

  const host: Engine = {
    ensureCodeAgent,
    checkEngine,
    async startForStudio(window) {
      try {
        await ensureCodeAgent(window);
        return { ok: true };
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (code === "NEEDS_AUTH") return { ok: false, reason: "auth" };
        if (code === "OPENCODE_MISSING") return { ok: false, reason: "missing" };
        console.error("[velmo] the local engine did not start:", error);
        const token = isStoreDamaged(error) && window && (await readToken(window));
        if (token) {
          setStoreAside(engineStore(dataFolder, token));
          return { ok: false, reason: "damaged" };
        }
        // The engine doesn't say that it could not write: it ends with whatever it was about to do.
        const hasNoRoom = (await freeBytesAt(dataFolder)) < MIN_ROOM;
        return { ok: false, reason: isDiskFull(error) || hasNoRoom ? "disk" : "failed" };
      }
    },
    async shutdownCodeAgent() {
      if (current) return void (await end(current));
      // What a crashed run left behind ends too, and the next start waits for that.
      ended = ended.then(() => Promise.all([note.cleanupStaleOpencodeServe(), commands.end()]));
      await ended;
    },
    codeServerOrigin: () => current?.engine?.origin ?? null,
    engineHeaders: () => current?.engine?.headers ?? {},
    lentTools: () => lent,
    lendTools: (tools) => void toolSets.push("spec" in tools ? toolServer(tools) : tools),
    events,
  };
  return {
    ...host,
    holdTo,
    /** Ends the engine's process without waiting: for the moment in which the shell's own process exits. */
    abandon: () => current?.kill.abort(),
  };
}

/** Whether an engine still answers there. One that was just killed may take a connection, and says nothing; a busy one is late. */
function answers(origin: string): Promise<boolean> {
  return fetch(origin, { method: "HEAD", signal: AbortSignal.timeout(2_000) }).then(
    () => true,
    (error) => error.name === "TimeoutError",
  );
}
