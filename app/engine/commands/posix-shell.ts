/** Chooses the shell for the agent's commands, which are written for POSIX. On Windows, Git for Windows provides one. */
import { dirname, join } from "node:path";
import { isFile } from "../../common/file-stats.ts";
import { findProgram } from "../../programs/invocation.ts";

type ShellStart = { bin: string; args: string[]; input?: string; shell?: boolean; isPosix: boolean; ps?: string };

const OPTIONS = ["--noprofile", "--norc", "-c"];
/**
 * On Windows the command is passed through stdin, because bash parses backslashes and quotes of the command line differently. The command's
 * own stdin is `/dev/null`: with a pipe as stdin, `rg` would search the pipe instead of the folder.
 */
const READ_AND_RUN = `read -rd ''; eval "$REPLY" </dev/null`;

/** Returns how to start a command. On Windows without Git, the fallback is the Windows shell. */
export function shellFor(command: string, env: NodeJS.ProcessEnv, platform = process.platform): ShellStart {
  if (platform !== "win32") return { bin: "bash", args: [...OPTIONS, command], isPosix: true };
  const bash = bashOfGit(env);
  if (!bash) return { bin: command, args: [], shell: true, isPosix: false };
  const ps = join(dirname(dirname(bash)), "usr", "bin", "ps.exe");
  return { bin: bash, args: [...OPTIONS, READ_AND_RUN], input: command, shell: false, isPosix: true, ps };
}

/** Returns the path of Git's `bash.exe`. The `bash` on PATH is never used: it belongs to WSL, which has other programs and paths. */
function bashOfGit(env: NodeJS.ProcessEnv): string | null {
  const git = findProgram("git", env, "win32");
  // If Git was installed a moment ago, it isn't on this process's PATH yet.
  const usual = [env.ProgramFiles, env.LOCALAPPDATA && join(env.LOCALAPPDATA, "Programs")];
  const homes = [git && dirname(dirname(git)), ...usual.map((folder) => folder && join(folder, "Git"))];
  return homes.flatMap((home) => (home ? join(home, "bin", "bash.exe") : [])).find(isFile) ?? null;
}
