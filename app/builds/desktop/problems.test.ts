/*
 * States by example what desktopAppProblems should say about invented desktop apps, and when it
 * should stay silent. problemsOf builds the package as an in-memory map, passes a lookup function
 * for it along with a project folder, and marks doubtful findings with "perhaps". Its calls sit
 * inside the tables, so they run while the tests are being collected, before any test body. The
 * first table wants exactly one finding per row, the second an empty list.
 */
import { posix } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../../workspace/project/fixture.ts";
import { desktopAppProblems } from "./problems.ts";

/**
 * The script has a relative address and isn't in the map itself. Rows that expect no findings rely
 * on this page being accepted as it is.
 */
const PAGE = { "dist/index.html": '<script type="module" src="./assets/index.js"></script>' };
/**
 * The semicolon matters: rows put `else` or another statement right after this text on the same
 * line, which wouldn't parse without it.
 */
const LOADS = 'win.loadFile(path.join(__dirname, "dist", "index.html"));';
const DEV = 'win.loadURL("http://localhost:5173")';

/**
 * `main` may name a file without its extension, as "electron/main" does for electron/main.js, or
 * one that doesn't exist, such as out/main.js. `project` fills the project folder and adds nothing
 * to the package.
 */
type More = { main?: string; project?: Record<string, unknown> };
/** What is said of a packaged app whose main process has this text. */
function problemsOf(text: string, files: Record<string, string> = {}, { main = "main.js", project = {} }: More = {}) {
  // `files` is spread last, so a row can override the main file or the default page. Setting
  // dist/index.html to undefined hides the page, because the key from PAGE is overwritten and the
  // lookup then falls back to null.
  const packed: Record<string, string> = { "package.json": JSON.stringify({ main }), "main.js": text, ...PAGE, ...files };
  // Keys are written without "./", so paths are normalized first. "../ui/index.html" keeps its
  // leading dots and can stand for a file beside the app.
  const found = desktopAppProblems(folderWith(project), (path) => packed[posix.normalize(path)] ?? null);
  // A finding counts as certain unless it's marked as a doubt, so an expected text without
  // "perhaps" also tests that certainty.
  return found.map(({ problem, isDoubt }) => (isDoubt ? `perhaps ${problem}` : problem));
}

// What else the app loads decides the wording. DEV alone is stated as a fact, but after LOADS it
// only gets "perhaps", since the app also has a page of its own. A condition such as `isFirst`,
// which says nothing about packaging, leaves the server a certain problem.
test.each<[what: string, said: string[], problem: string]>([
  ["a development server", problemsOf(DEV), "the packaged app would load http://localhost:5173, a development server"],
  [
    "one behind a condition that always holds",
    problemsOf(`if (isFirst) { ${DEV} } else { app.quit() }`),
    "the packaged app would",
  ],
  [
    "one that nobody replaces",
    problemsOf('win.loadURL(process.env.URL || "http://localhost:3000")'),
    "the packaged app would load",
  ],
  [
    "one that NODE_ENV alone keeps away",
    problemsOf(
      `const isDev = process.env.NODE_ENV !== "production"; win.loadURL(isDev ? "http://127.0.0.1:3000/" : \`file://\${page}\`)`,
    ),
    "the packaged app would load http://127.0.0.1:3000/",
  ],
  ["one with a name", problemsOf('const page = "http://localhost:3000"; win.loadURL(page)'), "the packaged app would load"],
  ["Velmo", problemsOf('win.loadURL("https://www.velmo.example/x")'), "the main process loads https://www.velmo.example/x"],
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
    "a missing page after a first picture",
    problemsOf(`splash.loadFile("a.html"); ${LOADS}`, { "a.html": "", "dist/index.html": undefined! }),
    "the window loads dist/index.html",
  ],
  ["a missing main file", problemsOf("", {}, { main: "out/main.js" }), "package.json's main (out/main.js) is not in the package"],
  [
    "addresses from the top of the disk",
    problemsOf(LOADS, {
      "dist/index.html": '<!-- <script src="/old.js"> --><link rel="icon" href="/i.png"><script src="/assets/index.js">',
    }),
    "dist/index.html loads /assets/index.js from the root of the disk",
  ],
  [
    "Velmo's own id",
    problemsOf(LOADS, {}, { project: { "package.json": { build: { appId: "example.velmo.velmo" } } } }),
    "its appId is Velmo's own",
  ],
  // What may be meant so is told, and stops nobody.
  [
    "a server beside the app's own page",
    problemsOf(`${LOADS} ${DEV}`),
    "perhaps the packaged app would load http://localhost:5173",
  ],
  [
    "a page for development alone",
    problemsOf(`win.loadFile(app.isPackaged ? "dist/index.html" : "src/index.html")`),
    "perhaps the window loads src/index.html",
  ],
  [
    "a router for web addresses",
    problemsOf(LOADS, {}, { project: { "src/ui/main.tsx": "<BrowserRouter>" } }),
    "perhaps src/ui/main.tsx routes by the page's path",
  ],
])("%s is named", (_what, said, problem) => {
  // Without the exact count, an extra finding behind the expected one would go unnoticed.
  expect(said).toHaveLength(1);
  // Compares only the beginning, so rows can stop at the part that matters to them, such as the
  // address or the page.
  expect(said[0]!.startsWith(problem)).toBe(true);
});

// These rows guard against false alarms, mostly by a small change to a reported case. DEV is
// accepted once the app listens on a port itself, in the main file or in server.js, or spawns a
// program that may serve the pages. An early return in the packaged branch has the same effect as
// an `else`. The router's name in a comment must not count, since the code below it uses
// HashRouter.
test.each<[what: string, said: string[]]>([
  ["a sound app", problemsOf(`if (app.isPackaged) ${LOADS} else ${DEV}`)],
  ["one that returns early", problemsOf(`if (app.isPackaged) { ${LOADS} return; } ${DEV}`)],
  ["what stands in comments", problemsOf(`// ${DEV}\n/* win.loadFile("old.html") */ ${LOADS} // see http://localhost:5173`)],
  ["a choice at run time", problemsOf('win.loadFile(process.argv[2] ?? pick("a.html"))')],
  ["a local model", problemsOf(`fetch("http://localhost:11434/api"); ${LOADS}`)],
  ["its own server", problemsOf('http.createServer(serve).listen(4000); win.loadURL("http://localhost:4000")')],
  ["a server in a file of its own", problemsOf(`require("./server"); ${DEV}`, { "server.js": "express().listen(5173)" })],
  ["a program that serves the pages", problemsOf(`spawn(path.join(__dirname, "backend")); ${DEV}`)],
  ["a page beside the app", problemsOf('win.loadFile(path.join(__dirname, "../ui/index.html"))', { "../ui/index.html": "" })],
  [
    "a router that knows files",
    problemsOf(LOADS, {}, { project: { "src/main.jsx": "// not BrowserRouter: files have no paths\n<HashRouter>" } }),
  ],
  ["its own protocol", problemsOf(`protocol.handle("app", serve); ${LOADS}`, { "dist/index.html": '<script src="/a.js">' })],
])("%s is not accused", (_what, said) => expect(said).toEqual([]));
