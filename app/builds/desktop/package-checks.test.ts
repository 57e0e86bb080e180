/*
 * Runs desktopAppProblems on small invented apps and compares the start of what it reports.
 * problemsOf keeps the package as an in-memory map from path to text, while the project's own
 * files go through folderWith, because builder settings and router sources are read from a folder.
 * The rows call problemsOf while the tables are being built, so an exception there stops the whole
 * file from loading instead of failing one test. Rows of the first table must yield exactly one
 * problem, those of the second none.
 */
import { posix } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { desktopAppProblems } from "./package-checks.ts";

/**
 * The relative script address keeps this page out of the root-absolute check. The script itself
 * isn't in the package, which goes unreported because only pages are looked up, not their assets.
 */
const PAGE = { "dist/index.html": '<script type="module" src="./assets/index.js"></script>' };
/**
 * With main.js at the top of the package, `__dirname` becomes /app, so the page resolves to
 * /app/dist/index.html and is looked up as dist/index.html, the key in PAGE. The semicolon is
 * needed by rows that continue with `else`.
 */
const LOADS = 'win.loadFile(path.join(__dirname, "dist", "index.html"));';
const DEV = 'win.loadURL("http://localhost:5173")';

/**
 * `main` is written to package.json unchanged, so it may lack an extension: "electron/main" is
 * found as electron/main.js. `project` holds files of the project folder, which the package lookup
 * never sees.
 */
type More = { main?: string; project?: Record<string, unknown> };
/** Returns the problems found in a packaged app with this main process. */
function problemsOf(text: string, files: Record<string, string | null> = {}, { main = "main.js", project = {} }: More = {}) {
  // Later spreads win, so a row can replace the main file or the default page, or remove a file by
  // setting it to null.
  const packed: Record<string, string | null> = { "package.json": JSON.stringify({ main }), "main.js": text, ...PAGE, ...files };
  // The checker goes through this list only if a window's page is known at run time alone. A page
  // set to null is still listed, but reads as missing.
  const pages = Object.keys(packed).filter((path) => path.endsWith(".html"));
  // Normalizing lets "./window.js" and "window.js" reach the same key and keeps a leading "../".
  // Unknown paths must give null, not undefined: the checker compares with null strictly and would
  // take undefined for an existing file.
  const found = desktopAppProblems(folderWith(project), (path) => packed[posix.normalize(path)] ?? null, pages);
  // Puts the certainty into the text, so a row also fails if a proven problem becomes a warning or
  // the reverse.
  return found.map(({ problem, isProven }) => (isProven ? problem : `perhaps ${problem}`));
}
const NO_PAGE = { "dist/index.html": null };
/**
 * Only /assets/a.js may be reported: the first script is in a comment, and a link counts only as a
 * stylesheet or modulepreload. As every remaining script is root-absolute, the problem is proven
 * if this is the only page loaded.
 */
const ABSOLUTE = {
  "dist/index.html": '<!-- <script src="/old.js"> --><link rel="icon" href="/i.png"><script src="/assets/a.js">',
};

