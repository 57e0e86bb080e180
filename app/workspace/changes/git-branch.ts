import { readFile, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";

/** The branch of Git that a folder is on, and when it got there; null where there is none. */
export async function branchOf(dir: string): Promise<{ name: string; since: number } | null> {
  const git = join(dir, ".git");
  try {
    // A second work tree has a file there, which says where its own state lies.
    const place = /^gitdir: (.+)/.exec(await readFile(git, "utf8").catch(() => ""))?.[1] ?? git;
    const head = resolve(dir, place, "HEAD");
    const name = /^ref: refs\/heads\/(.+)/.exec(await readFile(head, "utf8"))?.[1];
    return name ? { name, since: (await stat(head)).mtimeMs } : null;
  } catch {
    const above = dirname(dir);
    return above === dir ? null : branchOf(above);
  }
}
