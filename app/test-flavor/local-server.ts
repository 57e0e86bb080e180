import { type ChildProcess, spawn } from "node:child_process";
import { appendFileSync, closeSync, existsSync, mkdirSync, openSync, renameSync, statSync, truncateSync } from "node:fs";
import { dirname, join } from "node:path";

/** Size in bytes above which the next start begins a new log. The previous log stays in the same folder. */
const MAX_LOG_BYTES = 5 * 1024 * 1024;

type Settings = {
  /** Folder of the built server, with its start script `run.js`. */
  dir: string;
  port: number;
  dataDir: string;
  logFile: string;
  admins: string[];
  getOpenRouterKey: () => string | null;
  /** Whether the server should restart after it ended unexpectedly. */
  isWanted: () => boolean;
  startTimeout?: number;
  stopGrace?: number;
  /** Delays in ms before each restart after an unexpected end. The last one is used for all further restarts. */
  pauses?: number[];
};

/** Uptime in ms after which the backoff is reset. */
const STEADY = 60_000;

/**
 * Runs the product's server on this computer as a child process. Only one start runs at a time, and a stop waits for it. After an
 * unexpected end the server restarts with growing delays.
 */
export function createLocalServer(settings: Settings) {
  const { dir, port, dataDir, logFile, admins, getOpenRouterKey, isWanted, startTimeout = 120_000, stopGrace = 5_000 } = settings;
  const { pauses = [0, 1_000, 2_000, 5_000, 10_000, 30_000] } = settings;
  const address = `http://127.0.0.1:${port}`;
  let child: ChildProcess | null = null;
  let starting: Promise<{ url: string }> | null = null;
  let ends = 0;
  let comingBack: NodeJS.Timeout | undefined;
  let damagedFile: string | null = null;

  function openLog(): number {
    mkdirSync(dirname(logFile), { recursive: true });
    if (existsSync(logFile) && statSync(logFile).size > MAX_LOG_BYTES) {
      try {
        renameSync(logFile, `${logFile}.old`);
      } catch {
        // On Windows, a program that reads the log may lock it.
        truncateSync(logFile);
      }
    }
    appendFileSync(logFile, `\n--- ${new Date().toISOString()} starting Velmo Test server on 127.0.0.1:${port}\n`);
    return openSync(logFile, "a");
  }

  async function launch(): Promise<{ url: string }> {
    const script = join(dir, "run.js");
    if (!existsSync(script)) throw new Error(`The built-in server is missing from this build (${script}).`);
    const log = openLog();
    const started = spawn(process.execPath, [script], {
      cwd: dir,
      env: { ...process.env, ELECTRON_RUN_AS_NODE: "1", VELMO_LOCAL_SERVER: "1" },
      stdio: ["ignore", log, log, "ipc"],
      windowsHide: true,
    });
    closeSync(log);
    // A server that hangs would otherwise block its port after the application has ended.
    const abandon = () => started.kill("SIGKILL");
    process.once("exit", abandon);
    started.once("exit", () => process.off("exit", abandon));
    const ended = new Promise<never>((_resolve, reject) => {
      started.once("error", reject);
      started.once("exit", (code) => reject(new Error(`The built-in server stopped while starting (exit code ${code}).`)));
    });
    const answered = new Promise<{ url: string }>((resolve, reject) => {
      started.on("message", (message: { type?: string; url?: string; message?: string; damagedFile?: string | null }) => {
        damagedFile = message.damagedFile ?? damagedFile;
        if (message.type === "ready") resolve({ url: message.url ?? address });
        if (message.type === "error") reject(new Error(message.message));
      });
    });
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      const seconds = Math.round(startTimeout / 1000);
      timer = setTimeout(() => reject(new Error(`The built-in server did not start within ${seconds} seconds.`)), startTimeout);
    });
    started.send({ type: "start", port, dataDir, admins, openrouterKey: getOpenRouterKey() }, () => {});
    try {
      const ready = await Promise.race([answered, ended, late]);
      child = started;
      const since = Date.now();
      started.once("exit", () => {
        if (child !== started) return;
        child = null;
        if (Date.now() - since > STEADY) ends = 0;
        comeBack();
      });
      return ready;
    } catch (error) {
      started.kill("SIGKILL");
      throw error;
    } finally {
      clearTimeout(timer);
      ended.catch(() => {});
    }
  }

  function comeBack() {
    if (!isWanted()) return;
    const pause = pauses[Math.min(ends++, pauses.length - 1)]!;
    console.warn(`[velmo] the built-in server ended unasked; starting it again in ${pause / 1000} seconds`);
    comingBack = setTimeout(() => {
      if (!isWanted()) return;
      start().catch((error) => {
        console.error("[velmo] the built-in server did not come back:", error);
        comeBack();
      });
    }, pause);
  }

  function start(): Promise<{ url: string }> {
    clearTimeout(comingBack);
    if (child) return Promise.resolve({ url: address });
    starting ??= launch().finally(() => {
      starting = null;
    });
    return starting;
  }

  async function stop(grace = stopGrace) {
    clearTimeout(comingBack);
    await starting?.catch(() => {});
    const running = child;
    child = null;
    if (!running || running.exitCode !== null || running.signalCode !== null) return;
    const gone = new Promise<void>((resolve) => running.once("exit", () => resolve()));
    running.send({ type: "stop" }, (error) => {
      if (error) running.kill("SIGKILL");
    });
    const timer = setTimeout(() => running.kill("SIGKILL"), grace);
    await gone;
    clearTimeout(timer);
  }

  return {
    start,
    stop,
    async restart() {
      await stop();
      return start();
    },
    running: () => child !== null,
    /** Returns the path of a damaged database, once. */
    takeDamagedFile() {
      const file = damagedFile;
      damagedFile = null;
      return file;
    },
    url: address,
  };
}
