function plain(path: string): string {
  const bare = path.replace(/[\\/]+$/, "");
  return navigator.platform.startsWith("Win") ? bare.toLowerCase() : bare;
}

/** Whether two paths name one folder: on Windows in any case, everywhere with or without a slash at the end. */
export const samePath = (a: string | null | undefined, b: string | null | undefined): boolean =>
  Boolean(a && b) && plain(a!) === plain(b!);

/** Whether a path lies somewhere in a folder. */
export function liesIn(path: string, folder: string): boolean {
  const { length } = plain(folder);
  return samePath(path.slice(0, length), folder) && /^[\\/]./.test(path.slice(length));
}

/** A file's or folder's own name, with or without a slash at the end. */
export const baseName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;
