/** Returns a task's title for display. Replaces the coding engine's default title, which contains only a date. */
export function localTaskTitle(title: string | null | undefined): string {
  const shown = title?.trim() ?? "";
  return !shown || /^New session - \d{4}-\d{2}-\d{2}T/.test(shown) ? "New task" : shown;
}
