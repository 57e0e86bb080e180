import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { BaseWindow } from "electron";
import type { LocalStart } from "../bridge/records.ts";
import { freeBytesAt, isDiskFull } from "../common/disk-full.ts";
import { emitSafely } from "../common/emit-safely.ts";
import { freePort } from "../programs/ports.ts";
import { startCommandServer } from "./commands/command-server.ts";
import type { Commands } from "./commands/commands.ts";
import { prepareAgentHome } from "./config-folder.ts";
import type { Engine, EngineEvents, EngineRun, McpEntries, RunningEngine, ToolSet } from "./engine.ts";
import { engineConfiguration, toolServer } from "./engine-configuration.ts";
import { engineConfigHome, engineCredentials, engineEnvironment, withEngineEnvironment } from "./engine-environment.ts";
import { backUpDamagedStore, compactStore, deleteFolderCopies, engineStore, isStoreDamaged } from "./engine-store.ts";
import { OPENCODE_EXE } from "./find-engine.ts";
import { codeModelEntry, FALLBACK_CODE_MODEL, FALLBACK_CODE_MODELS, fetchCodeCatalog } from "./model-catalog.ts";
import { type EnginePortFile, stopEnginesOn } from "./stale-engines.ts";
import { type IsHeld, type Routes, startTokenProxy } from "./token-proxy.ts";

const START_LIMIT = 120_000;
const MIN_ROOM = 1024 * 1024;

export type HostSettings = {
  dataFolder: string;
  /** Paths of the server's model services: `code` for the engine, `phone` for the mobile runtime. */
  routes: Routes & { code: string };
  /** Model from the person's environment, with the engine's full id. */
  modelOverride: string | null;
  /** True for the test flavour, which must not reach public addresses. */
  offline: boolean;
  readToken: (window: BaseWindow | null) => Promise<string | null>;
  findEngine: () => string | null;
  /** URL for the error message when the engine's program is missing. */
  productSite: string;
  projectFolder: () => string;
  /** Writes the agent's instructions into a folder and returns the path of the file. */
  instructionsPath: (folder: string) => string;
  /** Called with each new engine before anything else can use it. */
  beforeUse: (origin: string, authorization: string) => Promise<unknown>;
  portFile: EnginePortFile;
};
type Collaborators = HostSettings & {
  /** Runs the agent's commands. */
  commands: Pick<Commands, "run" | "end">;
  /** Whether a task must not continue. */
  isHeld?: IsHeld;
};

const coded = (message: string, code: string) => Object.assign(new Error(message), { code });
const signedOut = () => coded("Sign in to Velmo first.", "NEEDS_AUTH");

/** One run of the engine with the resources that were opened for it. */
type Run = {
  /** Aborted when this run is no longer wanted. Its start then stops at the next step. */
  over: AbortController;
  /** Kills the engine's process immediately, without closing anything else. */
  kill: AbortController;
  /** Session token of the account that the engine works for, once known. */
  token: string | null;
  /** The engine's port, set just before its process is spawned. */
  port: number | null;
  engine: RunningEngine | null;
  ready: Promise<RunningEngine>;
  closers: (() => Promise<unknown>)[];
};

