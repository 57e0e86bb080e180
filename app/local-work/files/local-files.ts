/**
 * The person's files, for the Files tab. Every operation takes an approved folder and a path in it, returns a result and never throws. No
 * path leads out of the folder, and nothing inside `.git` is changed.
 */
export { FileBatch } from "./file-batch.ts";
export { deletePath, locatePath, renamePath } from "./file-operations.ts";
export { readPreviewFile } from "./preview.ts";
export { searchFiles } from "./search.ts";
export { readTextFile, writeTextFile } from "./text-file.ts";
