// Models use different names for this argument.
const NAMES = ["directory", "dir", "path", "projectDir", "projectPath", "cwd", "folder"];

/**
 * Returns the project folder that a tool call names. Null if the main process must choose it. Shared by the main process, which works in
 * the folder, and the page, which shows it in the approval prompt: they must agree.
 */
export function folderArgument(args: Record<string, unknown>): string | null {
  for (const name of NAMES) {
    const value = args[name];
    if (typeof value === "string" && value.trim()) return value.trim();
  }
  return null;
}