/** Manages the coding engine: it is started when first needed, for the account that is signed in, and never runs twice. */
export function createEngineHost(collaborators: Collaborators) {
  const { dataFolder, routes, modelOverride, offline, readToken, findEngine, productSite, portFile, commands, isHeld } =
    collaborators;
  const events = new EventEmitter<EngineEvents>();
  const toolSets: ToolSet[] = [];
  let lent: readonly string[] = [];
  let current: Run | null = null;
  /** Resolves when all earlier runs have ended: two engines must not use the same store. */
  let ended: Promise<unknown> = Promise.resolve();

  async function ensureCodeAgent(window: BaseWindow | null): Promise<RunningEngine> {
    await checkEngine();
    current ??= begin(window);
    return current.ready;
  }

  async function checkEngine() {
    const known = current;
    if (!known?.engine || (await isEngineResponding(known.engine.origin)) || current !== known) return;
    console.warn("[velmo] the coding engine exited unexpectedly");
    void end(known);
  }

  function begin(window: BaseWindow | null): Run {
    const made = { over: new AbortController(), kill: new AbortController(), token: null, port: null, engine: null, closers: [] };
    const ready = Promise.resolve().then(() => start(run, window, ended));
    const run: Run = Object.assign(made, {
      // If the run was stopped on purpose, report that reason and not the error that followed from it.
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
    await portFile.cleanupStaleOpencodeServe();
    const token = await readToken(window);
    signal.throwIfAborted();
    deleteFolderCopies(dataFolder).catch((error) => console.warn("[velmo] old copies of folders:", error.message));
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
    const tokenProxy = await startTokenProxy(token, routes, isHeld && { isHeld });
    run.closers.push(tokenProxy.close);
    const commandServer = await startCommandServer(commands);
    run.closers.push(commandServer.close);
    const [tools, catalog] = await Promise.all([
      startTools(run, { window, proxy: tokenProxy }),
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
    const store = engineStore(dataFolder, token);
    const changes = engineEnvironment({
      env: process.env,
      dataFolder,
      store,
      programFolder,
      workingFolder,
      credentials,
      commandServer,
      offline,
    });
    const codeModel = modelOverride ?? catalog?.defaultModel ?? FALLBACK_CODE_MODEL;
    const name = codeModel.replace("velmo/", "");
    const config = engineConfiguration({
      model: codeModel,
      // The engine requests only models from its configuration, while the server accepts any name.
      models: { [name]: codeModelEntry(name), ...(catalog?.models ?? FALLBACK_CODE_MODELS) },
      proxy: tokenProxy,
      mcp: tools,
      instructions,
    });
    await compactStore(store, join(programFolder, OPENCODE_EXE), { ...process.env, ...changes }, signal);
    const spawn = async () => {
      const port = await freePort();
      signal.throwIfAborted();
      // Record the port before the process exists: if this process dies during the start, the next one can find the engine and end it.
      portFile.rememberCodeServer(port);
      run.port = port;
      return withEngineEnvironment(changes, workingFolder, () =>
        createOpencodeServer({ hostname: "127.0.0.1", port, timeout: START_LIMIT, config, signal: run.kill.signal }),
      );
    };
    // Retry once with another port: another program may have taken the first one.
    const server = await spawn().catch((error) => {
      if (signal.aborted || !/^Server exited/.test(error?.message)) throw error;
      return spawn();
    });
    const { origin } = new URL(server.url);
    await collaborators.beforeUse(origin, authorization);
    // Check the account again: before the engine ran, no change of the account could stop it.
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

  /** Starts the tool servers for the engine. If one fails to start, the engine works without it. */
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

  /** Ends a run, also while it is starting. */
  function end(run: Run, reason = new Error("The coding engine was stopped while it was starting.")): Promise<unknown> {
    current = null;
    run.over.abort(reason);
    // Notify the listeners first, while the engine still responds.
    emitSafely(events, "stopped");
    const closing = close(run);
    ended = Promise.all([ended, closing]);
    return closing;
  }

  async function close(run: Run) {
    if (run.port) await Promise.all([stopEnginesOn(run.port), commands.end()]);
    run.kill.abort();
    // An aborted start finishes its current step, which may open more resources. Close them afterwards.
    await run.ready.catch(() => {});
    await Promise.all(run.closers.splice(0).map((closeOne) => closeOne().catch(() => {})));
    if (run.port) portFile.forget(run.port);
  }

  /** Ends the engine if it belongs to another account than the one that is signed in now. */
  function holdTo(token: string | null) {
    if (current?.token && current.token !== token) void end(current, token ? undefined : signedOut());
  }

  let restarting: Promise<LocalStart> | null = null;
  const host: Engine = {
    ensureCodeAgent,
    restart(window) {
      restarting ??= host
        .shutdownCodeAgent()
        .then(() => host.startForStudio(window))
        .finally(() => {
          restarting = null;
        });
      return restarting;
    },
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
          backUpDamagedStore(engineStore(dataFolder, token));
          return { ok: false, reason: "damaged" };
        }
        // The engine doesn't report a failed write, it just exits, so check the free disk space.
        const hasNoRoom = (await freeBytesAt(dataFolder)) < MIN_ROOM;
        return { ok: false, reason: isDiskFull(error) || hasNoRoom ? "disk" : "failed" };
      }
    },
    async shutdownCodeAgent() {
      if (current) return void (await end(current));
      // Also end what a crashed run left behind. The next start waits for that.
      ended = ended.then(() => Promise.all([portFile.cleanupStaleOpencodeServe(), commands.end()]));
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
    /** Kills the engine's process without waiting, for use while this process exits. */
    abandon: () => current?.kill.abort(),
  };
}

/**
 * Whether an engine responds at this origin. A timeout counts as yes, because a busy engine is slow. A killed one may accept the
 * connection, but then fails.
 */
function isEngineResponding(origin: string): Promise<boolean> {
  return fetch(origin, { method: "HEAD", signal: AbortSignal.timeout(2_000) }).then(
    () => true,
    (error) => error.name === "TimeoutError",
  );
}
