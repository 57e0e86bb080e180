/**
 * Runs the agent's shell commands as child processes of the main process, so that the engine's password and settings are never in their
 * environment. Each permission from `allow` is good for one run. Another local program that answers the engine's permission request
 * therefore starts nothing.
 */
import { delimiter, isAbsolute } from "node:path";
import { boundOutput } from "../../common/bound-output.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import { commandTimeout } from "../../common/commands.ts";
import { stripAnsi } from "../../common/redact.ts";
import { killTree } from "../../programs/kill-tree.ts";
import { createProcessRegistry, GRACE_MS } from "../../programs/process-registry.ts";
import { startProcess } from "../../programs/program.ts";
import { GIT_LIMITS, READ_ONLY_GIT_LIMITS } from "../permissions/git-rules.ts";
import type { CheckedLine } from "../permissions/unasked-commands.ts";
import { shellFor } from "./posix-shell.ts";

export type CommandCall = { session: string; call: string; command: string };
export type CommandRequest = CommandCall & { cwd: string; timeout?: number | undefined };
/** `exit` is null for a command that was stopped, and undefined for one that is still running. */
export type CommandResult = {
  output: string;
  /** The end of the output, as it was shown while the command ran. */
  shown: string;
  exit: number | null | undefined;
  /** The command exceeded the timeout that the agent had set. */
  timedOut?: boolean;
};

/** A running command. */
export type CommandRun = {
  session: string;
  command: string;
  /** The paths that the command writes, including everything below them. Null if it may write anywhere. */
  writes: string[] | null;
  start: number;
  /** Resolves when the command has ended or continues in the background. */
  over: Promise<unknown>;
  /** Whether the command or a background process of it still runs. Windows: only the command, since the check takes a second. */
  hasLeft: () => Promise<boolean>;
};

/**
 * Environment variables that commands don't get: some change what a plain command does (`BASH_ENV`, `GREP_OPTIONS`), others belong to the
 * application.
 */
const BLOCKED_VARIABLES =
  /^(?:OPENCODE_|VELMO_|BASH_FUNC_|GREP_|(?:BASH_ENV|ENV|CDPATH|GLOBIGNORE|SHELLOPTS|BASHOPTS|POSIXLY_CORRECT)$)/;
/** Disables the Gradle daemon: several tasks would share it, so it couldn't be ended with one of them. */
const NO_GRADLE_DAEMON = "-Dorg.gradle.daemon=false";
const STILL_RUNNING =
  "The command is still running and goes on. Run exactly the same command again to wait for its end: it isn't started twice.";
const EARLIER_RUN =
  "This is the result of the run that an earlier call began. It may not include edits made since: run the command again to include them.";
const NO_POSIX_SHELL =
  "Windows’ own shell ran this, which knows no POSIX commands. Git for Windows brings a shell that does: the person gets it at https://git-scm.com/downloads.";
const MAX_KEPT = 4_000_000;
const SHOW_EVERY = 250;
const OUTPUT_FLUSH_MS = 300;

type Collaborators = {
  /** Receives the output so far of a running command. */
  onOutput?: (call: CommandCall, output: string) => void;
  onRun?: (run: CommandRun) => void;
  env?: NodeJS.ProcessEnv;
};

