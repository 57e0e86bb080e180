/** Files on a server, whichever way its account can reach them, and the folder that they must stay in. */
import { isAbsolute, join, normalize, relative } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";
import { overSftp } from "./sftp-files.ts";
import { treesOverSftp } from "./sftp-trees.ts";
import { overShell } from "./shell-files.ts";
import { type Account, hasGnuTools } from "./shell-script.ts";
import { treesOverShell } from "./shell-trees.ts";

/** The operations on files that this connection allows. */
export const filesOf = async (session: Account) => ((await hasGnuTools(session)) ? withShell : withSftp);
const withShell = { ...overShell, ...treesOverShell };
const withSftp = { ...overSftp, ...treesOverSftp };

/** A path as text: one slash between names, nothing of "." and "..". */
export const plainPath = (path: string): string => normalizeRemoteDir(normalize(path));

/** The absolute path that the agent means, when it lies in the folder as it is written; else null. */
export function resolveInWorkspace(workspace: string, path: unknown): string | null {
  if (typeof path !== "string" || !path || path.length > 4_096) return null;
  const file = plainPath(isAbsolute(path) ? path : join(workspace, path));
  return isRemoteDir(file) && isInsideRemoteDir(file, workspace) ? file : null;
}

/** A path as messages show it: from the folder, which itself is ".". */
export const relativeTo = (folder: string, path: string): string => relative(folder, path) || ".";

/** Whether a path lies in the folder still when the server has followed its links. */
export async function confirmInside(session: Account, workspace: string, target: string): Promise<Result<{ real: string }>> {
  const [folder, real] = (await (await filesOf(session)).realPaths(session, [workspace, target])) ?? [];
  if (!folder || !real) return refuse("The server could not resolve that path (it needs GNU coreutils `realpath`).");
  if (!isInsideRemoteDir(real, folder)) return refuse(`${target} leads outside the approved folder (to ${real}).`);
  return { ok: true, real };
}
