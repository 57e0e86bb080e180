/** Tells the page of a project from those of the programs beside it, such as the one that a data server shows of itself. */
import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { readText } from "../../common/read-text.ts";

const MADE = /^(?:node_modules|dist|build|out|coverage|\..*)$/;
const DEEPEST = 2;
const MOST_FILES = 200;
/** Pages, and what servers make them of. */
const SOURCE = /\.(?:html|ejs|hbs|handlebars|njk|liquid|[cm]?[jt]sx?)$/;
/** Those that make their pages themselves, and what they write into each. */
const FRAMEWORKS = ["next", "nuxt", "astro", "sveltekit", "remix"];
const MADE_BY_FRAMEWORK = /\/@vite\/client|\/_next\/|\/_nuxt\/|\/_astro\/|<astro-|\bng-version=|__remixContext|\/@react-refresh/;

function sourcesIn(dir: string, depth = 0): string[] {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(dir, { withFileTypes: true }).filter(({ name }) => !MADE.test(name));
  } catch {
    // Nobody can read it.
  }
  return [
    ...entries.filter((entry) => entry.isFile() && SOURCE.test(entry.name)).map(({ name }) => join(dir, name)),
    ...(depth < DEEPEST ? entries.filter((entry) => entry.isDirectory()) : []).flatMap(({ name }) =>
      sourcesIn(join(dir, name), depth + 1),
    ),
  ];
}

/** Knows a project's pages by the titles and scripts that its folder holds, or by its framework. */
export function ownPages(dir: string, framework = "") {
  const marks = sourcesIn(dir)
    .slice(0, MOST_FILES)
    .flatMap((file) => readText(file).match(/<title>[^<]{3,}<\/title>|<script\b[^>]*\bsrc=["'][^"']+["']/gi) ?? [])
    .map((mark) => /\bsrc=.*/.exec(mark)?.[0] ?? mark);
  return {
    /** Whether there is a page to wait for. */
    some: marks.length > 0 || FRAMEWORKS.includes(framework),
    has: (body: string) => MADE_BY_FRAMEWORK.test(body) || marks.some((mark) => body.includes(mark)),
  };
}
