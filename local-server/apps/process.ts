import { type ChildProcess, execFile, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import { type IncomingMessage, type RequestOptions, request } from "node:http";
import { createRequire } from "node:module";
import type { Socket } from "node:net";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { deserialize, RpcTarget } from "capnweb";
import { isRecord } from "../../app/common/is-record.ts";
import { createLineReader } from "../../app/common/line-reader.ts";
import { rpcMessageProblem } from "../../app/common/rpc-message-check.ts";
import type { ConsoleLogEntry } from "../../server-api/index.ts";
import { serveClient } from "../client-sessions.ts";
import { countJsonParts, EACH_PART } from "../json-parts.ts";
import { addMemory, takeNextTurn } from "../memory-quota.ts";
import { PublicError } from "../public-error.ts";
import { sessionLibrary } from "../session-library.ts";
import type { StorageLimit, StorageQuota } from "../storage-quota.ts";
import { WebSocket } from "../web-socket.ts";
import ENTRY from "./entry.js?raw";
import HOST from "./host.js?raw";

/** The RPC methods of the program around an app, in `host.js`. */
type HostMethods = {
  ping(): void;
  open(modules: Record<string, string>, callConnection: CallConnection): void;
  starts(): void;
  call(name: string, values: unknown[], isVisitor: boolean, limit: StorageLimit): Promise<unknown>;
  run(code: string, say: (line: string) => void, readAttached: ReadAttached, limit: StorageLimit): string | null;
};
/** The text of a large result, which is read in pieces. The last piece is empty. */
type Pieces = Disposable & { next(): Promise<unknown> };
/** Returns a file attached to the chat, by its name. */
type ReadAttached = (name: string) => string | Uint8Array;
/** Calls a method of one of the app's connections. */
export type CallConnection = (name: string, method: string, input: unknown) => Promise<unknown>;
export type AppProcesses = ReturnType<typeof createAppProcesses>;
export type AppProcess = Awaited<ReturnType<AppProcesses["start"]>>;

type Start = {
  /** The app's workspace, whose owner's storage quota applies. */
  workspaceId: string;
  /** The folder with the app's data. */
  folder: string;
  /** The app's server-side modules by name. `server.js` is the main one. */
  modules: Record<string, string>;
  log: (entry: ConsoleLogEntry) => void;
  callConnection: CallConnection;
};

const CONFIG = `using Workerd = import "/workerd/workerd.capnp";
const config :Workerd.Config = (
  services = [
    (name = "app", worker = (
      modules = [
        (name = "host.js", esModule = embed "host.js"),
        (name = "capnweb.js", esModule = embed "capnweb.js"),
        (name = "capnweb.txt", text = embed "capnweb.js"),
        (name = "entry.txt", text = embed "entry.js")],
      compatibilityDate = "2026-11-01",
      durableObjectNamespaces = [(className = "Host", uniqueKey = "app", enableSql = true, preventEviction = true)],
      durableObjectStorage = (localDisk = "data"),
      bindings = [
        (name = "HOST", durableObjectNamespace = "Host"),
        (name = "LOADER", workerLoader = ()),
        (name = "KEY", fromEnvironment = "VELMO_APP_KEY")])),
    (name = "data", disk = (writable = true)),
    (name = "internet", network = (allow = []))],
  sockets = [(name = "http", address = "127.0.0.1:0", http = (), service = "app")],
  logging = (structuredLogging = true),
  v8Flags = ["--max-old-space-size=256"]);
`;
/**
 * Shell script that limits the process's memory and the size of its files, and kills it when this server ends or closes the pipe.
 * Otherwise an old process could still write data while its successor is running. The memory limit of 1.5 GB leaves space for several
 * copies of a 30 MB response, whose letters take two bytes each if it contains one emoji or typographic apostrophe.
 */
const GUARD = `trap "" XFSZ; ulimit -f "$1"; shift; ulimit -d 1500000 2>/dev/null; exec 4<&0; "$@" </dev/null 4<&- & p=$!
{ read -r _ <&4; kill -9 $p; } >/dev/null 2>&1 & wait $p`;
const LEVELS = ["debug", "info", "log", "warn", "error"] as const;
const START_LIMIT = { ms: 15_000, reason: "The app didn’t start in time. Try again." };
const RUN_LIMIT = { ms: 120_000, reason: "The code ran for two minutes without an end, so the app was started anew." };
/** After this many seconds without data from it, the app's process is ended if it was busy for half of that time. */
const SILENT_SECONDS = 10;
const MAX_LINES_A_SECOND = 200;
const MAX_LINE = 2_000;
/** Maximum bytes of a message. A larger one would close the connection to the process, and end the app for all users. */
const MAX_BYTES = 30 * 1024 * 1024;
/** Maximum characters of a result as text, which is longer than the result itself: lists and escaped characters need more space. */
const MAX_RESULT = 64 * 1024 * 1024;
/** Maximum strings, arrays and records in a large result, such as 300,000 records with three fields. Processing more would block the server. */
const MAX_PARTS = 3_000_000;
const TOO_MUCH = "That is too much for one call: an app takes at most 30 MB at once.";
const TOO_MANY = "That has too many entries for one call. Use several calls.";
/** The runtime's error for values above 32 MB, where all letters of a text take two bytes if one of them isn't in Latin-1. */
const RUNTIME_LIMIT = /Serialized RPC arguments or return values are limited to .* bytes\./;
const TOO_WIDE = TOO_MUCH.replace(".", ", or 16 MB if the text contains emoji or signs such as “’”.");

const require = createRequire(import.meta.url);

/** The path of `workerd` for this platform, or null. */
function findProgram(): string | null {
  const system = process.platform === "win32" ? "windows" : process.platform;
  const name = `@cloudflare/workerd-${system}-${process.arch === "x64" ? "64" : process.arch}`;
  try {
    const program = join(
      dirname(require.resolve(`${name}/package.json`)),
      "bin",
      `workerd${process.platform === "win32" ? ".exe" : ""}`,
    );
    return existsSync(program) ? program : null;
  } catch {
    return null;
  }
}

/** Starts apps. Each runs in a sandbox: its own process, without access to the network and to files. */
export function createAppProcesses(
  folder: string,
  quota: Pick<StorageQuota, "limitsOf" | "maxFileBytes">,
  program = findProgram(),
) {
  const missing = program
    ? null
    : `Apps can’t run on this computer: the program “workerd” isn’t there for ${process.platform} on ${process.arch}. Everything else works.`;
  let prepared = false;
  function prepare() {
    if (prepared) return;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(join(folder, "config.capnp"), CONFIG);
    writeFileSync(join(folder, "host.js"), HOST);
    writeFileSync(join(folder, "entry.js"), ENTRY);
    copyFileSync(sessionLibrary("index-workers.js"), join(folder, "capnweb.js"));
    prepared = true;
  }

  async function start({ workspaceId, folder: data, modules, log, callConnection }: Start) {
    if (!program) throw new PublicError(missing!);
    prepare();
    mkdirSync(data, { recursive: true, mode: 0o700 });
    const key = randomBytes(24).toString("hex");
    const command = [
      program,
      "serve",
      "--experimental",
      "--verbose",
      `--directory-path=data=${data}`,
      join(folder, "config.capnp"),
    ];
    const limitFor = quota.limitsOf(workspaceId);
    const fileBlocks = String(Math.ceil(quota.maxFileBytes() / 512));
    const guarded = process.platform === "win32" ? command : ["/bin/sh", "-c", GUARD, "sh", fileBlocks, ...command];
    const child = spawn(guarded[0]!, guarded.slice(1), {
      env: { VELMO_APP_KEY: key, ...(process.env.SystemRoot && { SystemRoot: process.env.SystemRoot }) },
      stdio: ["pipe", "pipe", "pipe"],
      windowsHide: true,
    });
    const life = new ProcessLifecycle(child);
    try {
      const port = await life.orEnd(readOutput(child, life, log), START_LIMIT);
      const headers = { "x-velmo-key": key };
      const socket = new WebSocket(`ws://127.0.0.1:${port}/`, { headers, perMessageDeflate: false });
      life.follow(socket);
      const [{ socket: line }] = (await life.orEnd(once(socket, "upgrade"))) as [IncomingMessage];
      rejectLargeMessages(socket);
      batchWrites(socket, line);
      const options = { replaceUnsafe: (message: string) => refusalOf(message, TOO_MANY) };
      const host = serveClient(socket, line, `apps of ${workspaceId}`, new Refusals(), options) as unknown as HostMethods;
      life.watch(async () => host.ping());
      await life.orEnd(host.open(modules, callConnection));
      return {
        /** Resolves with the reason when the process has ended. */
        ended: life.ended,
        /** Calls a method of the app. For visitors of its website, methods that the app restricts to its workspace fail. */
        async call(name: string, values: unknown[], isVisitor = false): Promise<unknown> {
          try {
            const result = host.call(name, values, isVisitor, limitFor(isVisitor));
            return await life.orEnd(result.then((result) => readResult(socket, result)));
          } catch (error) {
            // Errors thrown by the app are meant for the caller.
            throw error instanceof PublicError
              ? error
              : Object.assign(new PublicError(messageOf(error)), { name: (error as Error).name });
          }
        },
        /** Sends a request without a body to the app's own `fetch`. The response is streamed, and is aborted if the process ends. */
        fetch: (asked: Pick<RequestOptions, "method" | "path" | "signal"> & { headers: Record<string, string> }) =>
          life.orEnd(
            new Promise<IncomingMessage>((resolve, reject) => {
              const sent = request({ ...asked, host: "127.0.0.1", port, headers: { ...asked.headers, ...headers } }, resolve);
              sent.on("error", reject).end();
            }),
          ),
        /** The error that prevents the creation of the app's object, or null. */
        async starts(): Promise<string | null> {
          try {
            await life.orEnd(host.starts());
            return null;
          } catch (error) {
            return messageOf(error);
          }
        },
        /** Runs code with the app's object as `brimlo`. Returns the error message, or null. */
        async run(code: string, say: (line: string) => void, readAttached: ReadAttached): Promise<string | null> {
          try {
            const problem = await life.orEnd(host.run(code, say, readAttached, limitFor(false)), RUN_LIMIT);
            return problem && messageOf(problem);
          } catch (error) {
            if (error instanceof PublicError) throw error;
            return messageOf(error);
          }
        },
        end: life.end,
      };
    } catch (error) {
      void life.end();
      throw error;
    }
  }

  return { missing, start };
}

/** Returns the processor time that the children of a process have used. Without `ps`, as on Windows, all time counts. */
async function processorSeconds(pid: number): Promise<number> {
  const listed = await promisify(execFile)("ps", ["-A", "-o", "ppid=,time="]).catch(() => null);
  if (!listed) return performance.now() / 1_000;
  // The time is "12:34:56" on Linux and "34:56.78" on macOS.
  const times = [...listed.stdout.matchAll(/^\s*(\d+)\s+(\S+)$/gm)].filter(([, parent]) => Number(parent) === pid);
  return times.reduce((sum, [, , time]) => sum + time!.split(/[-:]/).reduce((total, part) => total * 60 + Number(part), 0), 0);
}

/** The lifecycle of a process, and the reason why it ended. */
class ProcessLifecycle {
  #child: ChildProcess;
  #reason = "";
  #timer: NodeJS.Timeout | undefined;
  #isOver = false;
  #socket: WebSocket | null = null;
  /** Number of seconds since the process has sent anything. */
  #silent = 0;
  /** Callbacks of pending calls, called with the reason when the process ends. */
  #waiting = new Set<(reason: string) => void>();
  readonly ended: Promise<string>;
  constructor(child: ChildProcess) {
    this.#child = child;
    child.stdin!.on("error", () => {});
    this.ended = new Promise((resolve) => {
      const over = () => {
        this.#isOver = true;
        clearInterval(this.#timer);
        child.stdin!.end();
        this.explain("The app’s program ended unexpectedly. It starts again with the next call.");
        for (const fail of [...this.#waiting]) fail(this.#reason);
        resolve(this.#reason);
      };
      child.once("exit", over);
      child.once("error", over);
    });
  }

  /** Whether the connection to the process is closed. All pending calls are lost then. */
  isBroken = () => this.#socket !== null && this.#socket.readyState > WebSocket.OPEN;
  follow(socket: WebSocket) {
    this.#socket = socket.on("error", () => {});
    socket.once("upgrade", ({ socket: line }) =>
      line.on("data", () => {
        this.#silent = 0;
      }),
    );
    socket.once("close", () => void this.end());
  }
  /** Records the reason for the end. The first one counts. */
  explain(reason: string) {
    this.#reason ||= reason;
  }
  end = (reason?: string) => {
    if (reason) this.explain(reason);
    // The guard script kills the process when the pipe closes. Windows has no guard script, so kill the process directly.
    this.#child.stdin!.end();
    if (process.platform === "win32") this.#child.kill("SIGKILL");
    return this.ended;
  };
  /** Resolves with the work's result, or rejects with the reason if the process ends first. After `limit.ms`, ends the process. */
  orEnd<Result>(work: PromiseLike<Result> | Result, limit?: { ms: number; reason: string }): Promise<Awaited<Result>> {
    return new Promise((resolve, reject) => {
      if (this.#isOver) {
        // Prevents an unhandled rejection.
        Promise.resolve(work).catch(() => {});
        return reject(new PublicError(this.#reason));
      }
      const timer = limit && setTimeout(() => this.end(limit.reason), limit.ms);
      const over = () => {
        clearTimeout(timer);
        return this.#waiting.delete(fail);
      };
      const fail = (reason: string) => over() && reject(new PublicError(reason));
      this.#waiting.add(fail);
      Promise.resolve(work).then(
        (result) => over() && resolve(result),
        (error) => {
          // The connection closes before the process's exit event arrives, which has the reason. So wait for that.
          if (!this.isBroken() && over()) reject(error);
        },
      );
    });
  }
  /**
   * Ends the process if it uses processor time without sending anything, not even replies to pings. A busy computer may only be holding the
   * process up.
   */
  watch(ping: () => Promise<void>) {
    let usedBefore = 0;
    this.#timer = setInterval(async () => {
      // While the server has paused reading, it gets no reply from the process.
      if (this.#socket?.isPaused) this.#silent = 0;
      // Count intervals, don't compare times: the computer may have been asleep.
      if (this.#silent++ === 0) ping().catch(() => {});
      else if (this.#silent === 2) usedBefore = await processorSeconds(this.#child.pid!);
      else if (this.#silent > SILENT_SECONDS) {
        const used = (await processorSeconds(this.#child.pid!)) - usedBefore;
        if (this.#silent > SILENT_SECONDS && used >= SILENT_SECONDS / 2)
          void this.end("The app stopped answering for 10 seconds and was ended. There may be an endless loop in its code.");
      }
    }, 1_000);
    this.#timer.unref();
  }
}

/** Reads the output of the process for as long as it runs. Resolves with its port once it is ready. */
function readOutput(child: ChildProcess, life: ProcessLifecycle, log: Start["log"]): Promise<number> {
  let lines = 0;
  function tell(entry: ConsoleLogEntry) {
    if (++lines <= MAX_LINES_A_SECOND) log(entry);
    if (lines > 1) return;
    setTimeout(() => {
      const dropped = lines - MAX_LINES_A_SECOND;
      lines = 0;
      if (dropped > 0) log({ level: "warn", message: [`${dropped} more lines were dropped: the app logs too much.`] });
    }, 1_000).unref();
  }
  return new Promise((resolve) => {
    for (const stream of [child.stdout!, child.stderr!]) {
      const reader = createLineReader((line) => {
        const { level, message, source } = parse(line);
        const port = /^Listening on \S*?:(\d+)$/.exec(message.trim())?.[1];
        if (port) return resolve(Number(port));
        if (/heap out of memory|heap limit|memory limit/i.test(message))
          life.explain("The app used too much memory and was ended.");
        const thrown = /stack = ([\s\S]*)/.exec(message)?.[1];
        if (!source) tell({ level, message: [cut(message)] });
        else if (thrown) tell({ level: "error", message: [cut(thrown)] });
      });
      stream.on("data", reader.push).on("end", reader.end);
    }
  });
}

/**
 * Returns the result's value. Reads a large result in pieces, and releases them: until then, the app starts no new calls. Other results have no
 * wrapper, which would slow down short calls.
 */
async function readResult(socket: WebSocket, result: unknown): Promise<unknown> {
  // Pieces are an RPC stub, which is a function. The app's own data may have a field of this name.
  if (!isRecord(result) || typeof result["velmo:pieces"] !== "function") return result;
  const pieces = result["velmo:pieces"] as unknown as Pieces;
  let text = "";
  let held = 0;
  try {
    for (let piece = await pieces.next(); piece; piece = await pieces.next()) {
      if (typeof piece !== "string") throw new PublicError("The app’s result can’t be read.");
      text += piece;
      held += piece.length + EACH_PART;
      addMemory(socket, piece.length + EACH_PART);
      if (text.length > MAX_RESULT) throw new PublicError(TOO_MUCH);
    }
    await takeNextTurn(socket, pieces);
    if (countJsonParts(text, MAX_PARTS) > MAX_PARTS) throw new PublicError(TOO_MANY);
    await takeNextTurn(socket, pieces);
    if (rpcMessageProblem(["resolve", 0, JSON.parse(text)], MAX_PARTS)) throw new PublicError(TOO_MANY);
    await takeNextTurn(socket, pieces);
    const value = deserialize(text);
    await takeNextTurn(socket, pieces);
    return value;
  } finally {
    addMemory(socket, -held);
    pieces[Symbol.dispose]();
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error)).replace(RUNTIME_LIMIT, TOO_WIDE);

/** The server's main object in the RPC session with the app's process. */
class Refusals extends RpcTarget {
  /** Called in place of a call that was too large to process. */
  refuse(reason: string) {
    throw new PublicError(reason);
  }
}
/** Returns the message that replaces one that is too large. The call that it belongs to fails. */
function refusalOf(message: string, reason: string): string {
  const [, kind, id] = /^\["(\w+)",(-?\d*)/.exec(message)!;
  return JSON.stringify(id ? ["reject", Number(id), ["error", "Error", reason]] : [kind, ["pipeline", 0, ["refuse"], [reason]]]);
}
/** Replaces outgoing messages above the size limit with an error. */
function rejectLargeMessages(socket: WebSocket) {
  const send = socket.send.bind(socket) as (message: string) => void;
  socket.send = (message: string) => send(Buffer.byteLength(message) <= MAX_BYTES ? message : refusalOf(message, TOO_MUCH));
}

/**
 * Corks the socket, so that all messages of one event loop turn are sent in one write. The write is the most expensive part of a short
 * call.
 */
function batchWrites(socket: WebSocket, line: Socket) {
  const send = socket.send.bind(socket) as (message: string) => void;
  socket.send = (message: string) => {
    if (!line.writableCorked) {
      line.cork();
      process.nextTick(() => line.uncork());
    }
    send(message);
  };
}

const cut = (text: string) => (text.length > MAX_LINE ? `${text.slice(0, MAX_LINE)}…` : text);

/** Parses a log line of the process. Lines logged by the app have no `source`. */
function parse(line: string): { level: ConsoleLogEntry["level"]; message: string; source?: string } {
  const levelOf = (name: unknown) => LEVELS.find((level) => level === name) ?? "log";
  try {
    const { level, message, source } = JSON.parse(line);
    return { level: levelOf(level), message: String(message), source };
  } catch {
    // The record was truncated because it is too long, or it is the runtime's last output before a crash.
    const [, level, message] = /^\{"timestamp":\d+,"level":"(\w+)","message":"([\s\S]*)/.exec(line) ?? [];
    return message === undefined ? { level: "error", message: line, source: "engine" } : { level: levelOf(level), message };
  }
}
