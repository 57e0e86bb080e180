/** Where the paths of a command really lead, asked of the server right before it runs unasked. */
import { basename } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { refuse } from "./file-results.ts";
import { relativeTo } from "./remote-files.ts";
import type { PathToCheck } from "./remote-policy.ts";
import { fileQuestion } from "./server-access.ts";
import { type Account, runScript } from "./shell-script.ts";

const MOST_PATHS = 200;
const CREDENTIALS = /(?:^|\/)(?:\.aws|\.netrc|\.git-credentials|\.gnupg|\.kube|\.docker\/config[^/]*|id_ecdsa)(?:\/|$)/;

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

/** What can't be checked is never fine; the person is asked then. */
export async function confirmPaths(session: Account, workspace: string, paths: readonly PathToCheck[]): Promise<Result> {
  if (paths.length > MOST_PATHS) return refuse("It names more paths than Velmo checks before running a command unasked.");
  const args = [workspace, ...paths.flatMap(({ path, isRead }) => [isRead ? "read" : "", path])];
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
      const why =
        fileQuestion("read", rel) ?? (CREDENTIALS.test(rel) ? `${rel} looks like a secret (keys, passwords, .env).` : null);
      if (why) return refuse(why);
    }
  }
  return { ok: true };
}
