/** The tool `exec`: runs a command on a server. */
import { dirname } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { commandsIn } from "../../engine/permissions/shell-parser.ts";
import { callStopped, currentSignal } from "../../tools/call-context.ts";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { RunResult } from "../ssh/ssh-session.ts";
import { gitFolders } from "../staging/command-file-access.ts";
import type { CommandPlace, StagedAccess } from "../staging/staged-access.ts";
import { confirmLooks, confirmPaths } from "./command-paths.ts";
import { NAMES_PROGRAMS, NO_FETCH, namesPrograms } from "./remote-git.ts";
import { type Decision, decideRemoteCommand } from "./remote-policy.ts";
import { forLoginShell, hasShell, MAX_COMMAND_MS } from "./shell-script.ts";
import {
  clipText,
  fail,
  MAX_TEXT,
  numberArg,
  refuseMasks,
  type ToolAnswer,
  type ToolArgs,
  textArg,
  textKind,
  UNTRUSTED,
} from "./tool-answer.ts";

function headingOf({ code, signal, timedOut, stopped, lost, durationMs }: RunResult, seconds: number): string {
  if (stopped) {
    return "Stopped before it finished (the run was stopped). It may still be running on the server: check before running it again.";
  }
  if (timedOut) {
    return `Gave up after ${Math.round(seconds)} s without it finishing. It may still be running on the server (not every server stops a command on request): check before running it again.`;
  }
  if (lost) {
    return "The connection was lost before it finished. It may still be running on the server: check before running it again.";
  }
  return `Exit code ${code ?? `(ended by ${signal ?? "the server"})`}, ${(durationMs / 1_000).toFixed(1)} s.`;
}

/** Default and maximum timeout. */
const LONGEST_SECONDS = MAX_COMMAND_MS / 1_000;

/** Closes stdin: if it is a pipe, programs such as `rg` search it instead of the folder. */
const NO_INPUT = "exec </dev/null";

/**
 * Disables the programs of Git that can be disabled for every repository, and keeps Git from entering submodules, whose settings may name
 * others. This variable is how `git -c` passes settings on, and all versions of Git support it.
 */
const NO_HOOKS = `export GIT_OPTIONAL_LOCKS=0 GIT_CONFIG_PARAMETERS="'core.hooksPath=/dev/null' 'core.fsmonitor=false' \
'diff.ignoreSubmodules=dirty' 'status.submoduleSummary=false' 'fetch.recurseSubmodules=false'"`;

const GIT_APART =
  "Nothing was run. Velmo checks the settings of a repository before Git runs there, and can’t tell from this command which settings Git would read. Run Git in a command of its own, with the repository’s folder as `cwd`.";

