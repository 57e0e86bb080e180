/** File access on a server, over a shell or SFTP, and the check that paths stay in the approved folder. */
import { isAbsolute, join, normalize, relative } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";
import { overSftp } from "./sftp-files.ts";
import { treesOverSftp } from "./sftp-trees.ts";
import { overShell } from "./shell-files.ts";
import { type Account, hasGnuTools } from "./shell-script.ts";
import { treesOverShell } from "./shell-trees.ts";

/** Returns the file operations that the connection supports. */
export const filesOf = async (session: Account) => ((await hasGnuTools(session)) ? withShell : withSftp);
const withShell = { ...overShell, ...treesOverShell };
const withSftp = { ...overSftp, ...treesOverSftp };

/** Normalises a path: no duplicate slashes, "." or "..". */
export const plainPath = (path: string): string => normalizeRemoteDir(normalize(path));

/**
 * Returns the absolute path, or null if it is outside the folder. Prevents path traversal; symbolic links are checked by `confirmInside`.
 */
export function resolveInWorkspace(workspace: string, path: unknown): string | null {
  if (typeof path !== "string" || !path || path.length > 4_096) return null;
  const file = plainPath(isAbsolute(path) ? path : join(workspace, path));
  return isRemoteDir(file) && isInsideRemoteDir(file, workspace) ? file : null;
}

/** Returns a path relative to the folder, for messages. The folder itself is ".". */
export const relativeTo = (folder: string, path: string): string => relative(folder, path) || ".";

/** Checks that a path is inside the folder after the server has resolved symbolic links. */
export async function confirmInside(session: Account, workspace: string, target: string): Promise<Result<{ real: string }>> {
  const [folder, real] = (await (await filesOf(session)).realPaths(session, [workspace, target])) ?? [];
  if (!folder || !real) return refuse("The server could not resolve that path (it needs GNU coreutils `realpath`).");
  if (!isInsideRemoteDir(real, folder)) return refuse(`${target} leads outside the approved folder (to ${real}).`);
  return { ok: true, real };
}
