/** Data for a task's position in the sidebar. */
export type PlacedTask = {
  pinned: boolean;
  /** Last activity in ms since 1970. */
  time: number;
};

/**
 * Merges cloud and local tasks. Pinned tasks come first in their given order, cloud before local. The others are sorted by last activity.
 */
export function orderTasks<Task extends PlacedTask>(cloud: readonly Task[], local: readonly Task[]): Task[] {
  const all = [...cloud, ...local];
  return [...all.filter(({ pinned }) => pinned), ...all.filter(({ pinned }) => !pinned).sort((a, b) => b.time - a.time)];
}
