import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { Server } from "node:http";
import { basename, join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { isPageServed } from "../../bridge/is-page-served.ts";
import type {
  DetectedProject,
  LogStream,
  PackageManager,
  ProjectCommand,
  RunFailure,
  RunnerLogEntry,
  RunnerSnapshot,
  RunnerState,
  RunStage,
} from "../../bridge/runner-records.ts";
import { redact, stripAnsi } from "../../common/redact.ts";
import { findProgram } from "../../programs/invocation.ts";
import { type HttpReply, httpGet, isFree, persistentPort, takesConnections } from "../../programs/ports.ts";
import { type Program, type ProgramExit, startProgram } from "../../programs/program.ts";
import { fixRoundsFromEnv, InteractionRounds } from "../check/interaction.ts";
import { checkPage, type Verify } from "./check-page.ts";
import { detectProject, openedPath, servedProject } from "./detect.ts";
import { reloadsOnEdit, withPort } from "./dev-command.ts";
import { type DevServer, startDevServer } from "./dev-server.ts";
import { aroundError, errorLine } from "./error-cause.ts";
import { brokenInstall, classifyFailure, takenPort } from "./failures.ts";
import { detectPackageManager, hasPackages, installEnv, needsInstall, recordInstall, workspaceScripts } from "./packages.ts";
import { errorPage } from "./page-failure.ts";
import { checkFailure, runFailure } from "./run-failure.ts";
import { createRunLog, type LogLine } from "./run-log.ts";
import { startStaticServer } from "./static-server.ts";
import { watchFolder } from "./watch-folder.ts";

/** Timeout in ms for one request. A server that restarts may lose it, so another request follows. */
const REQUEST_LIMIT_MS = 120_000;
/** Timeout in ms for a script that a page check didn't wait for. Without a response by then, the page isn't checked again. */
const SLOWEST_SCRIPT_MS = 600_000;
const LAST_WORDS_MS = 1_500;
/** How long, in ms, a server may take to print the error behind a response. */
const PRINTS_WITHIN_MS = 200;
/** How long, in ms, to wait until another program releases the folder's port. */
const PORT_WITHIN_MS = 4_000;
/**
 * Interval in ms for checking whether the server is up. A watcher restarts its server within moments; after `LOOKS` failed checks in a row,
 * the server has ended.
 */
const LOOK_AGAIN_MS = 1_500;
const LOOKS = 3;
const CHECKING = "Checking the page";
const SLOW = "This takes longer than usual";
const NO_PAGE = "The app ended without serving a page.";

const busyHome = (port: number): Partial<RunFailure> => ({
  summary: `Another program uses port ${port}, where this app keeps what people enter in it. Close that program, then run the app again.`,
  forPerson: true,
  advice: "The code is not at fault and needs no change. Never move the app to another port: it would open empty.",
});

const FAILED_PHASE: Readonly<Record<RunStage, string>> = {
  detect: "Nothing to run",
  install: "Installing dependencies failed",
  start: "Failed to start",
  runtime: "The app stopped",
  verify: "Page has errors",
};

const STOPPED: Partial<RunnerState> = {
  status: "stopped",
  phase: "Stopped",
  url: undefined,
  verification: undefined,
  error: undefined,
};

/** Number of the last run of any runner. The Preview compares numbers, also after a renamed folder got another runner at the same address. */
let lastRunNumber = 0;

type RunnerEvents = {
  state: [RunnerSnapshot];
  /** New lines of output, in batches a few times per second. If a program prints very much, only the last lines. */
  log: [lines: LogLine[]];
  /** A dev server was started. Its process id is stored, so that a server that survives a crash can be ended at the next start. */
  spawned: [{ pid: number; port: number; dir: string }];
  /** The dev server and all its child processes have ended. */
  exited: [pid: number];
  /** Files of a watched static or Expo project changed. */
  "files-changed": [];
};

/** Address of a project's page. Browser storage belongs to the address, so the address never changes. */
export type Home = { port: number; host?: string };

/** `project`: name of the project, for the prompt. */
export type NodeWanted = { project: string; askAgain: boolean; signal: AbortSignal };

export type RunnerOptions = {
  /** Checks the page. Without this function, a page that responds counts as running. */
  verify?: Verify;
  env?: NodeJS.ProcessEnv;
  home?: Home | undefined;
  /** Last address of the page, also if the project chose the port itself. */
  pageAt?: string | undefined;
  /** Whether a port is reserved for another folder's page. */
  isKept?: (port: number) => boolean;
  /** Time in ms after which the state says that the start takes long. The start continues. */
  lateAfterMs?: number;
  /** Time in ms after which the state says that the page responds slowly: some dev servers rebuild it first. The request continues. */
  slowAfterMs?: number;
  verifyTimeoutMs?: number;
  /** Installs Node.js if the person agrees, or returns the `problem`. Undefined where Velmo can't install it. */
  installNode?: (asked: NodeWanted) => Promise<{ problem?: string }>;
};

type StartOptions = {
  forceInstall?: boolean;
  /** Incomplete packages aren't deleted for a reinstall, which would need the network. */
  offline?: boolean;
  /** Treats the packages as installed although an install script failed: the person has seen the error and wants to continue. */
  asInstalled?: boolean;
  /** The person clicked the button: repeat prompts that they have declined before. */
  byPerson?: boolean;
  /** Called after the project was read and before any of it runs: it may have changed since the start was decided. */
  mayRun?: () => boolean;
};

type BuildCommand = Pick<ProjectCommand, "bin" | "args"> & { env: NodeJS.ProcessEnv };
/** `summary`: one sentence for the person. */
export type BuildFailure = { stage: "install" | "build"; summary: string };

/** Commands that are installed with Node.js. */
const NODE_COMMANDS = ["node", "npm", "npx", "corepack"];

/**
 * Runs the project of one folder: installs its packages, starts it, checks its page, and ends all its processes. Operations return the
 * resulting state and never throw.
 */
export class ProjectRunner extends EventEmitter<RunnerEvents> {
  readonly dir: string;
  readonly interactionRounds: InteractionRounds;
  state: RunnerState;
  readonly #log = createRunLog((lines) => this.emit("log", lines));
  /** Set once a page was served there. */
  home: Home | undefined;
  pageAt: string | undefined;
  /** Previous address of the page, if this run has another one. */
  #movedFrom: string | null = null;
  readonly #options: Required<Omit<RunnerOptions, "verify" | "installNode" | "home" | "pageAt">> &
    Pick<RunnerOptions, "verify" | "installNode">;
  /** The current run. A start, a stop or the exit of the server replaces it. Results of a replaced run are ignored. */
  #run = new AbortController();
  #runNumber = 0;
  /** What the last run serves, as `servedProject` returns it. Null after a stop, and until a start has read the project. */
  #served: string | null = null;
  #stops = 0;
  #starting: { forceInstall: boolean; promise: Promise<RunnerSnapshot> } | null = null;
  #stopping: Promise<RunnerSnapshot> | null = null;
  #building: Promise<unknown> | null = null;
  #checking: Promise<RunnerSnapshot> | null = null;
  /** Resolves if the running check takes longer than usual. */
  #slow = new Promise<RunnerSnapshot>(() => {});
  /** Time in ms when the last check of a running server ended. */
  #judgedAt = 0;
  #nextCheck: Promise<RunnerSnapshot> | null = null;
  /** The run whose page was already checked again after a slow script. */
  #rechecked: AbortSignal | null = null;
  #server: DevServer | null = null;
  #staticServer: Server | null = null;
  #watcher: { close(): void } | null = null;
  /** Resolves when the processes of earlier runs have ended. */
  #cleanup: Promise<unknown> = Promise.resolve();

  constructor(dir: string, { home, pageAt, ...options }: RunnerOptions = {}) {
    super();
    this.dir = resolve(dir);
    this.home = home;
    this.pageAt = pageAt;
    this.#options = {
      env: process.env,
      lateAfterMs: 120_000,
      slowAfterMs: 30_000,
      verifyTimeoutMs: 90_000,
      isKept: () => false,
      ...options,
    };
    this.interactionRounds = new InteractionRounds(fixRoundsFromEnv(this.#options.env));
    this.state = { status: "idle", dir: this.dir, updatedAt: Date.now() };
  }

  /** Whether a dev server or the built-in server is running. */
  get live(): boolean {
    return this.#server !== null || this.#staticServer !== null;
  }

  /** Whether the running project listens on a port, at its page's URL or with another process. */
  async listensOn(port: number): Promise<boolean> {
    if (!this.live) return false;
    const { url } = this.state;
    return (url !== undefined && Number(new URL(url).port) === port) || (await this.#server?.listensOn(port)) === true;
  }

  /** Returns the state with the last log lines. */
  snapshot(): RunnerSnapshot {
    return { ...this.state, logTail: this.logs.slice(-40) };
  }

  /** Whether the folder now holds another project than the one that was started, such as a server instead of a page. */
  isOutdated(): boolean {
    if (this.#served === null) return false;
    const project = detectProject(this.dir);
    const { root = this.dir, page = "index.html" } = this.state.project ?? {};
    // Several pages without an index.html can't be started, but the page that is shown can stay.
    if (this.#staticServer && !project.previewable && existsSync(join(root, page))) return false;
    return servedProject(project) !== this.#served;
  }

  // Start and stop --------------------------------------------------------------------------------------------------

  /**
   * Installs missing packages, starts the project and checks its page. A second call during a start returns the same promise, unless the
   * folder holds another project by now.
   */
  start(options: StartOptions = {}): Promise<RunnerSnapshot> {
    const { forceInstall = false } = options;
    const stops = this.#stops;
    const startUnlessStopped = () => (stops === this.#stops ? this.start(options) : this.snapshot());
    if (this.#building) return this.#building.then(startUnlessStopped);
    const current = this.#starting;
    if (current && this.isOutdated()) return this.stop().then(() => this.start(options));
    if (current) {
      if (current.forceInstall || !forceInstall) return current.promise;
      // A reinstall runs after the current start.
      return current.promise.then(startUnlessStopped);
    }
    const promise = this.#begin(options)
      .then((snapshot) => this.#stopping ?? snapshot)
      .finally(() => {
        if (this.#starting === starting) this.#starting = null;
      });
    const starting = { forceInstall, promise };
    this.#starting = starting;
    return promise;
  }

  /** Ends the project and all its processes. A running install is ended, too, and reports nothing. */
  stop(): Promise<RunnerSnapshot> {
    if (this.#stopping && !this.#starting) return this.#stopping;
    const signal = this.#takeOver();
    this.#stops++;
    this.#served = null;
    this.#starting = null;
    const stopping = this.#stopProcesses()
      .then(() => {
        if (signal.aborted) return this.snapshot();
        this.log("system", "Stopped");
        return this.set(STOPPED);
      })
      .finally(() => {
        if (this.#stopping === stopping) this.#stopping = null;
      });
    this.#stopping = stopping;
    return stopping;
  }

  /** Replaces the current run, whose results are then ignored. The returned signal aborts when the new run is replaced. */
  #takeOver(): AbortSignal {
    this.#run.abort();
    this.#run = new AbortController();
    this.#runNumber = ++lastRunNumber;
    return this.#run.signal;
  }

  async #begin(options: StartOptions): Promise<RunnerSnapshot> {
    const signal = this.#takeOver();
    this.#served = null;
    try {
      await this.#stopProcesses();
      if (signal.aborted) return this.snapshot();
      this.#log.clear();
      const result = await this.#startUp(signal, options);
      if (signal.aborted || !this.state.project?.command || !brokenInstall(result.error)) return result;
      // Offline, packages can't be downloaded again: keep the incomplete ones until the connection is back.
      if (options.offline) return this.set({ error: { ...result.error!, retryable: true } });
      const isRemoved = await this.#removePackages();
      if (signal.aborted) return this.snapshot();
      return isRemoved ? await this.#startUp(signal, { ...options, forceInstall: true }) : result;
    } catch (error) {
      // There is no free port, or another program has taken the port since (race condition).
      return signal.aborted ? this.snapshot() : this.fail("start", (error as Error).message);
    }
  }

  async #removePackages(): Promise<boolean> {
    this.log("system", "↻ The installed packages are incomplete; reinstalling them once");
    await this.#stopProcesses();
    try {
      await rm(join(this.dir, "node_modules"), { recursive: true, force: true, maxRetries: 3 });
      return true;
    } catch (error) {
      this.log("system", `Could not remove node_modules: ${(error as Error).message}`);
      return false;
    }
  }

  async #startUp(signal: AbortSignal, options: StartOptions): Promise<RunnerSnapshot> {
    if (options.asInstalled) recordInstall(this.dir, true);
    const project = detectProject(this.dir);
    if (options.mayRun?.() === false) return this.set(STOPPED);
    this.#served = servedProject(project);
    this.set({
      status: "starting",
      phase: "Detecting project",
      project,
      run: this.#runNumber,
      error: undefined,
      url: undefined,
      verification: undefined,
      command: undefined,
      port: undefined,
      stale: undefined,
    });
    this.log("system", `Project: ${project.frameworkLabel ?? project.kind} in ${this.dir}`);
    if (!project.previewable) {
      const reason = project.reason ?? "Nothing to run in this folder.";
      if (!project.noPreview) return this.fail("detect", reason, { category: "not-runnable", summary: reason });
      this.log("system", reason);
      return this.set({ status: "idle", phase: "Preview isn't available" });
    }

    const failed = await this.#prepare(project, signal, options);
    if (signal.aborted) return this.snapshot();
    if (failed) return failed;
    const port = this.home?.port ?? (await persistentPort(this.#options.isKept));
    const isBusy = this.home && !(await this.#isLeft(port, signal));
    if (signal.aborted) return this.snapshot();
    if (isBusy) return this.fail("start", `Port ${port} is already in use.`, busyHome(port));
    // The install took time, and the project's scripts may have changed since the first check.
    if (options.mayRun?.() === false) return this.set(STOPPED);
    return project.command ? this.#serveApp(project, port, signal) : this.#serveSite(project, port, signal);
  }

  async #isLeft(port: number, signal: AbortSignal): Promise<boolean> {
    const end = Date.now() + PORT_WITHIN_MS;
    while (!(await isFree(port))) {
      if (signal.aborted || Date.now() > end) return false;
      await pause(200);
    }
    return true;
  }

  /** Returns the failure for a port that the project's own code names and another program uses. Its server reports the conflict itself. */
  #busyPlace(text: string): Partial<RunFailure> {
    const port = this.pageAt && new URL(this.pageAt).port;
    const isBusy = port && classifyFailure(text).category === "port" && new RegExp(`\\b${port}\\b`).test(text);
    return isBusy ? busyHome(Number(port)) : {};
  }

  /** Returns the page's URL with the host name that it had before: browsers store data separately for "localhost" and "127.0.0.1". */
  async #atHome(url: string, port: number): Promise<string> {
    const address = new URL(url);
    if (Number(address.port) !== port) return url;
    const host = this.home?.host;
    if (host && host !== address.hostname) {
      address.hostname = host;
      if (await takesConnections(address.href)) return address.href;
    }
    this.home = { port, host: host ?? address.hostname };
    return url;
  }

  // Servers ---------------------------------------------------------------------------------------------------------

  async #serveSite(project: DetectedProject, port: number, signal: AbortSignal): Promise<RunnerSnapshot> {
    const root = project.root ?? this.dir;
    const site = await startStaticServer(root, port);
    if (signal.aborted) {
      site.close();
      return this.snapshot();
    }
    this.#staticServer = site;
    const url = `http://127.0.0.1:${port}/${encodeURIComponent(project.page ?? "")}`;
    this.log("system", `✓ Serving ${root} at ${url}`);
    this.#watchStatic(root);
    this.home = { port, host: "127.0.0.1" };
    this.set({ command: "built-in static server", port });
    return this.#afterListening(url);
  }

  async #serveApp(project: DetectedProject, port: number, signal: AbortSignal): Promise<RunnerSnapshot> {
    const { bin, ...command } = project.command!;
    // A workspace starts its packages' scripts of the same name.
    if (command.several && command.script) {
      command.reloadsOnEdit ||= workspaceScripts(this.dir, command.script).some(reloadsOnEdit);
      this.#show({ project: { ...project, command: { bin, ...command } } });
    }
    const args = withPort({ bin, ...command }, port);
    const line = [bin, ...args].join(" ");
    this.set({ status: "starting", phase: `Starting ${line}`, command: line, port });
    this.log("system", `$ ${line}`);
    const { env, lateAfterMs } = this.#options;
    const server = startDevServer({
      dir: this.dir,
      framework: project.framework,
      bin,
      args,
      port,
      env,
      several: command.several === true,
      startPath: openedPath(this.dir),
      lastPage: this.pageAt,
      onRawLine: (stream, text) => this.#log.print(stream, text),
    });
    this.#server = server;
    if (server.run.pid) this.emit("spawned", { pid: server.run.pid, port, dir: this.dir });

    const found = new AbortController();
    const searching = AbortSignal.any([signal, found.signal]);
    // A first build may take many minutes, so only the program's exit or Stop ends the search for its page.
    const late = setTimeout(() => {
      const taken = takenPort(server.text());
      const why = taken ? `Port ${taken} is taken` : "Still starting";
      if (!signal.aborted) this.#show({ phase: `${why}: no page has answered yet` });
    }, lateAfterMs);
    const outcome = await Promise.race([
      server.exited.then((exit) => ({ exit, answer: null })),
      server.findPage(searching).then((answer) => ({ answer, exit: null })),
    ]);
    clearTimeout(late);
    found.abort();
    void server.exited.then((exit) => this.#exited(server, exit, line));
    if (signal.aborted) return this.snapshot();
    if (!outcome.answer) {
      const code = outcome.exit?.code ?? null;
      const text = code === 0 ? `${server.text()}\n${NO_PAGE}` : server.text() || `Exited with code ${code}.`;
      return this.fail("start", text, { command: line, exitCode: code, ...this.#busyPlace(text) });
    }
    if ("crashed" in outcome.answer) {
      const text = `${server.text()}\n${NO_PAGE}`;
      return this.fail("start", text, { command: line, ...this.#busyPlace(text) });
    }
    if ("onlyHttps" in outcome.answer) {
      const summary = `The app answers only at ${outcome.answer.onlyHttps}. The preview needs a plain http address: switch https off for development.`;
      return this.fail("start", `${server.text()}\n${summary}`, { command: line, category: "bad-answer", summary });
    }
    this.log("system", `✓ Server responded ${outcome.answer.status} at ${outcome.answer.url}`);
    const url = await this.#atHome(outcome.answer.url, port);
    if (signal.aborted) return this.snapshot();
    const result = await this.#afterListening(url);
    if (signal.aborted) return result;
    void this.#follow(server, url, signal);
    // Watch the files: the preview isn't notified when Expo refreshes its page.
    if (project.framework === "expo") this.#watchStatic(this.dir);
    return result;
  }

  /** Polls the server. Under a watcher, one edit may end the server and another one restart it, while its command keeps running. */
  async #follow(server: DevServer, url: string, signal: AbortSignal) {
    let wasUp = true;
    let others = 0;
    while (!signal.aborted && this.#server === server) {
      await pause(LOOK_AGAIN_MS, undefined, { signal, ref: false }).catch(() => {});
      others = (await takesConnections(url)) === wasUp ? 0 : others + 1;
      if (signal.aborted || others < (wasUp ? LOOKS : 1)) continue;
      wasUp = !wasUp;
      others = 0;
      await this.reverify();
    }
  }

  /** Called when the server has exited by itself. The run has failed, whatever a running check still finds. */
  #exited(server: DevServer, { code }: ProgramExit, command: string) {
    // A server that was ended on purpose doesn't belong to the run any more.
    if (this.#server !== server) return;
    this.#server = null;
    this.#tidy(this.#endServer(server));
    const isStart = this.state.status === "verifying" && this.#starting !== null;
    if (!isStart && !isPageServed(this.state)) return;
    this.#takeOver();
    const text = server.text() || `The dev server exited with code ${code}.`;
    if (isStart) this.fail("start", text, { command, exitCode: code });
    else this.fail("runtime", text, { exitCode: code });
  }

  async #endServer({ run, end }: DevServer) {
    if ((await end()) && run.pid) this.emit("exited", run.pid);
  }

  async #stopProcesses() {
    this.#watcher?.close();
    this.#watcher = null;
    const [server, site] = [this.#server, this.#staticServer];
    this.#server = null;
    this.#staticServer = null;
    if (server) this.#tidy(this.#endServer(server));
    if (site) {
      this.#tidy(new Promise((closed) => site.close(closed)));
      // Browsers keep idle connections open, which would delay `close`.
      site.closeAllConnections();
    }
    await this.#cleanup;
  }

  #tidy(work: Promise<unknown>) {
    this.#cleanup = Promise.allSettled([this.#cleanup, work]);
  }

  #watchStatic(folder: string) {
    this.#watcher?.close();
    this.#watcher = watchFolder(folder, () => this.emit("files-changed"));
  }

  // The page --------------------------------------------------------------------------------------------------------

  #afterListening(url: string): Promise<RunnerSnapshot> {
    const { origin } = new URL(url);
    this.#movedFrom = this.pageAt && this.pageAt !== origin ? this.pageAt : null;
    this.pageAt = origin;
    this.set({ status: "verifying", phase: CHECKING, url });
    return this.#check();
  }

  /** Requests and checks the running page again. */
  reverify(): Promise<RunnerSnapshot> {
    if (!this.#checking) return this.#check();
    // The running check may have missed the latest edit, so another one follows. All callers until then share it.
    this.#nextCheck ??= this.#checking.then(() => {
      this.#nextCheck = null;
      return this.reverify();
    });
    return Promise.race([this.#nextCheck, this.#slow]);
  }

  /** Requests the page until the server responds or refuses the connection. */
  async #request(url: string, signal: AbortSignal): Promise<HttpReply> {
    for (;;) {
      const answer = await httpGet(url, REQUEST_LIMIT_MS, signal);
      if (!answer.silent || signal.aborted) return answer;
    }
  }

  /** Requests the page, with one retry: right after an edit, a server may be restarting or report an error in the old code. */
  async #askPage(url: string, signal: AbortSignal): Promise<HttpReply & { asked: number }> {
    let asked = Date.now();
    let answer = await this.#request(url, signal);
    if (!signal.aborted && (!answer.status || answer.status >= 500)) {
      // Stop waiting if the server exits.
      await Promise.race([this.#server?.exited, pause(LAST_WORDS_MS)]);
      asked = Date.now();
      if (!signal.aborted) answer = await this.#request(url, signal);
      await pause(PRINTS_WITHIN_MS);
    }
    return { ...answer, asked };
  }

  /**
   * Returns the server's output around its last error. Uses the first of these times after which there was an error, since earlier errors
   * may be fixed.
   */
  #wordsSince(...times: number[]): string {
    const printed = this.logs.filter(({ stream }) => stream !== "system");
    const since = times.map((time) => printed.filter(({ t }) => t >= time).map(({ line }) => line));
    const lines = since.find((lines) => errorLine(lines)) ?? since.at(-1)!;
    return aroundError(lines.slice(-80)).join("\n");
  }

  /** Adds the cause to a failed request: servers print it, but seldom show it on the page. */
  #explained(errors: string[], asked: number): string[] {
    const failed = errors.find((error) => /\(5\d\d\)\.$/.test(error));
    const why = failed && errorLine(this.#wordsSince(asked, this.#judgedAt).split("\n"), true);
    return why ? errors.map((error) => (error === failed ? error.replace(/\.$/, `: ${why}`) : error)) : errors;
  }

  /** Checks the page. If it responds slowly, the promise resolves before the check has ended. */
  #check(): Promise<RunnerSnapshot> {
    let onSlow = (_snapshot: RunnerSnapshot) => {};
    this.#slow = new Promise((resolve) => {
      onSlow = resolve;
    });
    const checking = this.#checkPage(this.#run.signal, onSlow).finally(() => {
      // While the server is down, keep the old time: the next check must still find the server's last error in the output.
      if (this.state.error?.stage !== "runtime") this.#judgedAt = Date.now();
      if (this.#checking === checking) this.#checking = null;
    });
    this.#checking = checking;
    return Promise.race([checking, this.#slow]);
  }

  async #checkPage(signal: AbortSignal, onSlow: (snapshot: RunnerSnapshot) => void, isSecond = false): Promise<RunnerSnapshot> {
    const { url } = this.state;
    if (!url) return this.snapshot();
    const asked = Date.now();
    const timer = setTimeout(() => {
      if (signal.aborted) return;
      this.#show({ status: "verifying", phase: SLOW, verification: undefined, error: undefined });
      onSlow(this.snapshot());
    }, this.#options.slowAfterMs);
    const answer = await this.#askPage(url, signal);
    clearTimeout(timer);
    if (signal.aborted) return this.snapshot();
    if (this.state.phase === SLOW) this.#show({ phase: CHECKING });
    const { status } = answer;
    if (!status) {
      const lastLines = this.#wordsSince(this.#judgedAt);
      const text = `The page at ${url} answered nothing.\n${lastLines}`;
      // Under a watcher, an edit may have crashed only the server, whose output then contains the error.
      return this.fail("runtime", text, errorLine(lastLines.split("\n")) ? {} : { summary: "The app stopped answering." });
    }
    if (status >= 400)
      return this.fail("verify", ...errorPage(url, answer, this.#wordsSince(answer.asked, asked, this.#judgedAt, 0)));
    const { verify, verifyTimeoutMs: limitMs } = this.#options;
    const result = verify
      ? await checkPage(url, { dir: this.dir, verify, limitMs, run: this.#server?.run, signal })
      : { ok: true, errors: [], blank: false, skipped: true as const };
    // Under a watcher, an edit may have ended the server during the check.
    const isGone = !isSecond && this.#server !== null && !(await takesConnections(url));
    if (signal.aborted) return this.snapshot();
    if (isGone) return this.#checkPage(signal, onSlow, true);
    result.errors = this.#explained(result.errors, asked);
    if (result.awaitedScript) void this.#checkAfter(result.awaitedScript, signal);

    if (this.#movedFrom) {
      const told = `The app opened at ${this.pageAt} this time. What people entered in it before is kept at ${this.#movedFrom}, and shows once the app opens there again.`;
      result.doubts = [told, ...(result.doubts ?? [])];
    }
    const verification = { ...result, checkedAt: Date.now() };
    const advice = this.interactionRounds.record(result.interaction);
    if (result.ok) {
      const title = result.title ? ` ("${result.title}")` : "";
      const open = [
        ...(result.doubts ?? []).map((doubt) => `? Perhaps no fault of the app: ${doubt}`),
        ...(result.unchecked ?? []).map((what) => `? Not checked: ${what}`),
      ];
      this.log("system", [`✓ Page loaded${title}${open.length ? "" : " with no errors"}`, ...open].join("\n"));
      return this.set({ status: "running", phase: "Preview ready", verification, error: undefined });
    }
    const text = [...result.errors, result.blank && "The page rendered nothing (blank)."].filter(Boolean).join("\n");
    this.log("system", `✗ Page check failed:\n${text}`);
    const error = checkFailure(result, text, this.#where(), advice);
    return this.set({ status: "failed", phase: FAILED_PHASE.verify, verification, error });
  }

  /** Checks the page again when a script arrives that the last check didn't wait for. Once in each run: the script may always be slow. */
  async #checkAfter(script: string, signal: AbortSignal) {
    if (this.#rechecked === signal) return;
    this.#rechecked = signal;
    const { status } = await httpGet(script, SLOWEST_SCRIPT_MS, signal);
    if (status && !signal.aborted) await this.reverify();
  }

  // Edits -----------------------------------------------------------------------------------------------------------

  /** Whether edits become visible only after a restart of the server. */
  needsRestartForEdits(): boolean {
    return this.#server !== null && this.state.project?.command?.reloadsOnEdit === false;
  }

  /** Records that a project file was edited. */
  noteEdit() {
    this.interactionRounds.noteEdit();
    if (this.state.stale || !this.needsRestartForEdits()) return;
    this.#show({ stale: true });
  }

  /** Changes the state, but not `updatedAt`, which is compared with the time of the last edit. */
  #show(patch: Partial<RunnerState>) {
    this.state = { ...this.state, ...patch };
    this.emit("state", this.snapshot());
  }

  // Install ---------------------------------------------------------------------------------------------------------

  /** Installs what the project's commands need. Returns the failed state, or undefined on success and for a replaced run. */
  async #prepare(
    { packageManager, command, needsInstall }: DetectedProject,
    signal: AbortSignal,
    { forceInstall, byPerson, mayRun }: StartOptions,
  ): Promise<RunnerSnapshot | undefined> {
    const { env, installNode } = this.#options;
    // pnpm and Yarn need Node.js, too, but aren't installed with it. Bun runs scripts itself.
    const commands = [packageManager, command?.bin].flatMap((name) => (name && name !== "bun" ? ["node", name] : []));
    const lacksNode = commands.some((name) => NODE_COMMANDS.includes(name) && !findProgram(name, env));
    if (installNode && lacksNode) {
      this.set({ phase: "Getting Node.js" });
      const { problem } = await installNode({ project: basename(this.dir), askAgain: byPerson === true, signal });
      if (signal.aborted) return undefined;
      if (problem) return this.fail("install", "node: command not found", { summary: problem, toolchain: "node" });
      // The prompt and the download took time, and the project's scripts may have changed since.
      if (mayRun?.() === false) return this.set(STOPPED);
    }
    // Never force an install for a static page: installing runs scripts of the project, and showing a page needs no permission.
    if (!packageManager || !(needsInstall || (command && forceInstall))) return undefined;
    return this.#install(packageManager, signal);
  }

  /** Installs the project's packages. Returns the failed state, or undefined on success and for a replaced run. */
  async #install(manager: PackageManager, signal: AbortSignal): Promise<RunnerSnapshot | undefined> {
    const { env } = this.#options;
    const command = `${manager} install`;
    this.set({ status: "installing", phase: "Installing dependencies", error: undefined });
    this.log("system", `$ ${command}`);
    const program = startProgram(manager, ["install"], {
      dir: this.dir,
      env: { ...env, ...installEnv(manager, env) },
      onRawLine: (stream, line) => this.#log.print(stream, line),
    });
    const { code } = await this.#exitOf(program, signal);
    // npm may exit with code 0 when it is killed.
    const isWhole = code === 0 && !signal.aborted;
    recordInstall(this.dir, isWhole);
    if (signal.aborted) return undefined;
    if (!isWhole) {
      const output = program.text();
      const retryable = classifyFailure(output).category === "network";
      return this.fail("install", output, { command, retryable, ...(hasPackages(this.dir) && { startable: true }) });
    }
    this.log("system", "✓ Dependencies installed");
    return undefined;
  }

  /** Waits until an install or build has ended. There is no timeout: on a slow line or computer, it would fail each time. */
  async #exitOf(program: Program, signal: AbortSignal): Promise<ProgramExit> {
    const end = () => this.#tidy(program.end());
    signal.addEventListener("abort", end, { once: true });
    return program.exited.finally(() => signal.removeEventListener("abort", end));
  }

  // Build -----------------------------------------------------------------------------------------------------------

  /**
   * Runs a build command of the project, after installing its packages. Returns the error, or null on success. The project's own server is
   * stopped meanwhile, since both write the same files, and a start waits for the build.
   */
  build(command: BuildCommand): Promise<BuildFailure | null> {
    const building: Promise<BuildFailure | null> = (this.#building ?? Promise.resolve())
      .then(() => this.#build(command))
      .finally(() => {
        if (this.#building === building) this.#building = null;
      });
    this.#building = building;
    return building;
  }

  async #build({ bin, args, env }: BuildCommand): Promise<BuildFailure | null> {
    const wasUp = this.live || this.#starting !== null;
    if (wasUp) await this.stop();
    const before = this.state;
    const signal = this.#takeOver();
    // A static page may need packages only for its build.
    const packages = { packageManager: detectPackageManager(this.dir).name, needsInstall: needsInstall(this.dir) };
    const failed = await this.#prepare({ ...detectProject(this.dir), ...packages }, signal, { byPerson: true });
    const summary = failed || signal.aborted ? null : await this.#runBuild({ bin, args, env }, signal);
    if (signal.aborted) return { stage: "build", summary: "It was stopped." };
    // This start waits for the build, like any other.
    if (wasUp) void this.start();
    if (failed) return { stage: "install", summary: failed.error!.summary };
    this.set({ phase: undefined, error: undefined, ...before });
    return summary === null ? null : { stage: "build", summary };
  }

  async #runBuild({ bin, args, env }: BuildCommand, signal: AbortSignal): Promise<string | null> {
    const line = [bin, ...args].join(" ");
    this.set({ status: "starting", phase: "Building the site" });
    this.log("system", `$ ${line}`);
    const program = startProgram(bin, args, {
      dir: this.dir,
      env: { ...this.#options.env, ...env },
      onRawLine: (stream, text) => this.#log.print(stream, text),
    });
    const { code } = await this.#exitOf(program, signal);
    if (signal.aborted || code === 0) return null;
    const text = program.text();
    const summary = errorLine(stripAnsi(text).split("\n").map(redact)) ?? classifyFailure(text).summary;
    this.log("system", `✗ build failed: ${summary}`);
    return summary;
  }

  // Log and state ---------------------------------------------------------------------------------------------------

  /** Log lines, oldest first. */
  get logs(): readonly RunnerLogEntry[] {
    return this.#log.lines();
  }

  /** Adds lines to the log, without colours and with secrets masked. */
  log(stream: LogStream, text: string) {
    for (const line of text.split(/\r?\n/)) this.#log.print(stream, line);
  }

  set(patch: Partial<RunnerState>): RunnerSnapshot {
    this.state = { ...this.state, ...patch, dir: this.dir, updatedAt: Date.now() };
    const snapshot = this.snapshot();
    this.emit("state", snapshot);
    return snapshot;
  }

  #where() {
    return { dir: this.dir, printed: this.#server?.text() ?? "" };
  }

  /** Deletes the result of an earlier check, which doesn't apply to a failed run. */
  fail(stage: RunStage, text: string, extra: Partial<RunFailure> = {}): RunnerSnapshot {
    const error = runFailure(stage, text, this.#where(), extra);
    this.log("system", `✗ ${stage} failed: ${error.summary}`);
    return this.set({ status: "failed", phase: FAILED_PHASE[stage], verification: undefined, error });
  }
}
