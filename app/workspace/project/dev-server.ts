import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { createLineReader } from "../../common/line-reader.ts";
import { findLocalUrl } from "./local-url.ts";
import { probe } from "./ports.ts";

const PROBE_EVERY_MS = 700;
const PROBE_LIMIT_MS = 2_000;
/** How long an app under a base path may take to print its own address once a guessed one is not found. */
const NOT_FOUND_GRACE_MS = 3_000;
const MAX_TEXT = 200_000;

export type ServerExit = { code: number | null; exitedAt: number };
export type DevServer = {
  child: ChildProcess;
  startedAt: number;
  /** Settles when the process has ended or could not be started, with its last words read. */
  exited: Promise<ServerExit>;
  /** What it printed, as far as a report needs it. */
  text: () => string;
  /** The first address that answers, with its status; null when the signal ends the search. */
  answer: (signal: AbortSignal) => Promise<{ url: string; status: number } | null>;
};

type Options = {
  dir: string;
  bin: string;
  args: string[];
  port: number;
  env: NodeJS.ProcessEnv;
  onLine: (stream: "stdout" | "stderr", line: string) => void;
};

/** Starts a project's own dev server on the given port. The caller ends it. */
export function startDevServer({ dir, bin, args, port, env, onLine }: Options): DevServer {
  const windows = process.platform === "win32";
  // Without CI: Expo stops watching files when it is set.
  const { CI: _ci, ...own } = env;
  const startedAt = Date.now();
  const child = spawn(bin, args, {
    cwd: dir,
    env: { ...own, PORT: String(port), BROWSER: "none", FORCE_COLOR: "0", EXPO_NO_TELEMETRY: "1" },
    shell: windows,
    detached: !windows,
    windowsHide: true,
    stdio: ["ignore", "pipe", "pipe"],
  });

  let text = "";
  let printed: string | null = null;
  const readers = (["stdout", "stderr"] as const).map((stream) => {
    const reader = createLineReader((line) => {
      onLine(stream, line);
      text += `${line}\n`;
      if (text.length > MAX_TEXT) text = text.slice(-MAX_TEXT / 2);
      const url = printed ? null : findLocalUrl(line);
      // Expo's bundler, not the page.
      if (url && !/:1900[01]/.test(url)) printed = url;
    });
    child[stream].on("data", reader.push);
    return reader;
  });

  const exited = new Promise<ServerExit>((resolve) => {
    const end = async (code: number | null, closed: Promise<unknown>) => {
      const exitedAt = Date.now();
      // Whatever it left running may hold its output open, so the last words get a moment, not for ever.
      await Promise.race([closed, pause(300)]);
      for (const reader of readers) reader.end();
      resolve({ code, exitedAt });
    };
    const closed = new Promise((done) => child.once("close", done));
    child.once("exit", (code) => void end(code, closed));
    child.once("error", ({ message }) => {
      text += `${message}\n`;
      if (!child.pid) void end(null, Promise.resolve());
    });
  });

  async function answer(signal: AbortSignal) {
    const guessed = [`http://127.0.0.1:${port}/`, `http://localhost:${port}/`];
    let notFoundSince = 0;
    // Some servers serve their page in full only at the address that they print, and answer elsewhere a moment before.
    let mayGuess = false;
    while (!signal.aborted) {
      const next = pause(PROBE_EVERY_MS, undefined, { signal }).catch(() => {});
      for (const url of printed ? [printed, ...guessed] : guessed) {
        const status = await probe(url, PROBE_LIMIT_MS);
        if (signal.aborted) return null;
        if (status === 404 && url !== printed) {
          notFoundSince ||= Date.now();
          if (Date.now() - notFoundSince < NOT_FOUND_GRACE_MS) continue;
        }
        if (status < 1 || status >= 500) continue;
        if (mayGuess || url === printed) return { url, status };
        mayGuess = true;
        break;
      }
      await next;
    }
    return null;
  }

  return { child, startedAt, exited, text: () => text, answer };
}
