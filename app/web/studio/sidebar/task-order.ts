/** What decides a task's place in the sidebar, wherever it runs. */
export type PlacedTask = {
  pinned: boolean;
  /** Milliseconds since 1970. */
  time: number;
};

/**
 * One list of all tasks: pinned ones first, those in the cloud before those on this computer and each as they came; then
 * the rest, the last active first.
 */
export function orderTasks<Task extends PlacedTask>(cloud: readonly Task[], local: readonly Task[]): Task[] {
  const all = [...cloud, ...local];
  return [...all.filter(({ pinned }) => pinned), ...all.filter(({ pinned }) => !pinned).sort((a, b) => b.time - a.time)];
}
