/**
 * Runs the agent's shell commands, as children of the shell's own process: the engine's password and settings are never in
 * their environment. A command runs once, and only after Velmo itself let it pass; whoever else answers the engine's question
 * starts nothing.
 */
import { delimiter, isAbsolute } from "node:path";
import { boundOutput } from "../../common/bound-output.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import { commandTimeout } from "../../common/commands.ts";
import { stripAnsi } from "../../common/redact.ts";
import { killTree } from "../../programs/kill-tree.ts";
import { createProcessRegistry, GRACE_MS } from "../../programs/process-registry.ts";
import { startProcess } from "../../programs/program.ts";
import { GIT_LIMITS } from "../permissions/git-rules.ts";
import { shellFor } from "./posix-shell.ts";

export type CommandCall = { session: string; call: string; command: string };
export type CommandRequest = CommandCall & { cwd: string; timeout?: number | undefined };
/** `exit` is null for a command that was ended. */
export type CommandResult = {
  output: string;
  /** The end of it, as it was shown while the command ran. */
  shown: string;
  exit: number | null;
  /** It ran for longer than it may. */
  timedOut?: boolean;
};

/** A command at work. */
export type CommandRun = {
  session: string;
  command: string;
  /** All that it changes, with whatever lies in it; null for one that may change anything. */
  writes: string[] | null;
  start: number;
  over: Promise<unknown>;
  /** Whether something that it left in the background still runs. On Windows nobody asks: that takes a second each time. */
  hasLeft: () => Promise<boolean>;
};

/** Settings that would change what a plain command means, and whatever belongs to the application. */
const NOT_FOR_COMMANDS =
  /^(?:OPENCODE_|VELMO_|BASH_FUNC_|GREP_|(?:BASH_ENV|ENV|CDPATH|GLOBIGNORE|SHELLOPTS|BASHOPTS|POSIXLY_CORRECT)$)/;
/** A build server that several tasks share could not be ended with one of them. */
const OWN_BUILDS = "-Dorg.gradle.daemon=false";
const NO_POSIX_SHELL =
  "Windows’ own shell ran this, which knows no POSIX commands. Git for Windows brings a shell that does: the person gets it at https://git-scm.com/downloads.";
const MAX_KEPT = 4_000_000;
const SHOW_EVERY = 250;
const LAST_WORDS_MS = 300;

type Collaborators = {
  /** Told what a running command printed so far. */
  onOutput?: (call: CommandCall, output: string) => void;
  onRun?: (run: CommandRun) => void;
  env?: NodeJS.ProcessEnv;
};

