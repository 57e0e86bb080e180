/** Tells the page of a project from those of the programs beside it, such as the one that a data server shows of itself. */
import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { readText } from "../../common/read-text.ts";

const MADE = /^(?:node_modules|dist|build|out|coverage|\..*)$/;
const DEEPEST = 2;
const MOST_PAGES = 30;
/** What frameworks write into each page that they make. */
const FRAMEWORKS = /\/@vite\/client|\/_next\/|\/_nuxt\/|\/_astro\/|<astro-|\bng-version=|__remixContext|\/@react-refresh/;

function pagesIn(dir: string, depth = 0): string[] {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(dir, { withFileTypes: true }).filter(({ name }) => !MADE.test(name));
  } catch {
    // It has no pages that anybody could read.
  }
  return [
    ...entries.filter((entry) => entry.isFile() && /\.html$/.test(entry.name)).map(({ name }) => join(dir, name)),
    ...(depth < DEEPEST ? entries.filter((entry) => entry.isDirectory()) : []).flatMap(({ name }) =>
      pagesIn(join(dir, name), depth + 1),
    ),
  ];
}

/** The titles and scripts of the pages that lie in a project's folder. */
export function ownPages(dir: string) {
  const marks = pagesIn(dir)
    .slice(0, MOST_PAGES)
    .flatMap((file) => readText(file).match(/<title>[^<]{3,}<\/title>|<script\b[^>]*\bsrc=["'][^"']+["']/gi) ?? [])
    .map((mark) => /\bsrc=.*/.exec(mark)?.[0] ?? mark);
  return {
    /** Whether there is a page to wait for. */
    some: marks.length > 0,
    has: (body: string) => FRAMEWORKS.test(body) || marks.some((mark) => body.includes(mark)),
  };
}
