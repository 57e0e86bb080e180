// Models name it in many ways; each of them means the same.
const NAMES = ["directory", "dir", "path", "projectDir", "projectPath", "cwd", "folder"];

/**
 * The project folder that an agent's tool call names; null when it leaves the choice to the shell. The shell works in it, and
 * the page asks the person about it: both must read it alike.
 */
export function folderArgument(args: Record<string, unknown>): string | null {
  for (const name of NAMES) {
    const value = args[name];
    if (typeof value === "string" && value.trim()) return value.trim();
  }
  return null;
}
