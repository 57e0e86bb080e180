/** What a command would really read on a server, asked of it right before the command runs unasked. */
import { basename } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { namesSearched } from "../../engine/judge/command-rules.ts";
import { showsSecrets } from "../../engine/judge/git-rules.ts";
import { isSecretFile } from "../../engine/judge/places.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { refuse } from "./file-results.ts";
import { relativeTo } from "./remote-files.ts";
import { git } from "./remote-git.ts";
import type { GitLook, PathToCheck } from "./remote-policy.ts";
import { fileQuestion } from "./server-access.ts";
import { type Account, runScript } from "./shell-script.ts";

const MOST_PATHS = 200;
const MOST_NAMES = 2_000_000;

/** With no separators set, a word that isn't quoted becomes the names that it matches, and nothing else. */
const SCRIPT = `realpath -mz -- "$1" /tmp || exit 3
shift
IFS=
while [ $# -gt 0 ]; do
  for name in $2; do
    printf '%s\\0%s\\0' "$1" "$name"
    realpath -mz -- "$name" || exit 3
  done
  shift 2
done`;

/** Why a file isn't read unasked; null when it may be. */
const secretIn = (rel: string) =>
  fileQuestion("read", rel) ?? (isSecretFile(rel) ? `${rel} looks like a secret (keys, passwords, .env).` : null);

/** What can't be checked is never fine; the person is asked then. */
export async function confirmPaths(session: Account, workspace: string, paths: readonly PathToCheck[]): Promise<Result> {
  if (paths.length > MOST_PATHS) return refuse("It names more paths than Velmo checks before running a command unasked.");
  const args = [workspace, ...paths.flatMap(({ path, use }) => [use === "list" ? "" : use, path])];
  const run = await runScript(session, SCRIPT, args, { timeoutMs: 20_000, maxBytes: 200_000 });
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
    for (const rel of [relativeTo(workspace, name), relativeTo(folder, real)]) {
      const why = secretIn(rel);
      if (why) return refuse(why);
    }
  }
  for (const path of paths) {
    const searched = path.use === "search" ? await confirmSearch(session, workspace, path) : null;
    if (searched?.ok === false) return searched;
  }
  return { ok: true };
}

/** A search reads everything below its folder. */
async function confirmSearch(session: Account, workspace: string, { path, names }: PathToCheck): Promise<Result> {
  const script = `IFS=
find -H $1 \\( -name .git -o -name node_modules \\) -prune -o -type f -printf '%p\\0'`;
  const run = await runScript(session, script, [path], { timeoutMs: 20_000, maxBytes: MOST_NAMES });
  if (!run.whole) return refuse("It searches more files than Velmo checks before running a command unasked.");
  const isSearched = namesSearched(names) ?? (() => true);
  const secret = run.text.split("\0").find((file) => file && isSearched(basename(file)) && secretIn(relativeTo(workspace, file)));
  return secret ? refuse(`It also reads ${relativeTo(workspace, secret)}, which looks like a secret.`) : { ok: true };
}

/** Whether these commands show nothing of files with secrets, nor what such files held before. */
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