test.each<[what: string, said: string[], problem: string]>([
  [
    "a missing page",
    problemsOf('const __dirname = dirname(fileURLToPath(import.meta.url)); win?.loadFile(join(__dirname, "dist", "main.html"))'),
    "the window loads dist/main.html, which is not in the package",
  ],
  [
    "a missing page beside the main file's folder",
    problemsOf(
      "",
      { "electron/main.js": `win.loadURL("file://" + path.join(__dirname, "../out/index.html") + "#start")` },
      { main: "electron/main" },
    ),
    "the window loads out/index.html, which is not in the package",
  ],
  [
    "a missing page that is only used in production",
    problemsOf(`const isDev = !electron_1.app.isPackaged; if (isDev) { ${DEV} } else { ${LOADS} }`, NO_PAGE),
    "the window loads dist/index.html",
  ],
  ["a missing main file", problemsOf("", {}, { main: "out/main.js" }), "package.json's main (out/main.js) is not in the package"],
  [
    "Velmo's own id",
    problemsOf(LOADS, {}, { project: { "package.json": { build: { appId: "example.velmo.velmo" } } } }),
    "its appId is Velmo's own",
  ],
  // Uncertain problems are reported, but don't fail the build.
  ["a development server", problemsOf(DEV), "perhaps the packaged app may load http://localhost:5173: "],
  [
    "a development server despite an unrelated isPackaged check",
    problemsOf(`if (app.isPackaged) update(); ${DEV}`),
    "perhaps the packaged app may",
  ],
  [
    "a development server in an app that starts other programs",
    problemsOf(`spawn("git"); ${DEV}`),
    "perhaps the packaged app may load",
  ],
  [
    "a development server in a variable",
    problemsOf('let page = "http://[::1]:3000"; win.loadURL(page)'),
    "perhaps the packaged app",
  ],
  [
    "a development server in another file",
    problemsOf('require("./window")', { "window.js": DEV }),
    "perhaps the packaged app may load",
  ],
  [
    "a development server that only NODE_ENV excludes",
    problemsOf(`win.loadURL(process.env.NODE_ENV !== "production" ? "http://127.0.0.1:3000/" : \`file://\${page}\`)`),
    "perhaps the packaged app may load http://127.0.0.1:3000/",
  ],
  [
    "Velmo",
    problemsOf('win.loadURL("https://www.velmo.example/x")'),
    "perhaps the main process loads https://www.velmo.example/x",
  ],
  [
    "a missing page after a splash screen",
    problemsOf(`splash.loadFile("a.html"); ${LOADS}`, { "a.html": "", ...NO_PAGE }),
    "perhaps the window loads dist/index.html",
  ],
  [
    "a missing page where another file opens the window",
    problemsOf(`if (isDev) win.loadFile("src/index.html"); else require("./window")`, { "window.js": LOADS }),
    "perhaps the window loads src/index.html",
  ],
  ["a page at the top of the disk", problemsOf('win.loadURL("file:///index.html")'), "perhaps the window loads ../index.html"],
  [
    "scripts with root-absolute URLs",
    problemsOf(`if (url.protocol === "https:") open(url); ${LOADS}`, ABSOLUTE),
    "dist/index.html loads /assets/a.js from the root",
  ],
  [
    "a root-absolute script beside one that loads",
    problemsOf(LOADS, { "dist/index.html": '<script src="/count.js"></script><script src="./app.js"></script>' }),
    "perhaps dist/index.html loads /count.js",
  ],
  [
    "root-absolute asset URLs in an app that intercepts files",
    problemsOf(`session.defaultSession.protocol.handle("file", serve); ${LOADS}`, ABSOLUTE),
    "perhaps dist/index.html loads /assets/a.js",
  ],
  [
    "root-absolute asset URLs in one of two pages",
    problemsOf(`splash.loadFile("a.html"); ${LOADS}`, { "a.html": "", ...ABSOLUTE }),
    "perhaps dist/index.html loads /assets/a.js",
  ],
  [
    "root-absolute asset URLs if the page is chosen at run time",
    problemsOf("win.loadFile(page)", ABSOLUTE),
    "perhaps dist/index.html loads",
  ],
  [
    "a router for web addresses",
    problemsOf(LOADS, {}, { project: { "src/ui/main.tsx": "<BrowserRouter>" } }),
    "perhaps src/ui/main.tsx routes by the page's path",
  ],
])("reports %s", (_what, said, problem) => {
  // Also catches a second, unwanted report, and stops the test before the next line reads an
  // element that may not exist.
  expect(said).toHaveLength(1);
  expect(said[0]!.startsWith(problem)).toBe(true);
});

test.each<[what: string, said: string[]]>([
  ["a sound app", problemsOf(`if (app.isPackaged) ${LOADS} else ${DEV}`)],
  ["a page for development alone", problemsOf(`win.loadFile(app.isPackaged ? "dist/index.html" : "src/index.html")`)],
  ["a server that only a variable names", problemsOf(`const url = process.env.URL; if (url) win.loadURL(url); else ${LOADS}`)],
  ["URLs in comments", problemsOf(`// ${DEV}\n/* win.loadFile("old.html") */ ${LOADS} // see http://localhost:5173`)],
  ["a local model", problemsOf(`fetch("http://localhost:11434/api"); ${LOADS}`)],
  ["a page beside the app", problemsOf('win.loadFile(path.join(__dirname, "../ui/index.html"))', { "../ui/index.html": "" })],
  [
    "a hash router",
    problemsOf(LOADS, {}, { project: { "src/main.jsx": "// not BrowserRouter: files have no paths\n<HashRouter>" } }),
  ],
  ["its own protocol", problemsOf('protocol.handle("app", serve); win.loadURL("app://notes/")', ABSOLUTE)],
])("accepts %s", (_what, said) => expect(said).toEqual([]));
