/** Runs `gh`, GitHub's command-line client. */
import { execFile } from "node:child_process";

const TIMEOUT = 15_000;
const MAX_OUTPUT = 1_000_000;
/** Disables prompts: nobody could answer them. */
const QUIET = { GH_PROMPT_DISABLED: "1", NO_COLOR: "1", GH_NO_UPDATE_NOTIFIER: "1" };

export type GhResult = {
  code: number;
  /** Whether the program isn't installed. */
  missing: boolean;
  stdout: string;
  stderr: string;
};
type Options = {
  dir?: string;
  timeoutMs?: number;
  env?: NodeJS.ProcessEnv;
  /** Text for standard input. Secrets are passed only here: other processes can read a command line. */
  input?: string;
};

/** Runs a program without a shell. Never rejects: errors are in the result. */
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
    // Ignore EPIPE: the program may exit before it has read its input.
    child.stdin?.on("error", () => {});
    child.stdin?.end(input ?? "");
  });
}

export type RunCommand = typeof runCommand;
