import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { createLineReader } from "../common/line-reader.ts";
import { redact, stripAnsi } from "../common/redact.ts";
import { killTree } from "./kill-tree.ts";
import type { Run } from "./process-descendants.ts";
import { newMark, withMark } from "./process-marker.ts";
import type { Patience } from "./processes.ts";

const MAX_TEXT = 200_000;
const LAST_WORDS_MS = 1_000;

type Place = {
  dir: string;
  env: NodeJS.ProcessEnv;
  /** All that it is told; without it, it has no input. */
  input?: string;
  /** For what `invocation` says how to start: elsewhere Windows' shell finds the program and reads the arguments. */
  shell?: boolean;
  /** It starts no other programs, so it needs no mark by which they stay known; a process less has to begin for it. */
  alone?: boolean;
};

/**
 * Starts a process in a group of its own, for whoever reads its output by themselves; `killTree` ends the run. On Windows a shell
 * reads the arguments.
 */
export function startProcess(
  bin: string,
  args: string[],
  { dir, env, input, shell, alone }: Place,
): { child: ChildProcess; run: Run } {
  const windows = process.platform === "win32";
  const mark = newMark();
  const run: Run = { pid: 0, mark, startedAt: Date.now(), exitedAt: null };
  const marked = alone ? { bin, args } : withMark(mark, bin, args, { dir, env });
  const child: ChildProcess = spawn(marked.bin, marked.args, {
    cwd: dir,
    env,
    shell: shell ?? windows,
    detached: !windows,
    windowsHide: true,
    stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
  });
  // It may end without having read all.
  child.stdin?.on("error", () => {}).end(input);
  run.pid = child.pid ?? 0;
  child.once("exit", () => {
    run.exitedAt = Date.now();
  });
  return { child, run };
}

export type ProgramExit = { code: number | null };
type OnLine = (stream: "stdout" | "stderr", line: string) => void;

export type Program = {
  run: Run;
  /** Settles when the process has ended or could not be started, with its last words read. */
  exited: Promise<ProgramExit>;
  /** What it printed, as far as a report needs it: as it is, so whatever is shown of it passes `redact` first. */
  text: () => string;
  /** Ends it with everything it started, also what runs on after it; whether all of that is known to be gone. */
  end: () => Promise<boolean>;
};

type Options = Place &
  Patience & {
    /** Hears each line whole, without colours and with secrets masked. */
    onLine?: OnLine;
    /** Hears the same as it was printed: for whoever masks it later, or looks for something in it. */
    onRawLine?: OnLine;
    /** A line is heard once its end has come, however long the program pauses in it. */
    wholeLines?: boolean;
    /** Calls `end`, as long as the program itself runs. */
    signal?: AbortSignal;
  };

/**
 * Starts a program in a folder, in a process group of its own. The caller ends it, by `end` or the signal. Its arguments must be
 * fixed words or checked names: on Windows a shell reads them.
 */
export function startProgram(bin: string, args: string[], options: Options): Program {
  const { onLine, onRawLine, wholeLines, signal, graceMs } = options;
  const { child, run } = startProcess(bin, args, options);

  let text = "";
  const readers = (["stdout", "stderr"] as const).map((stream) => {
    const take = (line: string) => {
      text += `${line}\n`;
      if (text.length > MAX_TEXT) text = text.slice(-MAX_TEXT / 2);
      onRawLine?.(stream, line);
      onLine?.(stream, redact(stripAnsi(line)));
    };
    const reader = createLineReader(take, { wholeLines });
    child[stream]?.on("data", reader.push);
    return reader;
  });

  const exited = new Promise<ProgramExit>((resolve) => {
    const finish = async (code: number | null, closed: Promise<unknown>) => {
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

  let ending: Promise<boolean> | null = null;
  const end = () => {
    ending ??= killTree([run], { graceMs });
    return ending;
  };
  if (signal?.aborted) void end();
  signal?.addEventListener("abort", end, { once: true });
  void exited.then(() => signal?.removeEventListener("abort", end));
  return { run, exited, text: () => text, end };
}
