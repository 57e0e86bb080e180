/** Checks a packaged desktop app for problems that lead to an empty window or a wrong page. */
import { existsSync, readdirSync } from "node:fs";
import { join, posix, relative, sep } from "node:path";
import { readText } from "../../common/read-text.ts";
import { PRODUCTION_SERVER, VELMO_APP_ID } from "../../flavor.ts";
import { readBuilderSettings } from "./builder-settings.ts";
import { type MainProcess, readMainProcess } from "./main-process.ts";
import type { PackedApp } from "./packed-app.ts";

export type DesktopProblem = {
  problem: string;
  fix: string;
  /** The package proves the problem. Other problems are only warnings: the app may work. */
  isProven?: true;
  /** The app may load its page from a development server. */
  isServer?: true;
};

const LOOPBACK_URL = /\bhttps?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?![\w.-])[^\s"'`)]*/i;
const VELMO_URL = new RegExp(
  `^(?:https?://(?:[\\w-]+\\.)*${new URL(PRODUCTION_SERVER).hostname.replaceAll(".", "\\.")}(?![\\w.-])|velmo://)`,
  "i",
);
const PATH_ROUTER = /\b(?:BrowserRouter|createBrowserRouter|createWebHistory)\b/;
/** Routers that also work in pages loaded from files. */
const OTHER_ROUTER =
  /\b(?:HashRouter|createHashRouter|createWebHashHistory|MemoryRouter|createMemoryRouter|createMemoryHistory)\b/;

/**
 * Matches code that may serve pages through a protocol, or redirect requests. Doesn't match the comparison of a URL's protocol, such as
 * `url.protocol === "https:"`.
 */
const SERVES_REQUESTS = /(?<!\.)\bprotocol\b|\bprotocol\s*\??\.|\b(?:register|intercept)\w*Protocol\b|\bonBeforeRequest\b/;

/** Virtual path of the folder with the app's `package.json`. */
const ROOT = "/app";

/** Returns the problems of a packaged app. `dir` is its project, `pages` are all HTML files in the package. */
export function desktopAppProblems(dir: string, app: PackedApp, pages: readonly string[]): DesktopProblem[] {
  const problems: DesktopProblem[] = [];
  const add = (problem: string, fix: string, more: Partial<DesktopProblem> = {}) => void problems.push({ problem, fix, ...more });
  if (readBuilderSettings(dir).appId === VELMO_APP_ID) {
    add(
      `its appId is Velmo's own (${VELMO_APP_ID}), so macOS opens Velmo instead of it`,
      "give it an appId of its own, com.velmo.<app name in lowercase letters>",
      { isProven: true },
    );
  }
  const { main: named } = JSON.parse(app("package.json") ?? "{}") as { main?: unknown };
  const main = (typeof named === "string" && named.trim()) || "index.js";
  const mainFile = [main, `${main}.js`, `${main}/index.js`].find((file) => app(file) !== null);
  if (!mainFile) {
    add(
      `package.json's main (${main}) is not in the package`,
      `point main at the Electron main-process file, make the build script write it there, and have electron-builder's "files" take it in`,
      { isProven: true },
    );
    return problems;
  }

  const scripts = readScripts(mainFile, app);
  const loaded = scripts.flatMap((script) => script.loaded);
  const addresses = loaded.flatMap((one) => ("address" in one ? [one.address] : []));
  const shown = loaded.flatMap((one) => ("page" in one ? [one.page && posix.relative(ROOT, one.page)] : []));
  const missing = new Set(shown.filter((page) => page !== null && app(page) === null));

  const product = addresses.find((address) => address && VELMO_URL.test(address));
  if (product) {
    add(`the main process loads ${product}, which is Velmo, not this app`, "load the app's own built page with win.loadFile");
  }
  // A URL composed at run time could be any URL in the code.
  const texts = addresses.includes(null) ? scripts.map(({ code }) => code) : addresses;
  const server = texts.flatMap((text) => LOOPBACK_URL.exec(text!)?.[0] ?? [])[0];
  if (server) {
    add(
      `the packaged app may load ${server}: if that is a development server, nothing runs there on the user's computer (a white window) or another app does`,
      "load the dev server only when !app.isPackaged, and win.loadFile(path.join(__dirname, 'dist', 'index.html')) otherwise",
      { isServer: true },
    );
  }
  // A missing page is proven only if the app loads nothing else, and the page is an HTML file inside the package: other files may be added
  // later, and not only windows load files.
  const isProven = !addresses.length && shown.every((page) => missing.has(page) && /^(?!\.\.\/).*\.html$/i.test(page!));
  for (const page of missing) {
    add(
      `the window loads ${page}, which is not in the package`,
      `make the build script write that page (vite build writes dist/index.html), and have electron-builder's "files" take it in (for example "dist/**/*"; build/, its folder for icons, stays out)`,
      isProven ? { isProven } : {},
    );
  }
  // If the page is chosen at run time, check all pages.
  const isOnlyPage =
    !addresses.length &&
    new Set(shown).size === 1 &&
    !shown.includes(null) &&
    !scripts.some(({ code }) => SERVES_REQUESTS.test(code));
  for (const page of new Set(shown.includes(null) ? pages : shown)) {
    const html = app(page!) ?? "";
    const [asset] = rootAbsoluteAssets(html);
    if (!asset) continue;
    add(
      `${page} loads ${asset} from the root of the disk, not from the app (a white window)`,
      "build with relative addresses: base: './' in vite.config",
      isOnlyPage && lacksScripts(html) ? { isProven: true } : {},
    );
  }
  const router = shown.length > missing.size ? pathRouter(dir) : null;
  if (router) {
    add(
      `${router} routes by the page's path, which in the packaged app is the file's path on disk, so perhaps no route matches (a blank window)`,
      "use HashRouter / createHashRouter (Vue: createWebHashHistory) instead",
    );
  }
  return problems;
}

/** Reads the main file and all scripts of the app that it imports, directly or indirectly. */
function readScripts(mainFile: string, app: PackedApp): MainProcess[] {
  const files = new Set([posix.normalize(mainFile)]);
  // The Set grows during the iteration, and new files are visited too.
  return Array.from(files.values(), (file) => {
    const folder = posix.dirname(file);
    const script = readMainProcess(app(file)!, { appDir: ROOT, mainDir: posix.join(ROOT, folder) });
    for (const [, name] of script.code.matchAll(/["'](\.{1,2}\/[^"'\n]+)["']/g)) {
      const paths = ["", ".js", ".cjs", ".mjs", "/index.js"].map((ending) => posix.join(folder, name + ending));
      const found = paths.find((path) => /\.[cm]?js$/.test(path) && app(path) !== null);
      if (found) files.add(found);
    }
    return script;
  });
}

const slashed = (path: string) => path.split(sep).join("/");

const withoutComments = (html: string) => html.replace(/<!--.*?-->/gs, "");

/** Whether all script files of the page have root-absolute URLs, so that none of them loads. */
function lacksScripts(html: string): boolean {
  const sources = [...withoutComments(html).matchAll(/<script\b[^>]*?\ssrc\s*=\s*["']([^"']*)/gi)];
  return sources.length > 0 && sources.every(([, source]) => /^\/(?!\/)/.test(source!));
}

/** Scripts and styles with root-absolute URLs. In a page loaded from a file, they point to the root of the disk. */
function rootAbsoluteAssets(html: string): string[] {
  const tags = withoutComments(html).match(/<(?:script|link)\b[^>]*>/gi) ?? [];
  return tags.flatMap((tag) => {
    if (/^<link/i.test(tag) && !/\srel\s*=\s*["']?(?:stylesheet|modulepreload)\b/i.test(tag)) return [];
    return /\s(?:src|href)\s*=\s*["'](\/(?!\/)[^"']*)["']/i.exec(tag)?.[1] ?? [];
  });
}

const SOURCES = ["src", "renderer", "app"];
const MAX_SOURCES = 400;
const BUILT = ["node_modules", "dist", "build", "out", "release", "dist-electron"];

function* sourceFiles(folder: string): Generator<string> {
  for (const entry of existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []) {
    if (entry.name.startsWith(".") || BUILT.includes(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* sourceFiles(path);
    else if (/\.(?:[cm]?[jt]sx?|vue|svelte)$/.test(entry.name)) yield path;
  }
}

/** Strings are matched first, because URLs in strings contain "//". */
const COMMENT = /("(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\.|[^`\\])*`)|\/\/.*|\/\*[\s\S]*?\*\//g;

/** Returns the first source file with a path-based router. Null if there is none, or if the app also uses another router. */
function pathRouter(dir: string): string | null {
  let first: string | null = null;
  let count = 0;
  for (const folder of SOURCES) {
    for (const file of sourceFiles(join(dir, folder))) {
      if (++count > MAX_SOURCES) return first;
      const text = readText(file);
      if (!PATH_ROUTER.test(text) && !OTHER_ROUTER.test(text)) continue;
      const code = text.replace(COMMENT, "$1");
      if (OTHER_ROUTER.test(code)) return null;
      if (PATH_ROUTER.test(code)) first ??= slashed(relative(dir, file));
    }
  }
  return first;
}
