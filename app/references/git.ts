/**
 * Runs Git with safe settings: neither a repository nor the person's configuration can make it start other programs or change the content
 * of files.
 */
import { devNull } from "node:os";
import { envForGit, hasGit } from "../git/run-git.ts";
import { startProgram } from "../programs/program.ts";

const SAFE = [
  `core.hooksPath=${devNull}`,
  "core.symlinks=false",
  "core.fsmonitor=false",
  "core.autocrlf=false",
  "core.longpaths=true",
  "core.quotePath=false",
  "submodule.recurse=false",
  "filter.lfs.process=",
  "filter.lfs.smudge=",
  "filter.lfs.required=false",
].flatMap((setting) => ["-c", setting]);

/** Never prompt for credentials, neither in a terminal nor in a window. Print messages in English. */
const GIT_ENV = {
  GIT_TERMINAL_PROMPT: "0",
  GIT_ASKPASS: "",
  SSH_ASKPASS_REQUIRE: "never",
  GCM_INTERACTIVE: "never",
  GIT_LFS_SKIP_SMUDGE: "1",
  LC_ALL: "C",
};
const MAX_TEXT = 1_000_000;

export type GitResult = {
  /** -1 if Git was killed or didn't start. */
  code: number;
  /** Git isn't installed. */
  missing: boolean;
  timedOut: boolean;
  stdout: string;
  stderr: string;
};
type Options = {
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Receives the output line by line instead of `stdout`, without a size limit. */
  onLine?: (line: string) => void;
};

/** Runs Git in an existing folder. Never rejects. After a stop or timeout, it resolves when all child processes have ended. */
export async function execGit(
  args: string[],
  dir: string,
  { timeoutMs = 120_000, signal, onLine }: Options = {},
): Promise<GitResult> {
  if (!hasGit()) return { code: -1, missing: true, timedOut: false, stdout: "", stderr: "" };
  const late = AbortSignal.timeout(timeoutMs);
  const stop = signal ? AbortSignal.any([late, signal]) : late;
  const said = { stdout: "", stderr: "" };
  const { exited, end } = startProgram("git", [...SAFE, ...args], {
    dir,
    // Git must not take a damaged copy for a part of a surrounding repository.
    env: { ...envForGit(), ...GIT_ENV, GIT_CEILING_DIRECTORIES: dir },
    shell: false,
    wholeLines: true,
    signal: stop,
    onRawLine(stream, line) {
      if (stream === "stdout" && onLine) onLine(line);
      else if (said[stream].length < MAX_TEXT) said[stream] += `${line}\n`;
    },
  });
  const { code } = await exited;
  if (stop.aborted) await end();
  return { code: code ?? -1, missing: false, timedOut: late.aborted && code !== 0, ...said };
}
