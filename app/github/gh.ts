/** Runs `gh`, GitHub's own client for the command line. */
import { execFile } from "node:child_process";

const TIMEOUT = 15_000;
const MAX_OUTPUT = 1_000_000;
/** It never waits for somebody at a terminal. */
const QUIET = { GH_PROMPT_DISABLED: "1", NO_COLOR: "1", GH_NO_UPDATE_NOTIFIER: "1" };

export type GhResult = {
  code: number;
  /** The program isn't installed. */
  missing: boolean;
  stdout: string;
  stderr: string;
};
type Options = {
  dir?: string;
  timeoutMs?: number;
  env?: NodeJS.ProcessEnv;
  /** For the program's standard input. Secrets go in only this way: other programs can read a command line. */
  input?: string;
};

/** Starts a program directly, without a shell. Never fails: whatever happened is in the answer. */
export function runCommand(file: string, args: string[], { dir, timeoutMs = TIMEOUT, env, input }: Options = {}) {
  return new Promise<GhResult>((resolve) => {
    const options = {
      cwd: dir,
      timeout: timeoutMs,
      maxBuffer: MAX_OUTPUT,
      windowsHide: true,
      env: { ...process.env, ...env, ...QUIET },
    };
    const child = execFile(file, args, options, (error, stdout, stderr) => {
      const code = error?.code ?? (error ? 1 : 0);
      resolve({ code: typeof code === "number" ? code : 1, missing: code === "ENOENT", stdout, stderr });
    });
    // It may end before it has read anything.
    child.stdin?.on("error", () => {});
    child.stdin?.end(input ?? "");
  });
}

export type RunCommand = typeof runCommand;
