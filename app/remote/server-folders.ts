/** Path checks for folders on servers. Paths are compared as text, without resolving symbolic links. */

/** Whether a value is an absolute path without "." and "..", line breaks or more than 1,024 characters. */
export function isRemoteDir(path: unknown): path is string {
  if (typeof path !== "string" || !path.startsWith("/") || path.length > 1_024 || /[\0\r\n]/.test(path)) return false;
  return !path.split("/").some((segment) => segment === "." || segment === "..");
}

/** Removes duplicate and trailing slashes. */
export function normalizeRemoteDir(path: string): string {
  const single = path.replace(/\/+/g, "/");
  return single.length > 1 ? single.replace(/\/$/, "") : single;
}

/** Whether `child` is `root` or inside it. A root of "/" contains only itself. */
export function isInsideRemoteDir(child: unknown, root: unknown): boolean {
  if (!isRemoteDir(child) || !isRemoteDir(root)) return false;
  const [inner, outer] = [normalizeRemoteDir(child), normalizeRemoteDir(root)];
  return inner === outer || inner.startsWith(`${outer}/`);
}
