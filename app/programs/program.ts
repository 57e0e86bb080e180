import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { createLineReader } from "../common/line-reader.ts";
import { redact, stripAnsi } from "../common/redact.ts";
import { killTree } from "./kill-tree.ts";
import { killOrphans } from "./orphans.ts";
import { RUN_MARK, type Run, strayMembers } from "./own-processes.ts";
import { endProcesses } from "./processes.ts";

const MAX_TEXT = 200_000;
const LAST_WORDS_MS = 1_000;

export type ProgramExit = { code: number | null };
type OnLine = (stream: "stdout" | "stderr", line: string) => void;

export type Program = {
  /** None when it could not be started. */
  pid: number | undefined;
  /** How its processes are known, and with them the ports that they serve. */
  run: Run;
  /** Settles when the process has ended or could not be started, with its last words read. */
  exited: Promise<ProgramExit>;
  /** What it printed, as far as a report needs it: as it is, so whatever is shown of it passes `redact` first. */
  text: () => string;
  /** Ends it with everything it started, also what runs on after it; whether all of that is known to be gone. */
  end: () => Promise<boolean>;
};

type Options = {
  dir: string;
  env: NodeJS.ProcessEnv;
  /** Hears each line whole, without colours and with secrets masked. */
  onLine?: OnLine;
  /** Hears the same as it was printed: for whoever masks it later, or looks for something in it. */
  onRawLine?: OnLine;
  /** Calls `end`, as long as the program itself runs. */
  signal?: AbortSignal;
  /** How long its processes may take to end by themselves; 0 kills them at once. */
  graceMs?: number;
};

/**
 * Starts a program in a folder, in a process group of its own. The caller ends it, by `end` or the signal. Its arguments must be
 * fixed words or checked names: on Windows a shell reads them.
 */
export function startProgram(bin: string, args: string[], options: Options): Program {
  const { dir, env, onLine, onRawLine, signal, graceMs } = options;
  const windows = process.platform === "win32";
  const startedAt = Date.now();
  const mark = randomUUID();
  const child: ChildProcess = spawn(bin, args, {
    cwd: dir,
    env: { ...env, [RUN_MARK]: mark },
    shell: windows,
    detached: !windows,
    windowsHide: true,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const run = { pid: child.pid ?? 0, mark };

  let text = "";
  const readers = (["stdout", "stderr"] as const).map((stream) => {
    const reader = createLineReader((line) => {
      text += `${line}\n`;
      if (text.length > MAX_TEXT) text = text.slice(-MAX_TEXT / 2);
      onRawLine?.(stream, line);
      onLine?.(stream, redact(stripAnsi(line)));
    });
    child[stream]?.on("data", reader.push);
    return reader;
  });

  let exitedAt = 0;
  const exited = new Promise<ProgramExit>((resolve) => {
    const finish = async (code: number | null, closed: Promise<unknown>) => {
      exitedAt = Date.now();
      // Whatever it left running may hold its output open, so the last words get a moment, not for ever.
      await Promise.race([closed, pause(LAST_WORDS_MS)]);
      for (const reader of readers) reader.end();
      resolve({ code });
    };
    const closed = new Promise((done) => child.once("close", done));
    child.once("exit", (code) => void finish(code, closed));
    child.on("error", ({ message }) => {
      text += `${message}\n`;
      if (!child.pid) void finish(null, Promise.resolve());
    });
  });

  async function endAll(): Promise<boolean> {
    if (!child.pid) return true;
    const strays = strayMembers(run);
    const ended = await killTree(child, { graceMs });
    // Those that left the process group, and what they started meanwhile.
    await endProcesses([...strays, ...strayMembers(run)]);
    // Windows: the shell is gone, and what it had started runs on.
    return ended || (exitedAt > 0 && killOrphans({ pid: child.pid, startedAt, exitedAt }));
  }
  let ending: Promise<boolean> | null = null;
  const end = () => {
    ending ??= endAll();
    return ending;
  };
  if (signal?.aborted) void end();
  signal?.addEventListener("abort", end, { once: true });
  void exited.then(() => signal?.removeEventListener("abort", end));
  return { pid: child.pid, run, exited, text: () => text, end };
}
