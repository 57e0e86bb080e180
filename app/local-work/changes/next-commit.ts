import { join } from "node:path";
import { NO_HOOKS } from "../../git/branches.ts";
import { unstage } from "../../git/commit.ts";
import { withoutFilters } from "../../git/status.ts";
import type { Content } from "./change.ts";
import { homesIn, insideOf, isFrom, readyIn } from "./git-history.ts";

/**
 * After an undo: what was made ready of these files would bring the task's work into the project with the next commit, so it stays only
 * where it is what lies there again. `files`: what each of them holds.
 */
export async function leaveNothingReady(dir: string, files: ReadonlyMap<string, Content | null>) {
  const homeOf = homesIn(dir);
  for (const home of new Set([...files.keys()].map(homeOf))) {
    const repository = { home, folder: join(dir, home) };
    const ready = await readyIn(repository.folder);
    const wrong: string[] = [];
    for (const [path, content] of ready.size > 0 ? files : []) {
      const inside = insideOf(repository, path);
      const way = homeOf(path) === home && ready.get(inside);
      if (way && !(await isFrom(repository, content, way.next))) wrong.push(inside);
    }
    const filters = wrong.length > 0 ? await withoutFilters(repository.folder) : [];
    if (Array.isArray(filters)) await unstage(repository.folder, wrong, [], [...NO_HOOKS, ...filters]);
  }
}
