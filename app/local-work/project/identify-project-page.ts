/** Recognises the project's own page among pages of other programs, by titles and scripts in the project's source files. */
import { type Dirent, readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { readText } from "../../common/read-text.ts";

const MADE = /^(?:node_modules|dist|build|out|coverage|__pycache__|venv|\..*|.*[.-]lock\..*)$/;
const MAX_FILES = 400;
const LONGEST_FILE = 300_000;
/** HTML pages, and source files from which servers generate pages. */
const SOURCE = /\.(?:html?|ejs|hbs|handlebars|njk|liquid|[cm]?[jt]sx?|vue|svelte|astro|py|php|rb)$/;
const TEXT = /\.(?:json|mdx?|txt|csv|ya?ml)$/;
/** Frameworks that generate all pages themselves, and what they write into each page. */
const FRAMEWORKS = ["next", "nuxt", "astro", "sveltekit", "remix"];
const MADE_BY_FRAMEWORK = /\/@vite\/client|\/_next\/|\/_nuxt\/|\/_astro\/|<astro-|\bng-version=|__remixContext|\/@react-refresh/;

function filesIn(dir: string, depth: number): string[] {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(dir, { withFileTypes: true }).filter(({ name }) => !MADE.test(name));
  } catch {
    // Skip unreadable folders.
  }
  return [
    ...entries.filter((entry) => entry.isFile()).map(({ name }) => join(dir, name)),
    ...(depth ? entries.filter((entry) => entry.isDirectory()) : []).flatMap(({ name }) => filesIn(join(dir, name), depth - 1)),
  ];
}

const isShort = (file: string) => (statSync(file, { throwIfNoEntry: false })?.size ?? 0) < LONGEST_FILE;

/** Returns the project's code, pages and texts as one string. */
export const readProjectSources = (dir: string) =>
  filesIn(dir, 6)
    .filter((file) => SOURCE.test(file) || TEXT.test(file))
    .slice(0, MAX_FILES)
    .filter(isShort)
    .map(readText)
    .join("\n");

/** Returns titles and script URLs from source files, without those that contain placeholders. */
const titlesAndScripts = (files: readonly string[]) =>
  files
    .flatMap((file) => readText(file).match(/<title>[^<${]{3,}<\/title>|<script\b[^>]*\bsrc=["'][^"'${]+["']/gi) ?? [])
    .map((mark) => /\bsrc=.*/.exec(mark)?.[0] ?? mark);

/**
 * How certain it is that a page is the project's own. 2: it was made from `index.html` or by the project's framework. 1: from another
 * source file. 0: from none.
 */
export type Ownness = 0 | 1 | 2;

export function ownPages(dir: string, framework = "") {
  const files = filesIn(dir, 2).filter((file) => SOURCE.test(file));
  const home = titlesAndScripts(files.filter((file) => basename(file) === "index.html"));
  const others = titlesAndScripts(files.slice(0, MAX_FILES).filter(isShort));
  const holds = (body: string, marks: readonly string[]) => marks.some((mark) => body.includes(mark));
  return {
    /** The highest value that a page of this project can have. */
    best: (home.length || FRAMEWORKS.includes(framework) ? 2 : others.length ? 1 : 0) satisfies Ownness as Ownness,
    of: (body: string): Ownness => (MADE_BY_FRAMEWORK.test(body) || holds(body, home) ? 2 : holds(body, others) ? 1 : 0),
  };
}
