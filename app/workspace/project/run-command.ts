import { type ChildProcess, spawn } from "node:child_process";
import { boundOutput } from "../../common/bound-output.ts";
import { commandTimeout, needsWindowsShell } from "../../common/commands.ts";
import { killTree } from "../../common/kill-tree.ts";
import { createLineReader } from "../../common/line-reader.ts";
import { appendOutput, collectedOutput, type OutputBuffer, outputBuffer } from "./output-buffer.ts";

export type ExecOptions = { timeoutMs?: number; env?: NodeJS.ProcessEnv; signal?: AbortSignal };
export type ExecResult = {
  /** -1 when the program could not be started or was ended. */
  code: number;
  /** Both streams in the order they arrived. */
  output: string;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  cancelled: boolean;
};
export type RunningCommand = {
  finished: Promise<ExecResult>;
  /** Ends the command and everything it started; its output then says why. */
  end: (reason: string) => Promise<unknown>;
};

type Collaborators = { cwd: string; onLine: (stream: "stdout" | "stderr", line: string) => void };

/** Starts a command that ends by itself. Its arguments must be fixed words or checked names: on Windows a shell reads them. */
export function runCommand(bin: string, args: string[], options: ExecOptions, { cwd, onLine }: Collaborators): RunningCommand {
  const limit = commandTimeout([bin, ...args].join(" "), options.timeoutMs);
  const windows = process.platform === "win32";
  const buffers = { output: outputBuffer(), stdout: outputBuffer(), stderr: outputBuffer() };
  const notes: string[] = [];
  let timedOut = false;
  let child: ChildProcess;
  try {
    child = spawn(bin, args, {
      cwd,
      env: options.env,
      shell: windows && needsWindowsShell(bin),
      detached: !windows,
      windowsHide: true,
      stdio: ["ignore", "pipe", "pipe"],
    });
  } catch (error) {
    return { finished: Promise.resolve(notStarted((error as Error).message)), end: async () => {} };
  }

  let ended = false;
  const end = (reason: string) => {
    ended = true;
    notes.push(reason);
    return killTree(child);
  };
  const finished = new Promise<ExecResult>((resolve) => {
    const timer = setTimeout(() => {
      timedOut = true;
      void end(`Timed out after ${Math.round(limit / 1000)}s.`);
    }, limit);
    const abort = () => void end("Cancelled before the command finished.");
    options.signal?.addEventListener("abort", abort, { once: true });
    if (options.signal?.aborted) abort();

    const readers = (["stdout", "stderr"] as const).map((stream) => {
      const reader = createLineReader((line) => onLine(stream, line));
      child[stream]?.on("data", (chunk: Buffer) => {
        appendOutput(buffers[stream], chunk);
        appendOutput(buffers.output, chunk);
        reader.push(chunk);
      });
      return reader;
    });
    child.once("error", ({ message }) => notes.push(message));
    // What a command leaves running may hold its output open for good.
    child.once("exit", (code) => setTimeout(finish, 2_000, code));
    child.once("close", finish);
    function finish(code: number | null) {
      clearTimeout(timer);
      options.signal?.removeEventListener("abort", abort);
      for (const reader of readers) reader.end();
      for (const note of notes) for (const buffer of [buffers.stderr, buffers.output]) appendOutput(buffer, `\n${note}`);
      const text = (buffer: OutputBuffer) => boundOutput(collectedOutput(buffer), { limit: 200_512 }).text;
      resolve({
        // Some programs, npm among them, may call it a success when they are ended.
        code: code === null || code < 0 || (ended && code === 0) ? -1 : code,
        output: text(buffers.output),
        stdout: text(buffers.stdout),
        stderr: text(buffers.stderr),
        timedOut,
        cancelled: options.signal?.aborted ?? false,
      });
    }
  });
  return { finished, end };
}

const notStarted = (message: string): ExecResult => ({
  code: -1,
  output: message,
  stdout: "",
  stderr: message,
  timedOut: false,
  cancelled: false,
});
