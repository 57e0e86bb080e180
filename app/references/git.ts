/** Runs Git so that nothing in a repository, and no setting of the person's, makes it start another program or change a file's text. */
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

/** It never asks for credentials, neither in a terminal nor in a window, and its messages are in English. */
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
  /** -1 when it didn't end by itself. */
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
  /** Hears the output line by line in place of `stdout`, however long it is. */
  onLine?: (line: string) => void;
};

/** Runs Git in a folder that exists. Never fails; when it is stopped, everything that it started is gone before this ends. */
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
    // A damaged copy must not be taken for a part of a repository that lies around it.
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
