/** Runs Git on this computer: directly, never through a shell, and without ever waiting for words in a terminal. */
import { findProgram } from "../programs/invocation.ts";
import { killTree } from "../programs/kill-tree.ts";
import { startProcess } from "../programs/program.ts";

const TIMEOUT = 60_000;
const MAX_OUTPUT = 20 * 1024 * 1024;
export const TOOK_TOO_LONG = "Git took too long.";

/** Helpers with a window of their own may still ask for a password. Messages are in English, since failures are known by them. */
const GIT_ENV = { GIT_TERMINAL_PROMPT: "0", GIT_ASKPASS: "", LC_ALL: "C", VELMO_NOTHING: "" };
/** An empty variable, for settings that take their text from one. */
export const NOTHING = "VELMO_NOTHING";
/** What a folder lacks is not fetched: for that, Git would start whatever the folder names as its remote. Older ones heed the second alone. */
const OFFLINE = { GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" };
const READING = ["--no-optional-locks", "-c", "core.fsmonitor=false", "-c", "log.showSignature=false"];
/** These would lead every command to another repository than the one it names. */
const ELSEWHERE =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|SHALLOW_FILE|PREFIX)$/i;

/** The shell's environment, for Git in the folder where it is started. */
export const envForGit = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => !ELSEWHERE.test(name)));

export type GitRun = {
  /** -1 when it didn't end by itself. */
  code: number;
  /** Git isn't installed. */
  missing: boolean;
  stdout: string;
  /** What the program said, or else why it didn't run. */
  stderr: string;
};
type Options = {
  /** Null leaves it all the time it needs: what is cut off while it writes files leaves them half changed. */
  timeoutMs?: number | null;
  /** It may take as long as it likes, but not without a word for this long. */
  quietMs?: number;
  signal?: AbortSignal;
  env?: NodeJS.ProcessEnv;
  /** What it is told by its standard input, where a command line has too little room. */
  input?: string;
  /** It starts no other programs. */
  alone?: boolean;
};

export const hasGit = () => findProgram("git", process.env) !== null;

/** Never fails: whatever happened is in the answer. */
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
      // Only who waits for a server hears of the connection.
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
    // What it left running in the background may hold its output open.
    child.once("exit", (code) => setTimeout(() => settle(code), 1_000).unref());
  });
}

/** Only looks. It takes no lock from whoever works there, and starts nothing that the folder names, which may have been downloaded. */
export const readGit = (dir: string, args: string[], input?: string) =>
  runGit(dir, [...READING, ...args], { env: OFFLINE, input, alone: true });
