import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { createLineReader } from "../common/line-reader.ts";
import { redact, stripAnsi } from "../common/redact.ts";
import { killTree } from "./kill-tree.ts";
import type { Run } from "./process-descendants.ts";
import { newMark, withMark } from "./process-marker.ts";
import type { KillOptions } from "./processes.ts";

/** Number of characters of output that are kept from its beginning, which often has the first error, and at least from its end. */
const MAX_START = 50_000;
const MIN_END = 100_000;
const OUTPUT_GRACE_MS = 1_000;

type Place = {
  dir: string;
  env: NodeJS.ProcessEnv;
  /** Written to stdin, which is then closed. Without it, stdin is empty. */
  input?: string;
  /**
   * Run in a shell. Pass `Invocation.shell` if the command comes from `invocation`. The default is true on Windows, where the shell finds
   * batch files.
   */
  shell?: boolean;
  /** The program starts no other programs: skip the process marker, which needs an extra process. */
  alone?: boolean;
};

/**
 * Starts a process in its own process group. For callers that read its output themselves; kill the run with `killTree`. On Windows, a shell
 * parses the arguments.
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
  // Ignore EPIPE: the program may exit before it has read all input.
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
  /** Resolves when the process has exited or failed to start, after its last output was read. */
  exited: Promise<ProgramExit>;
  /** The output. If it's long, a part in the middle is missing. Not masked: pass it through `redact` before showing or logging it. */
  text: () => string;
  /** Kills the program with all descendants, including background processes. Resolves with whether all of them have exited. */
  end: () => Promise<boolean>;
};

type Options = Place &
  KillOptions & {
    /** Called for each line, without ANSI colours and with secrets masked. */
    onLine?: OnLine;
    /** Called for each line as printed, with colours and secrets. */
    onRawLine?: OnLine;
    /** Wait for the end of each line. By default, a line is also emitted when the program pauses within it, as for a prompt. */
    wholeLines?: boolean;
    /** Kills the program and its descendants. Has no effect after the program has exited. */
    signal?: AbortSignal;
  };

/**
 * Starts a program in its own process group. The caller must end it, with `end` or `signal`. Pass only constant or validated arguments: on
 * Windows a shell parses them, which allows command injection.
 */
export function startProgram(bin: string, args: string[], options: Options): Program {
  const { onLine, onRawLine, wholeLines, signal, graceMs } = options;
  const { child, run } = startProcess(bin, args, options);

  let first = "";
  let last = "";
  let isCut = false;
  const add = (line: string) => {
    if (!last && first.length + line.length < MAX_START) first += `${line}\n`;
    else last += `${line}\n`;
    if (last.length <= 2 * MIN_END) return;
    const from = last.length - MIN_END;
    // Cut at the end of a line: half a secret wouldn't be masked.
    const nextLine = last.indexOf("\n", from) + 1;
    last = last.slice(nextLine < last.length ? nextLine : from);
    isCut = true;
  };
  const readers = (["stdout", "stderr"] as const).map((stream) => {
    const take = (line: string) => {
      add(line);
      onRawLine?.(stream, line);
      onLine?.(stream, redact(stripAnsi(line)));
    };
    const reader = createLineReader(take, { wholeLines });
    child[stream]?.on("data", reader.push);
    return reader;
  });

  const exited = new Promise<ProgramExit>((resolve) => {
    const finish = async (code: number | null, closed: Promise<unknown>) => {
      // Background processes may keep the output open, so wait at most `OUTPUT_GRACE_MS` for the rest.
      await Promise.race([closed, pause(OUTPUT_GRACE_MS)]);
      for (const reader of readers) reader.end();
      resolve({ code });
    };
    const closed = new Promise((done) => child.once("close", done));
    child.once("exit", (code) => void finish(code, closed));
    child.on("error", ({ message }) => {
      add(message);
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
  return { run, exited, text: () => `${first}${isCut ? "[…]\n" : ""}${last}`, end };
}
