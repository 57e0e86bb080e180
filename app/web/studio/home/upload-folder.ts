import { isSkippedPath } from "../../chat/attachment-types.ts";

/** Made from the rest of a project, so nobody means them when they attach it. */
const BUILT_FOLDERS = new Set(["dist", "build"]);

/** What a chosen folder gives to attach: not what is hidden, installed, built or holds credentials. */
export function intakeUploadFolder(files: readonly File[]): { name: string; files: File[] } {
  const name = files[0]?.webkitRelativePath.split("/")[0] || "Folder";
  const usable = files.filter(({ webkitRelativePath: path }) => {
    const below = path.split("/").slice(1);
    return !isSkippedPath(path) && !below.some((part) => part.startsWith(".") || BUILT_FOLDERS.has(part));
  });
  return { name, files: usable };
}