export function createCommands({ onOutput = () => {}, onRun = () => {}, env = envForPrograms() }: Collaborators = {}) {
  const book = createProcessRegistry();
  /** Each with all that it changes, where that is known. */
  const allowed = new Map<string, string[] | null>();
  const keyOf = ({ session, call, command }: CommandCall) => JSON.stringify([session, call, command]);

  function environment(): NodeJS.ProcessEnv {
    const kept = Object.entries(env).filter(([name]) => !NOT_FOR_COMMANDS.test(name));
    const [name, path] = kept.find(([name]) => (process.platform === "win32" ? name.toUpperCase() : name) === "PATH") ?? ["PATH"];
    return {
      ...Object.fromEntries(kept),
      // A program in the project's folder is none that the agent may mean by "ls".
      [name]: (path ?? "").split(delimiter).filter(isAbsolute).join(delimiter),
      ...GIT_LIMITS,
      GRADLE_OPTS: env.GRADLE_OPTS ? `${env.GRADLE_OPTS} ${OWN_BUILDS}` : OWN_BUILDS,
    };
  }

  async function run(request: CommandRequest, signal: AbortSignal): Promise<CommandResult> {
    const writes = allowed.get(keyOf(request));
    allowed.delete(keyOf(request));
    if (signal.aborted) return refusal("Stopped before it began.", 130);
    if (writes === undefined) return refusal("This command was not allowed.", 126);
    const start = Date.now();
    const { result, over, run } = runNow(request, signal);
    const hasLeft = async () =>
      process.platform !== "win32" && (await book.running(new Set([request.session]))).some((program) => program.run === run);
    onRun({ session: request.session, command: request.command, writes, start, over, hasLeft });
    return result;
  }

  function runNow(request: CommandRequest, signal: AbortSignal) {
    const { session, command, cwd } = request;
    const { bin, args, isPosix, ps, ...how } = shellFor(command, env);
    const { child, run } = startProcess(bin, args, { dir: cwd, env: environment(), ...how });
    run.ps = ps;
    let text = "";
    let lastShown = 0;
    const add = (chunk: string) => {
      text += chunk;
      if (text.length > MAX_KEPT) text = text.slice(-MAX_KEPT / 2);
      if (Date.now() - lastShown < SHOW_EVERY) return;
      lastShown = Date.now();
      onOutput(request, latest(text));
    };
    for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", add);

    const limit = commandTimeout(command, request.timeout);
    let timedOut = false;
    let waitNoMore = () => {};
    const end = () => void killTree([run], { graceMs: GRACE_MS }).then(() => setTimeout(waitNoMore, LAST_WORDS_MS));
    signal.addEventListener("abort", end, { once: true });
    const timer = setTimeout(() => {
      timedOut = true;
      end();
    }, limit);
    const exited = new Promise<number | null>((resolve) => {
      // A program that the person works in goes on after its end.
      waitNoMore = () => resolve(null);
      child.once("error", (error) => {
        text += error.message;
        resolve(127);
      });
      // What it left in the background may hold its output open for good.
      child.once("exit", (code) => {
        const done = () => resolve(run.isEnded ? null : code);
        child.once("close", done);
        setTimeout(done, LAST_WORDS_MS);
      });
    });
    book.note({ owner: session, label: command, run }, exited);
    const over = exited.then((exit) => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      return exit;
    });
    // The engine soon stops listening to a call that it has called off, while the command may take a moment to end.
    const calledOff = new Promise<null>((resolve) => signal.addEventListener("abort", () => resolve(null), { once: true }));

    async function answer(): Promise<CommandResult> {
      const exit = await Promise.race([over, calledOff]);
      const ending = timedOut
        ? `The command was ended after ${Math.round(limit / 1000)} seconds.`
        : exit === null && "Stopped before it finished.";
      if (ending) text += `\n\n${ending}`;
      if (timedOut && run.exitedAt === null) text += " Its window stays open for the person.";
      if (exit && !isPosix) text += `\n\n${NO_POSIX_SHELL}`;
      const output = boundOutput(stripAnsi(text), { limit: 400_000, noun: "output" }).text || "(no output)";
      return { output: exit ? `${output}\n\nExit code ${exit}` : output, shown: latest(text), exit, timedOut };
    }
    return { result: answer(), over, run };
  }

  return {
    /** The person, or Velmo for them, let this very command pass. */
    allow: (call: CommandCall, writes: string[] | null = null) => void allowed.set(keyOf(call), writes),
    run,
    /** Whether commands run in a POSIX shell, as everywhere but on Windows without Git. */
    isPosix: () => shellFor("", env).isPosix,
    /** Ends the commands of these sessions' turn, or all there ever were, with everything that they left in the background. */
    async end(sessions?: ReadonlySet<string>) {
      const concerns = (session: string) => !sessions || sessions.has(session);
      for (const key of allowed.keys()) if (concerns(JSON.parse(key)[0])) allowed.delete(key);
      await book.end(sessions);
    },
    /** The turn of these sessions is over: what it left in the background runs on. */
    leave: book.leave,
    /** What commands of these sessions, or all, left running. */
    running: book.running,
    /** Ends that too. */
    endLeft: (sessions: ReadonlySet<string>) => book.end(sessions, { evenLeft: true }),
  };
}

export type Commands = ReturnType<typeof createCommands>;

export const refusal = (output: string, exit: number): CommandResult => ({ output, shown: output, exit });

function latest(text: string): string {
  const end = stripAnsi(text.slice(-60_000));
  return end.length > 30_000 ? `...\n\n${end.slice(-30_000)}` : end;
}
