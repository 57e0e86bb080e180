/*
 * Hashes the path, modification time and size of code files, not their contents. Folders wait in a
 * queue and entries are sorted by name, so an unchanged tree gives the same digest whatever order
 * readdir answers in.
 */
import { createHash } from "node:crypto";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

const CODE = /\.(?:html?|css|s[ac]ss|less|styl|[cm]?[jt]sx?|vue|svelte|astro|mdx?|pug|ejs|hbs|njk|twig|wasm)$|^package\.json$/i;
const MADE = /^(?:\.|node_modules$|dist$|build$|out$|coverage$|target$|vendor$)/;
const MOST_FILES = 5_000;

/** Sums up a project's code as it is now. Data that the app writes while it runs does not count. */
export async function sourcesFingerprint(dir: string): Promise<string> {
  const hash = createHash("sha256");
  const folders = [dir];
  let files = 0;
  // The cap is tested between folders, so a folder once begun is counted whole: 4,999 files and
  // then 10 more make 5,009.
  for (let folder = folders.shift(); folder && files < MOST_FILES; folder = folders.shift()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((one, other) => (one.name < other.name ? -1 : 1))) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        if (!MADE.test(entry.name)) folders.push(path);
      } else if (CODE.test(entry.name)) {
        files++;
        const found = await stat(path).catch(() => null);
        hash.update(`${path}\0${found?.mtimeMs}\0${found?.size}\n`);
      }
    }
  }
  return hash.digest("hex");
}
