import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { showsSecrets } from "../../engine/permissions/git-rules.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { git } from "./remote-git.ts";
import type { GitLook, PathToCheck } from "./remote-policy.ts";
import { readQuestion } from "./server-access.ts";
import { type Account, runScript } from "./shell-script.ts";

const MAX_PATHS = 200;
/** Exit code of `SCRIPT` for a path such as `link/..`. */
const LEAVES_LINK = 4;

const SCRIPT = `realpath -mz -- "$1" /tmp || exit 3
shift
for name; do
  case $name/ in
    */../*) [ "$(realpath -m -- "$name")" = "$(realpath -Lm -- "$name")" ] || exit ${LEAVES_LINK} ;;
  esac
  realpath -mz -- "$name" || exit 3
done`;

/** Returns an error if the paths can't be checked or are outside the approved folder. The person is then asked. */
export async function confirmPaths(session: Account, workspace: string, paths: readonly PathToCheck[]): Promise<Result> {
  if (paths.length > MAX_PATHS) return refuse("It names more paths than Velmo checks before running a command unasked.");
  const args = [workspace, ...paths.map(({ path }) => path)];
  const run = await runScript(session, SCRIPT, args, { timeoutMs: 20_000, maxBytes: 200_000 });
  if (run.code === LEAVES_LINK) {
    return refuse("A path in it goes up from where a link leads, and so to another place than it seems.");
  }
  const [folder = "", temporary = "", ...found] = run.text.split("\0").slice(0, -1);
  if (run.code !== 0 || !run.whole || !folder.startsWith("/") || found.length !== paths.length) {
    return refuse("The server could not check where the command’s paths lead (it needs GNU coreutils `realpath`).");
  }
  for (const [index, { path: name, use }] of paths.entries()) {
    const real = found[index]!;
    if (![folder, temporary].some((place) => isInsideRemoteDir(real, place)) && real !== "/dev/null") {
      return refuse(`A path in it leads outside the approved folder (to ${real}), through a link or the folder it runs in.`);
    }
    if (use === "list") continue;
    const why = readQuestion({ folder: workspace, file: name }, { folder, file: real });
    if (why) return refuse(why);
  }
  return { ok: true };
}

/**
 * Succeeds if the repository of a folder ($1) is inside the approved folder ($2), and contains all its files and objects. Links and
 * alternates could lead to those of other projects.
 */
const IS_SELF_CONTAINED = `folder=$(cd -- "$2" && pwd -P) && cd -- "$1" && cd -- "$(git rev-parse --git-dir)" || exit
case $(pwd -P) in "$folder"/*) ;; *) exit 1 ;; esac
[ ! -e commondir ] && [ ! -e objects/info/alternates ] && [ -z "$(find . -type l | head -n 1)" ]`;

/** Checks that Git commands show no content of other projects or of files with secrets, including earlier versions. */
export async function confirmLooks(session: Account, workspace: string, looks: readonly GitLook[]): Promise<Result> {
  for (const cwd of new Set(looks.map((look) => look.cwd))) {
    const own = await runScript(session, IS_SELF_CONTAINED, [cwd, workspace], { timeoutMs: 20_000 });
    if (own.code !== 0) return refuse("It may show files of another project, to which this repository leads.");
  }
  for (const { words, cwd } of looks) {
    const repository = {
      exists: async (path: string) => (await runScript(session, 'cd -- "$1" && [ -e "$2" ]', [cwd, path])).code === 0,
      async git(args: string[]) {
        const { code, text, whole } = await git(session, cwd, args, { timeoutMs: 20_000 });
        if (code !== 0 || !whole) throw new Error("Git did not say all of it.");
        return text;
      },
    };
    if (await showsSecrets(words, repository)) return refuse("It may show what a file with secrets holds, or held before.");
  }
  return { ok: true };
}
