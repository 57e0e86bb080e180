/** Checks on the server which files a command would read, right before it runs without a prompt. Symbolic links could lead elsewhere. */
import { basename } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { GIT_CREDENTIAL } from "../../common/looks-secret.ts";
import { refuse } from "../../common/refuse.ts";
import { namesSearched } from "../../engine/permissions/command-rules.ts";
import { showsSecrets } from "../../engine/permissions/git-rules.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { relativeTo } from "./remote-files.ts";
import { git } from "./remote-git.ts";
import type { GitLook, PathToCheck } from "./remote-policy.ts";
import { readQuestion } from "./server-access.ts";
import { type Account, runScript } from "./shell-script.ts";

const MAX_PATHS = 200;
const MAX_NAMES = 2_000_000;

const LEAVES_LINK = 4;
const IS_FOLDER = 5;
const REFUSALS = new Map<unknown, string>([
  [LEAVES_LINK, "A path in it goes up from where a link leads, and so to another place than it seems."],
  [IS_FOLDER, "It compares folders, and shows what the files in them hold."],
]);

/** With an empty `IFS`, an unquoted variable expands glob patterns, but isn't split into words. */
const SCRIPT = `realpath -mz -- "$1" /tmp || exit 3
shift
IFS=
while [ $# -gt 0 ]; do
  for name in $2; do
    case $name/ in
      */../*) [ "$(realpath -m -- "$name")" = "$(realpath -Lm -- "$name")" ] || exit ${LEAVES_LINK} ;;
    esac
    if [ "$1" = compare ] && [ -d "$name" ]; then exit ${IS_FOLDER}; fi
    printf '%s\\0%s\\0' "$1" "$name"
    realpath -mz -- "$name" || exit 3
  done
  shift 2
done`;

/** Lists the files that a search reads, for the check for secrets. Below `.git`, only config files can contain a password as text. */
const FILES = `find "$@" \\( -name node_modules -o -path '*/.git/objects' \\) -prune -o -type f \\( ! -path '*/.git/*' -o \
  -name 'config*' -exec grep -qiE '${GIT_CREDENTIAL}' {} ';' \\) \
  -printf '%p\\0'`;
const SEARCHED = `realpath -mz -- "$1" || exit 3
IFS=
for name in $2; do sh -c "$3" sh "$(realpath -m -- "$name")"; done`;
/** `rg` lists its own files, because it applies ignore rules. */
const SEARCHED_BY_RG = `realpath -mz -- "$1" && cd -- "$4" || exit 3
paths=$2 files=$3
shift 4
IFS=
rg --files --null "$@" -- $paths | xargs -0r realpath -mz -- | xargs -0r sh -c "$files" sh`;

/** Returns an error if the paths can't be checked or are outside the approved folder. The person is then asked. */
export async function confirmPaths(session: Account, workspace: string, paths: readonly PathToCheck[]): Promise<Result> {
  if (paths.length > MAX_PATHS) return refuse("It names more paths than Velmo checks before running a command unasked.");
  const args = [workspace, ...paths.flatMap(({ path, use }) => [use === "list" ? "" : use, path])];
  const run = await runScript(session, SCRIPT, args, { timeoutMs: 20_000, maxBytes: 200_000 });
  const refusal = REFUSALS.get(run.code);
  if (refusal) return refuse(refusal);
  const [folder = "", temporary = "", ...found] = run.text.split("\0").slice(0, -1);
  if (run.code !== 0 || !run.whole || !folder.startsWith("/") || found.length % 3) {
    return refuse("The server could not check where the command’s paths lead (it needs GNU coreutils `realpath`).");
  }
  for (let at = 0; at < found.length; at += 3) {
    const [kind, name = "", real = ""] = found.slice(at, at + 3);
    if (![folder, temporary].some((place) => isInsideRemoteDir(real, place)) && real !== "/dev/null") {
      return refuse(`A path in it leads outside the approved folder (to ${real}), through a link or the folder it runs in.`);
    }
    if (basename(name).startsWith("-")) return refuse(`It names ${basename(name)}, which a command may take for an option.`);
    if (!kind) continue;
    const why = readQuestion({ folder: workspace, file: name }, { folder, file: real });
    if (why) return refuse(why);
  }
  for (const path of paths) {
    const searched = path.use === "search" ? await confirmSearch(session, workspace, path) : null;
    if (searched?.ok === false) return searched;
  }
  return { ok: true };
}

/** Checks all files that a search would read. */
async function confirmSearch(session: Account, workspace: string, { path, names, rg, cwd }: PathToCheck): Promise<Result> {
  const args = [workspace, path, FILES, ...(rg ? [cwd, ...rg] : [])];
  const run = await runScript(session, rg ? SEARCHED_BY_RG : SEARCHED, args, { timeoutMs: 20_000, maxBytes: MAX_NAMES });
  if (!run.whole) return refuse("It searches more files than Velmo checks before running a command unasked.");
  if (rg && run.code !== 0) return refuse("The server could not say which files it searches.");
  const isSearched = (!rg && namesSearched(names)) || (() => true);
  const [folder = "", ...files] = run.text.split("\0").slice(0, -1);
  const secret = files.find((file) => isSearched(basename(file)) && readQuestion({ folder, file }));
  return secret ? refuse(`It also reads ${relativeTo(folder, secret)}, which looks like a secret.`) : { ok: true };
}

/** Checks that Git commands show no content of files with secrets, including earlier versions. */
export async function confirmLooks(session: Account, looks: readonly GitLook[]): Promise<Result> {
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
