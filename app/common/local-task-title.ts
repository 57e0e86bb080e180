/** A task's title as people see it: the engine's own first title says nothing. */
export function localTaskTitle(title: string | null | undefined): string {
  const shown = title?.trim() ?? "";
  return !shown || /^New session - \d{4}-\d{2}-\d{2}T/.test(shown) ? "New task" : shown;
}
