/** What leaves a packaged desktop app with an empty window, or with a page that isn't its own. */
import { existsSync, readdirSync } from "node:fs";
import { join, posix, relative, sep } from "node:path";
import { readText } from "../../common/read-text.ts";
import { PRODUCTION_SERVER, VELMO_APP_ID } from "../../flavor.ts";
import { readBuilderSettings } from "./builder-settings.ts";
import { readMainProcess } from "./main-process.ts";
import type { PackedApp } from "./packed-app.ts";

export type DesktopProblem = {
  problem: string;
  fix: string;
  /** The app may be sound all the same. */
  isDoubt?: true;
};

const LOOPBACK = /^https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?![\w.-])/i;
const VELMO = new RegExp(
  `^(?:https?://(?:[\\w-]+\\.)*${new URL(PRODUCTION_SERVER).hostname.replaceAll(".", "\\.")}(?![\\w.-])|velmo://)`,
  "i",
);
/** The main process knows a packaged run. */
const PACKAGED_CHECK = /\bisPackaged\b|\belectron-is-dev\b/;
/** Nobody sets NODE_ENV for a packaged app, and here its absence means development. */
const DEV_BY_DEFAULT =
  /NODE_ENV\s*!==?\s*["'`]production["'`]|["'`]production["'`]\s*!==?\s*process\.env\.NODE_ENV|NODE_ENV\s*(?:\|\||\?\?)\s*["'`]development["'`]/;
/** The app answers its windows by itself, or starts a program that may. */
const SERVES = /\.listen\s*\(|\b(?:spawn|fork|execFile)\s*\(/;
const OWN_PROTOCOL = /\bprotocol\.(?:handle|register(?:File|Buffer|String|Stream|Http)Protocol|interceptFileProtocol)\b/;
const PATH_ROUTER = /\b(?:BrowserRouter|createBrowserRouter|createWebHistory)\b/;
/** Another one is there for such a case. */
const OTHER_ROUTER =
  /\b(?:HashRouter|createHashRouter|createWebHashHistory|MemoryRouter|createMemoryRouter|createMemoryHistory)\b/;

/** Stands for the folder of the app's package.json, wherever the app will lie. */
const ROOT = "/app";

/** Only what the finished package settles is a problem. `dir` is the project that it was made of. */
export function desktopAppProblems(dir: string, app: PackedApp): DesktopProblem[] {
  const problems: DesktopProblem[] = [];
  const add = (problem: string, fix: string, isDoubt = false) =>
    void problems.push({ problem, fix, ...(isDoubt && { isDoubt }) });
  if (readBuilderSettings(dir).appId === VELMO_APP_ID) {
    add(
      `its appId is Velmo's own (${VELMO_APP_ID}), so macOS opens Velmo instead of it`,
      "give it an appId of its own, com.velmo.<app name in lowercase letters>",
    );
  }
  const { main: named } = JSON.parse(app("package.json") ?? "{}") as { main?: unknown };
  const main = (typeof named === "string" && named.trim()) || "index.js";
  const mainFile = [main, `${main}.js`, `${main}/index.js`].find((file) => app(file) !== null);
  if (!mainFile) {
    add(
      `package.json's main (${main}) is not in the package`,
      `point main at the Electron main-process file, make the build script write it there, and have electron-builder's "files" take it in`,
    );
    return problems;
  }

  const mainDir = posix.dirname(posix.join(ROOT, mainFile));
  const { code, loaded } = readMainProcess(app(mainFile)!, { appDir: ROOT, mainDir });
  const whole = [code, ...modulesOf(code, mainFile, app)].join("\n");
  const addresses = loaded.flatMap((one) => ("address" in one && one.address) || []);
  const pages = new Set(loaded.flatMap((one) => ("page" in one && one.page ? posix.relative(ROOT, one.page) : [])));
  const isDevServer = (address: string) => LOOPBACK.test(address) && !SERVES.test(whole);
  const isMissing = (page: string) => app(page) === null;
  /** Something else that it loads may be what people see. */
  const showsMore = loaded.some((one) => {
    if ("address" in one) return !one.address || !isDevServer(one.address);
    return !one.page || !isMissing(posix.relative(ROOT, one.page));
  });
  const isDevByDefault = DEV_BY_DEFAULT.test(code);
  const choosesWhenPackaged = PACKAGED_CHECK.test(whole) || (code.includes("NODE_ENV") && !isDevByDefault);

  const product = addresses.find((address) => VELMO.test(address));
  if (product) {
    add(`the main process loads ${product}, which is Velmo, not this app`, "load the app's own built page with win.loadFile");
  }
  const server = addresses.find(isDevServer);
  if (server && !choosesWhenPackaged) {
    add(
      `the packaged app would load ${server}, a development server: on the user's computer nothing runs there (a white window) or another app does`,
      "load the dev server only when !app.isPackaged, and win.loadFile(path.join(__dirname, 'dist', 'index.html')) otherwise",
      showsMore && !isDevByDefault,
    );
  }
  for (const page of [...pages].filter(isMissing)) {
    add(
      `the window loads ${page}, which is not in the package`,
      `make the build script write that page (vite build writes dist/index.html), and have electron-builder's "files" take it in (for example "dist/**/*"; build/, its folder for icons, stays out)`,
      showsMore && choosesWhenPackaged,
    );
    pages.delete(page);
  }
  if (OWN_PROTOCOL.test(whole)) return problems;
  // Where the app decides on its page at run time, that is the usual one.
  if (!pages.size && loaded.some((one) => "page" in one && !one.page)) pages.add("dist/index.html");
  for (const page of pages) {
    const [asset] = rootAbsoluteAssets(app(page) ?? "");
    if (!asset) continue;
    add(
      `${page} loads ${asset} from the root of the disk, not from the app (a white window)`,
      "build with relative addresses: base: './' in vite.config",
    );
  }
  const router = pages.size ? pathRouter(dir) : null;
  if (router) {
    add(
      `${router} routes by the page's path, which in the packaged app is the file's path on disk, so perhaps no route matches (a blank window)`,
      "use HashRouter / createHashRouter (Vue: createWebHashHistory) instead",
      true,
    );
  }
  return problems;
}

/** The texts of the app's own files that the main file names. */
function modulesOf(code: string, mainFile: string, app: PackedApp): string[] {
  const named = [...code.matchAll(/["'](\.{1,2}\/[^"'\n]+)["']/g)].map(([, name]) => posix.join(posix.dirname(mainFile), name!));
  const files = named.flatMap((path) => ["", ".js", ".cjs", ".mjs", "/index.js"].map((ending) => path + ending));
  return files.flatMap((file) => (/\.[cm]?js$/.test(file) && app(file)) || []);
}

const slashed = (path: string) => path.split(sep).join("/");

/** The scripts and styles that a page opened from a file would look for at the top of the disk. */
function rootAbsoluteAssets(html: string): string[] {
  const tags = html.replace(/<!--.*?-->/gs, "").match(/<(?:script|link)\b[^>]*>/gi) ?? [];
  return tags.flatMap((tag) => {
    if (/^<link/i.test(tag) && !/\srel\s*=\s*["']?(?:stylesheet|modulepreload)\b/i.test(tag)) return [];
    return /\s(?:src|href)\s*=\s*["'](\/(?!\/)[^"']*)["']/i.exec(tag)?.[1] ?? [];
  });
}

const SOURCES = ["src", "renderer", "app"];
const MOST_SOURCES = 400;
const BUILT = ["node_modules", "dist", "build", "out", "release", "dist-electron"];

function* sourceFiles(folder: string): Generator<string> {
  for (const entry of existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []) {
    if (entry.name.startsWith(".") || BUILT.includes(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* sourceFiles(path);
    else if (/\.(?:[cm]?[jt]sx?|vue|svelte)$/.test(entry.name)) yield path;
  }
}

/** Strings are read first, since an address in one has two slashes, too. */
const COMMENT = /("(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\.|[^`\\])*`)|\/\/.*|\/\*[\s\S]*?\*\//g;

/** The first source file that routes by the page's path; null also where another router stands by. */
function pathRouter(dir: string): string | null {
  let first: string | null = null;
  let count = 0;
  for (const folder of SOURCES) {
    for (const file of sourceFiles(join(dir, folder))) {
      if (++count > MOST_SOURCES) return first;
      const text = readText(file);
      if (!PATH_ROUTER.test(text) && !OTHER_ROUTER.test(text)) continue;
      const code = text.replace(COMMENT, "$1");
      if (OTHER_ROUTER.test(code)) return null;
      if (PATH_ROUTER.test(code)) first ??= slashed(relative(dir, file));
    }
  }
  return first;
}