export function createCommands({ onOutput = () => {}, onRun = () => {}, env = envForPrograms() }: Collaborators = {}) {
  const processRegistry = createProcessRegistry();
  /**
   * Allowed calls that haven't run yet. `checked`: the call needed no permission of the person. `waitsFor`: it starts nothing, and only waits
   * for this command.
   */
  const allowed = new Map<string, { checked?: CheckedLine | undefined; waitsFor?: ReturnType<typeof start> }>();
  const keyOf = ({ session, call, command }: CommandCall) => JSON.stringify([session, call, command]);
  /** Commands that continue after their call was answered, until their result was returned. */
  const continued = new Map<string, ReturnType<typeof start>>();
  const continuedKey = ({ session, command, cwd }: Omit<CommandRequest, "call">) => JSON.stringify([session, command, cwd]);
  /** Later turns may run these commands again, as soon as they have ended. */
  function forgetContinued(concerns: (session: string) => boolean) {
    for (const [key, { exited }] of continued) if (concerns(JSON.parse(key)[0])) void exited.then(() => continued.delete(key));
  }

  function environment(isLimited: boolean): NodeJS.ProcessEnv {
    const kept = Object.entries(env).filter(([name]) => !BLOCKED_VARIABLES.test(name));
    const [name, path] = kept.find(([name]) => (process.platform === "win32" ? name.toUpperCase() : name) === "PATH") ?? ["PATH"];
    return {
      ...Object.fromEntries(kept),
      // Only absolute folders: with a relative one, a program in the project folder could replace `ls` (PATH hijacking).
      [name]: (path ?? "").split(delimiter).filter(isAbsolute).join(delimiter),
      ...(isLimited ? READ_ONLY_GIT_LIMITS : GIT_LIMITS),
      GRADLE_OPTS: env.GRADLE_OPTS ? `${env.GRADLE_OPTS} ${NO_GRADLE_DAEMON}` : NO_GRADLE_DAEMON,
    };
  }

  async function run(request: CommandRequest, signal: AbortSignal): Promise<CommandResult> {
    const permission = allowed.get(keyOf(request));
    allowed.delete(keyOf(request));
    if (signal.aborted) return refusal("Stopped before it began.", 130);
    if (!permission) return refusal("This command was not allowed.", 126);
    const { session, command } = request;
    const { checked, waitsFor } = permission;
    const key = continuedKey(request);
    const known = waitsFor ?? continued.get(key);
    const begun = Date.now();
    const started = known ?? start(request, checked?.line);
    const answer = started.answer(request, signal);
    const hasLeft = async () =>
      started.run.exitedAt === null ||
      (process.platform !== "win32" &&
        (await processRegistry.running(new Set([session]))).some((program) => program.run === started.run));
    const over = answer.then(({ exit }) => (exit === undefined ? null : started.exited));
    if (!known) onRun({ session, command, writes: checked?.writes ?? null, start: begun, over, hasLeft });
    const result = await answer;
    if (result.exit === undefined) continued.set(key, started);
    else continued.delete(key);
    return known && result.exit !== undefined ? { ...result, output: `${EARLIER_RUN}\n\n${result.output}` } : result;
  }

  /** `checked`: the line to run in place of the agent's text. Only the person's permission covers programs that Git would start. */
  function start(request: CommandRequest, checked?: string) {
    const { session, command, cwd } = request;
    let call: CommandCall = request;
    const { bin, args, isPosix, ps, ...how } = shellFor(checked ?? command, env);
    const { child, run } = startProcess(bin, args, { dir: cwd, env: environment(checked !== undefined), ...how });
    run.ps = ps;
    let text = "";
    let lastShown = 0;
    const add = (chunk: string) => {
      text += chunk;
      if (text.length > MAX_KEPT) text = text.slice(-MAX_KEPT / 2);
      if (Date.now() - lastShown < SHOW_EVERY) return;
      lastShown = Date.now();
      onOutput(call, outputTail(text));
    };
    for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", add);

    let stopWaiting = () => {};
    const end = () => void killTree([run], { graceMs: GRACE_MS }).then(() => setTimeout(stopWaiting, OUTPUT_FLUSH_MS));
    const exited = new Promise<number | null>((resolve) => {
      // Called after the process tree was killed. A program that the person works in isn't killed, and must not delay the result.
      stopWaiting = () => resolve(null);
      child.once("error", (error) => {
        text += error.message;
        resolve(127);
      });
      // Don't wait for `close` alone: a background process of the command may keep its output open forever.
      child.once("exit", (code) => {
        const done = () => resolve(run.isEnded ? null : code);
        child.once("close", done);
        setTimeout(done, OUTPUT_FLUSH_MS);
      });
    });
    processRegistry.note({ owner: session, label: command, run }, exited);

    /**
     * Waits for the command's end. A command that takes longer than usual continues and is answered without an exit code, unless the agent
     * has set a timeout.
     */
    async function answer(request: CommandRequest, signal: AbortSignal): Promise<CommandResult> {
      call = request;
      const limit = commandTimeout(command, request.timeout);
      let timedOut = false;
      signal.addEventListener("abort", end, { once: true });
      let timer: NodeJS.Timeout | undefined;
      const stopsWaiting = new Promise<null | undefined>((resolve) => {
        // Don't wait for the process after an abort: the engine soon stops listening, while the command may need a moment to end.
        signal.addEventListener("abort", () => resolve(null), { once: true });
        timer = setTimeout(() => {
          timedOut = limit === request.timeout;
          if (timedOut) end();
          else resolve(undefined);
        }, limit);
      });
      const exit = await Promise.race([exited, stopsWaiting]);
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      if (exit === undefined) {
        const output = boundOutput(stripAnsi(text), { limit: 400_000, noun: "output" }).text;
        return { output: `${output}\n\n${STILL_RUNNING}`, shown: outputTail(text), exit };
      }
      const ending = timedOut
        ? `The command was ended after ${Math.round(limit / 1000)} seconds.`
        : exit === null && "Stopped before it finished.";
      if (ending) text += `\n\n${ending}`;
      if (timedOut && run.exitedAt === null) text += " Its window stays open for the person.";
      if (exit && !isPosix) text += `\n\n${NO_POSIX_SHELL}`;
      const output = boundOutput(stripAnsi(text), { limit: 400_000, noun: "output" }).text || "(no output)";
      return { output: exit ? `${output}\n\nExit code ${exit}` : output, shown: outputTail(text), exit, timedOut };
    }
    return { answer, run, exited };
  }

  return {
    /** Allows one run of exactly this command, after the person approved it, or of the line that the tool policy `checked`. */
    allow: (call: CommandCall, checked?: CheckedLine) => void allowed.set(keyOf(call), { checked }),
    /**
     * Allows a call that repeats a continuing command, to wait for its end. Returns false if there is no such command: then the call needs a
     * permission of its own.
     */
    allowWaiting(call: Omit<CommandRequest, "timeout">): boolean {
      const waitsFor = continued.get(continuedKey(call));
      if (waitsFor) allowed.set(keyOf(call), { waitsFor });
      return waitsFor !== undefined;
    },
    run,
    /** Whether commands run in a POSIX shell. False only on Windows without Git. */
    isPosix: () => shellFor("", env).isPosix,
    /**
     * Ends the commands that these sessions started in the current turn, with their background processes. Without `sessions`, ends
     * everything that was ever started.
     */
    async end(sessions?: ReadonlySet<string>) {
      const concerns = (session: string) => !sessions || sessions.has(session);
      for (const key of allowed.keys()) if (concerns(JSON.parse(key)[0])) allowed.delete(key);
      forgetContinued(concerns);
      await processRegistry.end(sessions);
    },
    /** Ends the turn of these sessions. Their background processes continue. */
    leave(sessions: ReadonlySet<string>) {
      forgetContinued((session) => sessions.has(session));
      processRegistry.leave(sessions);
    },
    /** Returns the processes that are still running for these sessions, or for all. */
    running: processRegistry.running,
    /** Ends all processes of these sessions, also background processes of earlier turns. */
    endLeft: (sessions: ReadonlySet<string>) => processRegistry.end(sessions, { evenLeft: true }),
  };
}

export type Commands = ReturnType<typeof createCommands>;

export const refusal = (output: string, exit: number): CommandResult => ({ output, shown: output, exit });

function outputTail(text: string): string {
  const end = stripAnsi(text.slice(-60_000));
  return end.length > 30_000 ? `...\n\n${end.slice(-30_000)}` : end;
}
