import { expect, test } from "vitest";
import { folderWith } from "../../workspace/project/fixture.ts";
import { desktopAppProblems } from "./problems.ts";

const PAGE = { "dist/index.html": '<script type="module" src="./assets/index.js"></script>' };
const LOADS = 'win.loadFile(path.join(__dirname, "dist", "index.html"));';
const DEV = 'win.loadURL("http://localhost:5173")';

/** What is said of an app whose main process has this text. */
function problemsOf(main: string, files: Record<string, unknown> = {}, build: object = {}, more: object = {}) {
  const manifest = { main: "main.js", build, ...more };
  return desktopAppProblems(folderWith({ "package.json": manifest, "main.js": main, ...PAGE, ...files })).map(
    ({ problem }) => problem,
  );
}

test.each<[what: string, said: string[], problem: string]>([
  ["a development server", problemsOf(DEV), "the packaged app would load http://localhost:5173, a development server"],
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
    "the window loads dist/main.html, which is not there",
  ],
  [
    "a missing page beside the main file's folder",
    problemsOf(
      "",
      { "electron/main.js": `win.loadURL("file://" + path.join(__dirname, "../out/index.html") + "#start")` },
      {},
      {
        main: "electron/main",
      },
    ),
    "the window loads out/index.html, which is not there",
  ],
  [
    "a missing main file",
    problemsOf("", {}, {}, { main: "dist-electron/main.js" }),
    "package.json's main (dist-electron/main.js) does not exist",
  ],
  [
    "a page left out",
    problemsOf(LOADS, {}, { files: ["main.js", "dist-*/**", "!dist"] }),
    "the window loads dist/index.html, but the build's",
  ],
  [
    "a page among the icons",
    problemsOf('win.loadFile("build/index.html")', { "build/index.html": "" }),
    "the window loads build/index.html, but electron-builder leaves its build-resources folder (build/)",
  ],
  [
    "addresses from the top of the disk",
    problemsOf(LOADS, {
      "dist/index.html": '<!-- <script src="/old.js"> --><link rel="icon" href="/i.png"><script src="/assets/index.js">',
    }),
    "dist/index.html loads /assets/index.js from the root of the disk",
  ],
  [
    "a router for web addresses",
    problemsOf(LOADS, { "src/ui/main.tsx": "<BrowserRouter>" }),
    "src/ui/main.tsx routes by the page's path",
  ],
  ["Velmo's own id", problemsOf(LOADS, {}, { appId: "example.velmo.velmo" }), "its appId is Velmo's own"],
])("%s is named before the app is packaged", (_what, said, problem) => expect(said).toEqual([expect.stringContaining(problem)]));

test.each<[what: string, said: string[]]>([
  ["a sound app", problemsOf(`if (app.isPackaged) ${LOADS} else ${DEV}`)],
  ["what stands in comments", problemsOf(`// ${DEV}\n/* win.loadFile("old.html") */ ${LOADS} // see http://localhost:5173`)],
  [
    "a choice at run time",
    problemsOf(`if (process.argv.includes("--dev")) ${DEV}; else win.loadFile(process.env.PAGE ?? pick("a.html"))`),
  ],
  ["a local model", problemsOf(`fetch("http://localhost:11434/api"); ${LOADS}`)],
  ["its own server", problemsOf('http.createServer(serve).listen(4000); win.loadURL("http://localhost:4000")')],
  ["a server in a file of its own", problemsOf(`require("./server"); ${DEV}`, { "server.js": "express().listen(5173)" })],
  ["a program that serves the pages", problemsOf(`spawn(path.join(__dirname, "backend")); ${DEV}`)],
  ["pages that lie in other patterns", problemsOf(LOADS, {}, { files: ["main.js", "{dist,out}/**/*"] })],
  ["exclusions alone", problemsOf(LOADS, {}, { files: ["!src"] })],
  ["a folder by its name", problemsOf(LOADS, {}, { files: ["./dist/", "main.js"] })],
  [
    "what react-scripts brings along",
    problemsOf('win.loadFile("build/index.html")', { "build/index.html": "" }, {}, { dependencies: { "react-scripts": "5" } }),
  ],
  [
    "settings in another language",
    problemsOf(
      'win.loadFile("build/index.html")',
      { "build/index.html": "", "electron-builder.yml": "" },
      {},
      { build: undefined },
    ),
  ],
  [
    "an app in a folder of its own",
    problemsOf(
      "",
      { "app/package.json": { main: "start" }, "app/start.js": 'win.loadFile("x.html")', "app/x.html": "" },
      {},
      { main: undefined },
    ),
  ],
  ["a router that knows files", problemsOf(LOADS, { "src/main.jsx": "// not BrowserRouter: files have no paths\n<HashRouter>" })],
  ["a router for the web beside it", problemsOf(LOADS, { "src/main.jsx": "const Router = isFile ? HashRouter : BrowserRouter" })],
  ["its own protocol", problemsOf(`protocol.handle("app", serve); ${LOADS}`, { "dist/index.html": '<script src="/a.js">' })],
])("%s is not accused", (_what, said) => expect(said).toEqual([]));
