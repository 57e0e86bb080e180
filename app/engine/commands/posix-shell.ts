/** The shell that runs the agent's commands. They are POSIX everywhere; Windows has no such shell, but Git for Windows brings one. */
import { dirname, join } from "node:path";
import { isFile } from "../../common/file-stats.ts";
import { findProgram } from "../../programs/invocation.ts";

type ShellStart = { bin: string; args: string[]; input?: string; shell?: boolean; isPosix: boolean; ps?: string };

const OPTIONS = ["--noprofile", "--norc", "-c"];
/**
 * On Windows, bash reads the backslashes and quotes of a command line by rules of its own, so the command comes by its input. The
 * command itself has none, as elsewhere: given a pipe, `rg` would search that in place of the folder.
 */
const READ_AND_RUN = `read -rd ''; eval "$REPLY" </dev/null`;

/** What to start for a command. Where Windows has no Git, its own shell does what it can. */
export function shellFor(command: string, env: NodeJS.ProcessEnv, platform = process.platform): ShellStart {
  if (platform !== "win32") return { bin: "bash", args: [...OPTIONS, command], isPosix: true };
  const bash = bashOfGit(env);
  if (!bash) return { bin: command, args: [], shell: true, isPosix: false };
  const ps = join(dirname(dirname(bash)), "usr", "bin", "ps.exe");
  return { bin: bash, args: [...OPTIONS, READ_AND_RUN], input: command, shell: false, isPosix: true, ps };
}

/** Never the `bash` that PATH has: that is a Linux of its own, which sees other programs and folders. */
function bashOfGit(env: NodeJS.ProcessEnv): string | null {
  const git = findProgram("git", env, "win32");
  // Installed a moment ago, it isn't on this application's PATH yet.
  const usual = [env.ProgramFiles, env.LOCALAPPDATA && join(env.LOCALAPPDATA, "Programs")];
  const homes = [git && dirname(dirname(git)), ...usual.map((folder) => folder && join(folder, "Git"))];
  return homes.flatMap((home) => (home ? join(home, "bin", "bash.exe") : [])).find(isFile) ?? null;
}
