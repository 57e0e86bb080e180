import { execFile } from "node:child_process";
import { invocation } from "../../programs/invocation.ts";

export type RunOptions = { env?: NodeJS.ProcessEnv; cwd?: string; timeoutMs?: number; encoding?: BufferEncoding };
export type Output = { stdout: string; stderr: string };
export type Run = (program: string, args: string[], options?: RunOptions) => Promise<Output>;

const MAX_OUTPUT = 16 * 1024 * 1024;

/** A tool that ended with a failure: it ran, and its output says why. */
export class ToolFailure extends Error {
  readonly output: Output;
  /** Null when it did not end by itself. */
  readonly code: number | null;

  constructor(message: string, output: Output, code: number | null) {
    super(message);
    this.output = output;
    this.code = code;
  }
}

const lastLines = (text: string) => text.trim().split(/\r?\n/).slice(-3).join(" ").trim();

/** Runs one of the tools that make and read signatures, and gives what it printed. */
export const run: Run = (program, args, { env = process.env, cwd, timeoutMs = 120_000, encoding = "utf8" } = {}) => {
  // Java takes a path with letters beyond ASCII only under a locale that knows them.
  const place = process.platform === "linux" ? { ...env, LC_ALL: "C.UTF-8" } : env;
  const { command, args: words, shell } = invocation(program, args, { env: place });
  return new Promise((resolve, reject) => {
    execFile(
      command,
      words,
      { env: place, cwd, shell, encoding, timeout: timeoutMs, maxBuffer: MAX_OUTPUT, windowsHide: true },
      (error, stdout, stderr) => {
        if (!error) return resolve({ stdout, stderr });
        if (error.code === "ENOENT") return reject(new Error(`${program} was not found.`));
        const code = typeof error.code === "number" ? error.code : null;
        const message = lastLines(stderr) || lastLines(stdout) || error.message;
        reject(new ToolFailure(message, { stdout, stderr }, code));
      },
    );
  });
};
