/** Whether two paths name one folder: on Windows in any case, everywhere with or without a slash at the end. */
export function samePath(a: string | null | undefined, b: string | null | undefined): boolean {
  if (!a || !b) return false;
  const plain = (path: string) => {
    const bare = path.replace(/[\\/]+$/, "");
    return navigator.platform.startsWith("Win") ? bare.toLowerCase() : bare;
  };
  return plain(a) === plain(b);
}

/** A file's or folder's own name, with or without a slash at the end. */
export const baseName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;
