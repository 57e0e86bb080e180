import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { renameWhenFree } from "./retry-busy.ts";

/**
 * Deletes a folder. Renames it first: if the application ends in between, no incomplete folder is left under the old name. Call this again
 * for the same folder, even if it is missing, to delete what was left.
 */
export async function removeFolder(dir: string) {
  const deleted = `${dir}.deleted`;
  const remove = () => rm(deleted, { recursive: true, force: true, maxRetries: 3 });
  await remove();
  if (existsSync(dir)) await renameWhenFree(dir, deleted);
  await remove();
}
