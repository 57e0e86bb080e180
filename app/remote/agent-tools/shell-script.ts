/** Runs a script on a server and tells what it printed from what the account's start-up files print before it. */
import { randomBytes } from "node:crypto";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { RunOptions, SshSession } from "../ssh/ssh-session.ts";

export type Account = Pick<SshSession, "exec" | "sftp">;
export type ScriptRun = {
  /** Null when it didn't end in time, or without a word. */
  code: number | null;
  bytes: Buffer;
  text: string;
  /** What it said of its trouble. */
  error: string;
  /** Whether all of it arrived. */
  whole: boolean;
  /** Whether the script was run at all. */
  began: boolean;
};

const START_UP = 50_000;

/** The script is for a POSIX shell, whichever the account signs in with, and finds `args` in "$1" and the following. */
export async function runScript(
  session: Account,
  script: string,
  args: readonly unknown[] = [],
  { maxBytes = 20_000, ...options }: RunOptions = {},
): Promise<ScriptRun> {
  const mark = `velmo-${randomBytes(8).toString("hex")}\n`;
  const words = [`printf '${mark.trim()}\\n'; printf '${mark.trim()}\\n' >&2\n${script}`, "sh", ...args].map(shellQuote);
  const run = await session.exec(`sh -c ${words.join(" ")}`, { ...options, maxBytes: maxBytes + START_UP });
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

/** "small": it lacks the GNU tools that files are changed with, as BusyBox does. */
type Shell = "full" | "small" | "none";
const shells = new WeakMap<Account, Shell>();
const NO_COMMANDS = /administratively prohibited|exec request|unable to exec/i;
const TOOLS = "realpath -mz / > /dev/null 2>&1 && find / -maxdepth 0 -printf x > /dev/null 2>&1 && echo full";

/** Asked once for each connection, and only a clear answer is kept. */
async function shellOf(session: Account): Promise<Shell> {
  const known = shells.get(session);
  if (known) return known;
  let shell: Shell = "none";
  try {
    const { began, code, text } = await runScript(session, TOOLS, [], { timeoutMs: 15_000 });
    if (!began && code === null) throw new Error("The server did not answer in time.");
    if (began) shell = text.includes("full") ? "full" : "small";
  } catch (error) {
    if (!NO_COMMANDS.test((error as Error).message)) throw error;
  }
  if (shell !== "full") {
    const sftp = await session.sftp().catch((error: Error) => (shell === "none" ? Promise.reject(error) : null));
    // Without it, the small tools have to do.
    if (!sftp) shell = "full";
    sftp?.end();
  }
  shells.set(session, shell);
  return shell;
}

/** Whether an account runs commands; some only keep files. */
export const hasShell = async (session: Account): Promise<boolean> => (await shellOf(session)) !== "none";
/** Whether it has the tools of any common Linux as well. */
export const hasGnuTools = async (session: Account): Promise<boolean> => (await shellOf(session)) === "full";
