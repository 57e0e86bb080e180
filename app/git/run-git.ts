/** Runs Git as a child process, without a shell and without terminal prompts. */
import { findProgram } from "../programs/invocation.ts";
import { killTree } from "../programs/kill-tree.ts";
import { startProcess } from "../programs/program.ts";

const TIMEOUT = 60_000;
const MAX_OUTPUT = 20 * 1024 * 1024;
export const TOOK_TOO_LONG = "Git took too long.";

/**
 * Disables prompts in the terminal; credential helpers with their own window still work. English messages, because `failures.ts` matches
 * them.
 */
const GIT_ENV = { GIT_TERMINAL_PROMPT: "0", GIT_ASKPASS: "", LC_ALL: "C", VELMO_NOTHING: "" };
/** Name of an empty environment variable, for `--config-env`. */
export const EMPTY_VARIABLE = "VELMO_NOTHING";
/**
 * Blocks fetching missing objects of a partial clone: Git would run the remote command that the folder's settings name. Older versions of
 * Git support only the second variable.
 */
const NO_FETCH = { GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" };
const READING = ["--no-optional-locks", "-c", "core.fsmonitor=false", "-c", "log.showSignature=false"];
/** Inherited variables that would point commands at another repository than the one in `dir`. */
const REPOSITORY_VARIABLES =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|SHALLOW_FILE|PREFIX)$/i;

/** Returns the shell's environment without the variables in `REPOSITORY_VARIABLES`. */
export const envForGit = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => !REPOSITORY_VARIABLES.test(name)));

export type GitRun = {
  /** Exit code, or -1 if the process was killed or didn't start. */
  code: number;
  /** Whether Git isn't installed. */
  missing: boolean;
  stdout: string;
  /** Error output, followed by the reason if Velmo ended the process. */
  stderr: string;
};
type Options = {
  /** Timeout in ms. Null for commands that write files: interrupted, they leave some files changed and others not. */
  timeoutMs?: number | null;
  /** Timeout in ms without output, in place of `timeoutMs`. */
  quietMs?: number;
  signal?: AbortSignal;
  env?: NodeJS.ProcessEnv;
  /** Text for standard input, for data that is too long for a command line. */
  input?: string;
  /** Whether the process never starts child processes. */
  alone?: boolean;
};

export const hasGit = () => findProgram("git", process.env) !== null;

/** Never rejects: errors are in the result. */
export async function runGit(dir: string, args: string[], options: Options = {}): Promise<GitRun> {
  if (!hasGit()) return { code: -1, missing: true, stdout: "", stderr: "git was not found" };
  const { quietMs, signal, input, alone } = options;
  const limit = quietMs ?? (options.timeoutMs === undefined ? TIMEOUT : options.timeoutMs);
  return new Promise((resolve) => {
    const env = { ...envForGit(), ...GIT_ENV, ...options.env };
    const { child, run } = startProcess("git", args, { dir, env, input, alone, shell: false });
    const said = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    const sizes = { stdout: 0, stderr: 0 };
    let why = "";
    let timer: NodeJS.Timeout | undefined;

    function stop(reason: string) {
      why ||= reason;
      void killTree([run]);
    }
    function watch() {
      clearTimeout(timer);
      // "Operation timed out" is classified as a network error, so only commands with `quietMs`, which wait for a server, use it.
      if (limit !== null) timer = setTimeout(() => stop(quietMs ? "Operation timed out" : TOOK_TOO_LONG), limit);
    }
    const cancel = () => stop("Stopped.");

    for (const stream of ["stdout", "stderr"] as const) {
      child[stream]?.on("data", (chunk: Buffer) => {
        if (quietMs) watch();
        sizes[stream] += chunk.length;
        if (sizes[stream] > MAX_OUTPUT) stop("There is more to read than Velmo takes in.");
        else said[stream].push(chunk);
      });
    }
    watch();
    signal?.addEventListener("abort", cancel, { once: true });
    if (signal?.aborted) cancel();

    let settled = false;
    function settle(code: number | null) {
      if (settled) return;
      settled = true;
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
      const stderr = Buffer.concat(said.stderr).toString();
      resolve({
        code: why ? -1 : (code ?? -1),
        missing: false,
        stdout: Buffer.concat(said.stdout).toString(),
        stderr: [stderr, why].filter(Boolean).join("\n"),
      });
    }
    child.once("error", (error) => {
      why ||= error.message;
      if (!run.pid) settle(null);
    });
    child.once("close", settle);
    // "close" waits until background children of Git have closed the output. Settle 1 s after "exit" at the latest.
    child.once("exit", (code) => setTimeout(() => settle(code), 1_000).unref());
  });
}

/**
 * Runs a read-only command. It takes no lock on the index and runs no program that the repository's settings name: the folder may be an
 * untrusted download.
 */
export const readGit = (dir: string, args: string[], input?: string) =>
  runGit(dir, [...READING, ...args], { env: NO_FETCH, input, alone: true });
