import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { createLineReader } from "../../common/line-reader.ts";

const MAX_TEXT = 200_000;
const LAST_WORDS_MS = 1_000;

export type ProgramExit = { code: number | null; exitedAt: number };
export type Program = {
  child: ChildProcess;
  startedAt: number;
  /** Settles when the process has ended or could not be started, with its last words read. */
  exited: Promise<ProgramExit>;
  /** What it printed, as far as a report needs it. */
  text: () => string;
};

type Options = { dir: string; env: NodeJS.ProcessEnv; onLine: (stream: "stdout" | "stderr", line: string) => void };

/**
 * Starts a program in a project's folder, in a process group of its own. The caller ends it. Its arguments must be fixed words or
 * checked names: on Windows a shell reads them.
 */
export function startProgram(bin: string, args: string[], { dir, env, onLine }: Options): Program {
  const windows = process.platform === "win32";
  const startedAt = Date.now();
  const child: ChildProcess = spawn(bin, args, {
    cwd: dir,
    env,
    shell: windows,
    detached: !windows,
    windowsHide: true,
    stdio: ["ignore", "pipe", "pipe"],
  });

  let text = "";
  const readers = (["stdout", "stderr"] as const).map((stream) => {
    const reader = createLineReader((line) => {
      text += `${line}\n`;
      if (text.length > MAX_TEXT) text = text.slice(-MAX_TEXT / 2);
      onLine(stream, line);
    });
    child[stream]?.on("data", reader.push);
    return reader;
  });

  const exited = new Promise<ProgramExit>((resolve) => {
    const end = async (code: number | null, closed: Promise<unknown>) => {
      const exitedAt = Date.now();
      // Whatever it left running may hold its output open, so the last words get a moment, not for ever.
      await Promise.race([closed, pause(LAST_WORDS_MS)]);
      for (const reader of readers) reader.end();
      resolve({ code, exitedAt });
    };
    const closed = new Promise((done) => child.once("close", done));
    child.once("exit", (code) => void end(code, closed));
    child.on("error", ({ message }) => {
      text += `${message}\n`;
      if (!child.pid) void end(null, Promise.resolve());
    });
  });
  return { child, startedAt, exited, text: () => text };
}
