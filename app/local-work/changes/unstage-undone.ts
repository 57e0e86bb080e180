import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { NO_HOOKS } from "../../git/branches.ts";
import { unstage } from "../../git/commit.ts";
import { withoutFilters } from "../../git/status.ts";
import type { Change } from "./change.ts";
import { statesAt } from "./folder-snapshot.ts";
import { insideOf, matchesVersion, plainTextOf, readStagedFiles, repositoryFinder } from "./git-history.ts";
import { mergeTexts } from "./merge-texts.ts";
import { isWithin } from "./write-targets.ts";

const BUSY_MS = 1_000;

/**
 * Called after an undo. Unstages files that would bring the task's work into the next commit. A staged file stays if it equals the restored
 * file, or contains nothing of the task's work. `undone`: the undone changes, in reverse.
 */
export async function unstageUndone(dir: string, undone: ReadonlyMap<string, Change>) {
  const homeOf = repositoryFinder(dir);
  const names = new Set([...undone].flatMap(([path, { from = path }]) => [path, from]));
  for (const home of new Set([...names].map(homeOf))) {
    const repository = { home, folder: join(dir, home) };
    const ready = await readStagedFiles(repository.folder);
    const paths = [...ready.keys()]
      .map((inside) => (home ? `${home}/${inside}` : inside))
      .filter((path) => isWithin(path, names));
    const wrong: string[] = [];
    for (const [path, { content }] of await statesAt(dir, paths)) {
      const inside = insideOf(repository, path);
      const { next } = ready.get(inside)!;
      if (await matchesVersion(repository, content, next)) continue;
      const text = next && typeof content === "string" ? await plainTextOf(repository, path, next) : null;
      const { before = content } = undone.get(path) ?? {};
      const isOthers = text !== null && typeof before === "string" && mergeTexts(before, text, content as string) === text;
      if (!isOthers) wrong.push(inside);
    }
    const filters = wrong.length > 0 ? await withoutFilters(repository.folder) : [];
    if (!Array.isArray(filters)) continue;
    const leave = () => unstage(repository.folder, wrong, [], [...NO_HOOKS, ...filters]);
    // Retry once: an editor or another Git process may hold the index lock.
    if (!(await leave())) {
      await setTimeout(BUSY_MS);
      await leave();
    }
  }
}