const PRINTS = /\b(?:cat|tac|nl|head|tail|sed|awk|sort|less|more|strings)\b/;
const UNNAMED = /[*?\]}](?=['"\s;|&)]|$)|\bxargs\b/;
/** Whether the output may contain a configuration file, even if the command doesn't name one. */
const mayShowSettings = (command: string) =>
  command.split(/[\s'"=]+/).some((word) => textKind(word) === "configuration") || (PRINTS.test(command) && UNNAMED.test(command));

/** Mask before truncating: half a secret wouldn't be recognised. */
function outputOf({ stdout, stderr, truncated }: RunResult, mask: (text: string) => string): string {
  const parts = [
    stdout && `--- stdout ---\n${clipText(mask(stdout))}`,
    stderr && `--- stderr ---\n${clipText(mask(stderr), MAX_TEXT / 4)}`,
    truncated && "(The server printed more than Velmo keeps; the rest was dropped.)",
  ];
  return parts.filter(Boolean).join("\n") || "(no output)";
}

export function createExec(access: StagedAccess) {
  const { ask, activity, clean, cleanFound, connections, isGuarded, placeOf, report, reach } = access;

  /** Returns null if Git may run in the folders of the command, or if the command doesn't run Git. */
  async function decideGit({ host, command, cwd }: CommandPlace): Promise<Result<Decision> | null> {
    const folders = gitFolders(command, cwd);
    if (!folders) return refuse(GIT_APART);
    if (!folders.length) return null;
    const reached = await reach(host);
    const adds = commandsIn(command).some(({ words }) => words.some(({ text }) => text === "add"));
    const asks = reached.ok && (await hasShell(reached.session)) && (await namesPrograms(reached.session, folders, adds));
    return asks ? { ok: true, action: "ask", reason: NAMES_PROGRAMS } : null;
  }

  /** Decides whether a command may run. With "ask before changes" on, the server first resolves the command's paths. */
  async function decide(at: CommandPlace): Promise<Result<Decision | { action: "open" }>> {
    const { host, command, live } = at;
    if (!host.askBeforeChanges) {
      if (live) return { ok: true, action: "ask", reason: live };
      return (isGuarded(host) && (await decideGit(at))) || { ok: true, action: "open" };
    }
    const { workspace = "", cwd = "" } = at as { workspace: string; cwd: string };
    const decision = decideRemoteCommand(command, { workspace, cwd });
    if (decision.action !== "allow") return { ok: true, ...decision };
    if (live) return { ok: true, action: "ask", reason: live };
    const reached = await reach(host);
    if (!reached.ok) return reached;
    const { session } = reached;
    if (!(await hasShell(session))) return { ok: true, ...decision };
    const git = await decideGit(at);
    if (git) return git;
    const paths = await confirmPaths(session, workspace, decision.check);
    const confirmed = paths.ok ? await confirmLooks(session, workspace, decision.looks) : paths;
    return confirmed.ok ? { ok: true, ...decision } : { ok: true, action: "ask", reason: confirmed.error };
  }

  return async function exec(args: ToolArgs): Promise<ToolAnswer> {
    const written = textArg(args.command);
    const masked = refuseMasks(written);
    if (masked) return masked;
    if (!written.trim()) return fail("There is no command to run.");
    const found = await placeOf(args, written);
    if (!found.ok) return fail(found.error);
    const { host, cwd, command, instead } = found;

    const about = { kind: "exec", host, cwd, command };
    const decision = await decide(found);
    if (!decision.ok) return fail(decision.error);
    let decidedBy = decision.action === "open" ? "open" : "rule";
    if (decision.action === "deny") {
      const { reason, instead = "Do not try another way round it." } = decision;
      report({ ...about, decision: "deny", decidedBy, reason });
      return fail(`${reason} ${instead}`);
    }
    if (decision.action === "ask") {
      const { reason } = decision;
      decidedBy = "user";
      const yes = (await ask({ kind: "command", host, cwd: cwd ?? "", command, reason, ...(instead && { instead }) })) === "yes";
      // If the call was cancelled while the prompt was open, a late "yes" has no effect.
      if (!yes || callStopped()) {
        report({ ...about, decision: "refused", decidedBy, reason });
        return fail(`The user did not allow this command on ${host.name}. Do not retry it; carry on without it or ask them.`);
      }
    }

    const seconds = numberArg(args.timeout_seconds, LONGEST_SECONDS, [1, LONGEST_SECONDS]);
    const timeoutMs = seconds * 1_000;
    const failed = (error: string) => {
      report({ ...about, decision: "allowed", decidedBy, error });
      return fail(`Could not run it on ${host.name}: ${error}`);
    };
    const kind = mayShowSettings(command) ? "configuration" : "text";
    const mask = (text: string) => cleanFound(host, text, kind);
    let step: ReturnType<typeof activity.exec> | undefined;
    try {
      const session = await connections.get(host.id);
      if (!(await hasShell(session))) {
        return fail(
          `${host.name} gives this account file access only (SFTP), so commands cannot run on it. Use list, read, write and edit for its files, and tell the user what needs a shell.`,
        );
      }
      step = activity.exec({ host, command, cwd, timeoutMs, mask });
      // The staging copy isn't a Git repository. The limit keeps Git from finding one in a parent folder. The variable also identifies
      // processes that still work in the copy.
      const above = found.site === "copy" && found.workspace && dirname(found.workspace);
      const lines = [
        cwd && `cd -- ${shellQuote(cwd)} || exit 1`,
        NO_INPUT,
        above && `export GIT_CEILING_DIRECTORIES=${shellQuote(above)}`,
        found.first,
        // Git hooks may run only if the person has allowed the command.
        isGuarded(host) && decidedBy !== "user" && NO_HOOKS,
        decidedBy === "rule" && NO_FETCH,
        decision.action === "allow" ? decision.line : command,
      ];
      const run = await session.exec(forLoginShell(session, lines.filter(Boolean).join("\n")), {
        timeoutMs,
        signal: currentSignal(),
        onData: (stream, chunk) => step?.chunk(stream, chunk),
      });
      const { code, timedOut, durationMs } = run;
      step.end(run);
      report({ ...about, decision: "allowed", decidedBy, exitCode: code, timedOut, durationMs });
      const text = clean(host, `${headingOf(run, seconds)}\n${UNTRUSTED}\n${outputOf(run, mask)}`);
      return { text, isError: code !== 0 };
    } catch (error) {
      const { message } = error as Error;
      step?.end({ error: message });
      return failed(message);
    }
  };
}
