/** The rules for folders on a server. Paths are compared as they are written; nothing on the server is asked. */

/** Whether a value is an absolute path that means one place: no "..", no line break, of a bearable length. */
export function isRemoteDir(path: unknown): path is string {
  if (typeof path !== "string" || !path.startsWith("/") || path.length > 1_024 || /[\0\r\n]/.test(path)) return false;
  return !path.split("/").some((segment) => segment === "." || segment === "..");
}

/** The path with single slashes and none at its end. */
export function normalizeRemoteDir(path: string): string {
  const single = path.replace(/\/+/g, "/");
  return single.length > 1 ? single.replace(/\/$/, "") : single;
}

/** Whether a path is the root or lies in it. A root of "/" holds only itself. */
export function isInsideRemoteDir(child: unknown, root: unknown): boolean {
  if (!isRemoteDir(child) || !isRemoteDir(root)) return false;
  const [inner, outer] = [normalizeRemoteDir(child), normalizeRemoteDir(root)];
  return inner === outer || inner.startsWith(`${outer}/`);
}
