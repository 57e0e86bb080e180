/** What would leave a packaged desktop app with an empty window, or with a page that isn't its own. */
import { existsSync, readdirSync } from "node:fs";
import { dirname, join, posix, relative, sep } from "node:path";
import { isFile } from "../../common/on-disk.ts";
import { readText } from "../../common/read-text.ts";
import { PRODUCTION_SERVER, VELMO_APP_ID } from "../../flavor.ts";
import { packagedByFiles, readBuilderSettings } from "./builder-settings.ts";
import { readMainProcess } from "./main-process.ts";

export type DesktopProblem = { problem: string; fix: string };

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

/** Reads the project as it is after its pages were built. Only what its text settles is named. */
export function desktopAppProblems(dir: string): DesktopProblem[] {
  const settings = readBuilderSettings(dir);
  const { appDir } = settings;
  const problems: DesktopProblem[] = [];
  const add = (problem: string, fix: string) => void problems.push({ problem, fix });
  if (settings.appId === VELMO_APP_ID) {
    add(
      `its appId is Velmo's own (${VELMO_APP_ID}), so macOS opens Velmo instead of it`,
      "give it an appId of its own, com.velmo.<app name in lowercase letters>",
    );
  }
  const main = typeof settings.main === "string" && settings.main.trim() ? settings.main.trim() : "index.js";
  const mainFile = [main, `${main}.js`, `${main}/index.js`].map((name) => join(appDir, name)).find(isFile);
  if (!mainFile) {
    add(
      `package.json's main (${main}) does not exist after the build`,
      "point main at the Electron main-process file, or make the build script write it there",
    );
    return problems;
  }

  const root = slashed(appDir);
  const { code, addresses, pages } = readMainProcess(readText(mainFile), {
    appDir: root,
    mainDir: posix.dirname(slashed(mainFile)),
  });
  const product = addresses.find(({ text }) => VELMO.test(text));
  if (product) {
    add(
      `the main process loads ${product.text}, which is Velmo, not this app`,
      "load the app's own built page with win.loadFile",
    );
  }
  const isDevByDefault = DEV_BY_DEFAULT.test(code);
  const whole = code + modulesOf(code, mainFile);
  const isGuarded = PACKAGED_CHECK.test(whole) || SERVES.test(whole) || (code.includes("NODE_ENV") && !isDevByDefault);
  const server = addresses.find(({ text, isChoice }) => LOOPBACK.test(text) && (isDevByDefault || !isChoice));
  if (server && !isGuarded) {
    add(
      `the packaged app would load ${server.text}, a development server: on the user's computer nothing runs there (a white window) or another app does`,
      "load the dev server only when !app.isPackaged, and win.loadFile(path.join(__dirname, 'dist', 'index.html')) otherwise",
    );
  }

  const found = new Set<string>();
  for (const file of pages) {
    if (file === null) continue;
    const page = posix.relative(root, file);
    found.add(page);
    const { files, resources } = settings;
    const isOutside = page.startsWith("../");
    if (!existsSync(file)) {
      add(
        `the window loads ${page}, which is not there after the build`,
        "make the build script write that page (vite build writes dist/index.html), or load the page it does write",
      );
    } else if (!files || isOutside) {
      // What is packaged can't be told.
    } else if (!packagedByFiles(files, page)) {
      add(
        `the window loads ${page}, but the build's "files" list leaves it out of the package`,
        `add the page's folder (for example "dist/**/*") to build.files`,
      );
    } else if (
      page.startsWith(`${resources}/`) &&
      !files.some((entry) => entry.replace(/^\.\//, "").startsWith(`${resources}/`))
    ) {
      add(
        `the window loads ${page}, but electron-builder leaves its build-resources folder (${resources}/) out of every package`,
        "build the pages into dist/ instead (Vite's default outDir), and load dist/index.html",
      );
    }
  }
  if (pages.length && !found.size && existsSync(join(appDir, "dist/index.html"))) found.add("dist/index.html");
  if (OWN_PROTOCOL.test(code)) return problems;
  for (const page of found) {
    const [asset] = rootAbsoluteAssets(readText(join(appDir, page)));
    if (!asset) continue;
    add(
      `${page} loads ${asset} from the root of the disk, not from the app (a white window)`,
      "build with relative addresses: base: './' in vite.config",
    );
  }
  const router = pages.length ? pathRouter(dir) : null;
  if (router) {
    add(
      `${router} routes by the page's path, which in the packaged app is the file's path on disk, so no route matches (a blank window)`,
      "use HashRouter / createHashRouter (Vue: createWebHashHistory) instead",
    );
  }
  return problems;
}

/** The text of the project's own files that the main file names. */
function modulesOf(code: string, mainFile: string): string {
  const named = [...code.matchAll(/["'](\.{1,2}\/[^"'\n]+)["']/g)].map(([, name]) => join(dirname(mainFile), name!));
  const files = named.flatMap((path) => ["", ".js", ".cjs", ".mjs", "/index.js"].map((ending) => path + ending));
  return files
    .filter((file) => /\.[cm]?js$/.test(file) && isFile(file))
    .map(readText)
    .join("\n");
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
