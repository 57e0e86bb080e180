/** Runs shell scripts on a server. Separates their output from what the account's start-up files print. */
import { randomBytes } from "node:crypto";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { RunOptions, SshSession } from "../ssh/ssh-session.ts";

export type Account = Pick<SshSession, "exec" | "sftp">;
export type ScriptRun = {
  /** Exit code; null after a timeout or without a response. */
  code: number | null;
  bytes: Buffer;
  text: string;
  /** Output on stderr. */
  error: string;
  /** Whether the output is complete. */
  whole: boolean;
  /** Whether the script was started. */
  began: boolean;
};

const START_UP = 50_000;
/** Maximum duration of the agent's commands. Above it, the server is asked to end the command, which may leave a migration or copy incomplete. */
export const MAX_COMMAND_MS = 1_800_000;

/** Runs a script with `sh`, whatever the account's login shell is. `args` are "$1" and following. */
export async function runScript(
  session: Account,
  script: string,
  args: readonly unknown[] = [],
  { maxBytes = 20_000, ...options }: RunOptions = {},
): Promise<ScriptRun> {
  const mark = `velmo-${randomBytes(8).toString("hex")}\n`;
  const marked = `printf '${mark.trim()}\\n'; printf '${mark.trim()}\\n' >&2; ${script}`;
  const run = await session.exec(await scriptCommand(session, marked, args), { ...options, maxBytes: maxBytes + START_UP });
  const begin = run.stdoutBuffer.indexOf(mark);
  const bytes = begin < 0 ? Buffer.alloc(0) : run.stdoutBuffer.subarray(begin + mark.length);
  return {
    code: run.code,
    bytes: bytes.subarray(0, maxBytes),
    text: bytes.toString("utf8", 0, maxBytes),
    error: (run.stderr.split(mark)[1] ?? "").trim(),
    whole: run.code !== null && !run.truncated && bytes.length <= maxBytes,
    began: begin >= 0,
  };
}

/** Shell access of an account. "small": without the GNU tools that file changes need, such as BusyBox. */
type Shell = "full" | "small" | "none";
/** Connections whose login shell is `fish`, and those with `csh` or `tcsh`. */
const inFish = new WeakSet<Account>();
const inCsh = new WeakSet<Account>();
const shells = new WeakMap<Account, Shell>();
const NO_COMMANDS = /administratively prohibited|exec request|unable to exec/i;
/** Must be one line without "!", because the login shell is still unknown. */
const TOOLS = "echo $SHELL; realpath -mz / > /dev/null 2>&1 && find / -maxdepth 0 -printf x > /dev/null 2>&1 && echo full";

/** Detects the shell once per connection. Only a definite result is cached. */
async function shellOf(session: Account): Promise<Shell> {
  const known = shells.get(session);
  if (known) return known;
  let shell: Shell = "none";
  try {
    const { began, code, text } = await runScript(session, TOOLS, [], { timeoutMs: 15_000 });
    if (!began && code === null) throw new Error("The server did not answer in time.");
    if (began) shell = /^full$/m.test(text) ? "full" : "small";
    if (/^\S*\/fish\n/.test(text)) inFish.add(session);
    if (/^\S*\/(?:bsd-)?t?csh\n/.test(text)) inCsh.add(session);
  } catch (error) {
    if (!NO_COMMANDS.test((error as Error).message)) throw error;
  }
  if (shell !== "full") {
    const sftp = await session.sftp().catch((error: Error) => (shell === "none" ? Promise.reject(error) : null));
    // Without SFTP there is no alternative, so use the shell anyway.
    if (!sftp) shell = "full";
    sftp?.end();
  }
  shells.set(session, shell);
  return shell;
}

/** Whether the account can run commands. Some have SFTP access only. */
export const hasShell = async (session: Account): Promise<boolean> => (await shellOf(session)) !== "none";
/** Whether the account can run commands, and the server has GNU tools. */
export const hasGnuTools = async (session: Account): Promise<boolean> => (await shellOf(session)) === "full";

/** Escapes line breaks and "!", which `csh` and `tcsh` interpret even inside single quotes. */
const escapeForCsh = (command: string) => command.replace(/[\n!]/g, "\\$&");

/** Returns the command that runs a script with `sh`. `args` are "$1" and following. */
export async function scriptCommand(session: Account, script: string, args: readonly unknown[]): Promise<string> {
  const command = `sh -c ${[script, "sh", ...args].map(shellQuote).join(" ")}`;
  if (!/[\n!]/.test(command)) return command;
  // If the shell can't be detected, the script itself fails with the reason.
  await shellOf(session).catch(() => {});
  return inCsh.has(session) ? escapeForCsh(command) : command;
}

/**
 * Returns the command for a POSIX shell, which the agent writes for. `fish` and `csh` have other rules for quotes, backslashes and variables,
 * so that the command could do something else than was approved. Call `hasShell` first.
 */
export function forLoginShell(session: Account, command: string): string {
  if (inFish.has(session)) return `exec sh -c '${command.replace(/[\\']/g, "\\$&")}'`;
  return inCsh.has(session) ? `exec sh -c ${escapeForCsh(shellQuote(command))}` : command;
}
