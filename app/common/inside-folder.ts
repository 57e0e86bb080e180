/** Whether a relative path stays inside its folder (prevents path traversal). Doesn't resolve symbolic links. */
export function isInsideFolder(path: unknown): path is string {
  if (typeof path !== "string" || path.includes("\0")) return false;
  return !/^(?:[/\\]|[a-z]:)/i.test(path) && !path.split(/[/\\]/).includes("..");
}
