/** Whether a relative path, as a page or the engine names it, stays inside its folder as written. Links are not looked at. */
export function isInsideFolder(path: unknown): path is string {
  if (typeof path !== "string" || path.includes("\0")) return false;
  return !/^(?:[/\\]|[a-z]:)/i.test(path) && !path.split(/[/\\]/).includes("..");
}
