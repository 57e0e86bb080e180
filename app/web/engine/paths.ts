/** Returns the path without a trailing slash, on Windows in lower case. */
function comparablePath(path: string): string {
  const bare = path.replace(/[\\/]+$/, "");
  return navigator.platform.startsWith("Win") ? bare.toLowerCase() : bare;
}

/** Compares folder paths: ignores a trailing slash, and upper and lower case on Windows. */
export const samePath = (a: string | null | undefined, b: string | null | undefined): boolean =>
  Boolean(a && b) && comparablePath(a!) === comparablePath(b!);

/** Whether a path is inside a folder, at any depth. */
export function isInFolder(path: string, folder: string): boolean {
  const { length } = comparablePath(folder);
  return samePath(path.slice(0, length), folder) && /^[\\/]./.test(path.slice(length));
}

/** The last segment of a path, with or without a trailing slash. */
export const baseName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;
