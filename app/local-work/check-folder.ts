import { execFile } from "node:child_process";
import { mkdtemp, readdir, realpath, rmdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, parse } from "node:path";
import { promisify } from "node:util";
import { isSystemFolder } from "../common/folder-pin.ts";
import { folderKey, misreadPart } from "../common/folders.ts";

export const WRITE_CHECK = ".velmo-write-check-";

export type FolderCheck = {
  ok: boolean;
  exists: boolean;
  readable?: boolean;
  writable?: boolean;
  tooBroad?: boolean;
  message?: string;
};

/** Checks whether a project can be in this folder. Reads and writes there, because permission bits alone don't prove access. */
export async function checkFolder(dir: string | null | undefined): Promise<FolderCheck> {
  if (!dir) return { ok: false, exists: false, message: "No folder selected." };
  const reason = (error: unknown) => (error as { code?: string | number }).code || "access denied";
  try {
    if (!(await stat(dir)).isDirectory()) return { ok: false, exists: true, message: "That is a file, not a folder." };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR") {
      return { ok: false, exists: false, message: "The folder no longer exists (deleted or moved)." };
    }
    return { ok: false, exists: true, message: `The folder cannot be opened (${code ?? message}).` };
  }
  try {
    // macOS grants access to protected folders per program. `ls` tests whether child processes, such as the engine, may read the folder.
    // It has no timeout, because it waits while macOS asks the person for permission.
    if (process.platform === "darwin") await promisify(execFile)("/bin/ls", ["-A", dir]);
    else await readdir(dir);
  } catch (error) {
    const message = `Velmo cannot read this folder (${reason(error)}).`;
    return { ok: false, exists: true, readable: false, message };
  }
  try {
    await rmdir(await mkdtemp(join(dir, WRITE_CHECK)));
  } catch (error) {
    const message = `Velmo can read this folder but cannot write to it (${reason(error)}).`;
    return { ok: false, exists: true, readable: true, writable: false, message };
  }
  const usable = { exists: true, readable: true, writable: true };
  // Resolve symbolic links: a link to the home folder must be rejected like the home folder itself.
  const [folder, home] = await Promise.all([realpath(dir), realpath(homedir()).catch(homedir)]);
  if (parse(folder).root === folder || folderKey(folder) === folderKey(home)) {
    const message = "Pick a project folder, not a whole drive or your home folder.";
    return { ok: false, ...usable, tooBroad: true, message };
  }
  if (isSystemFolder(folder)) {
    const message =
      "This folder belongs to the system, so Velmo can’t work in it. Move the project to a folder of your own, such as one in your home folder.";
    return { ok: false, ...usable, message };
  }
  const misread = misreadPart(dir);
  if (misread !== null) {
    const message = `Velmo can’t work in a folder whose path has “${misread}” in it. Give that folder another name first.`;
    return { ok: false, ...usable, message };
  }
  return { ok: true, ...usable };
}
