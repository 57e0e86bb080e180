import { isSkippedPath } from "../../chat/attachment-types.ts";

/** Build output, which is never attached. */
const BUILT_FOLDERS = new Set(["dist", "build"]);

/** Returns the folder's name and the files to attach. Leaves out hidden, installed and built files, and files with credentials. */
export function intakeUploadFolder(files: readonly File[]): { name: string; files: File[] } {
  const name = files[0]?.webkitRelativePath.split("/")[0] || "Folder";
  const usable = files.filter(({ webkitRelativePath: path }) => {
    const below = path.split("/").slice(1);
    return !isSkippedPath(path) && !below.some((part) => part.startsWith(".") || BUILT_FOLDERS.has(part));
  });
  return { name, files: usable };
}
