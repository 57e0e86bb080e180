/*
 * Checks how a folder's files decide what kind of project it is, how it is started and whether its
 * packages must be installed first. Tests build real folders with `folderWith` from a map of file
 * names to contents, pass their paths to the code and compare the plain results, so nothing is
 * installed or started. The detection table covers whole folders, while later tests take single
 * steps apart: the port, reloading, script arguments, installs, workspaces and the fingerprint of
 * a permission. Tests of installs and workspaces change their folder as they go, so their
 * statements depend on the order.
 */
import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { commandsToRun, detectProject, projectRun, runFingerprint } from "./detect.ts";
import { portKindFor, reloadsOnEdit, runScriptArgs, withPort } from "./dev-command.ts";
import { folderWith } from "./fixture.ts";
import { needsInstall, recordInstall } from "./packages.ts";

/**
 * Builds the file map for a project with a package.json, with "*" as the version of every
 * dependency. `more` is spread last, so it can add fields such as `devDependencies` and would
 * replace `scripts` if it named them. For example, `pkg(["vite"], { dev: "vite" })` gives
 * `dependencies: { vite: "*" }` and that one script.
 */
const pkg = (dependencies: string[], scripts: Record<string, string> = {}, more = {}) => ({
  "package.json": { dependencies: Object.fromEntries(dependencies.map((name) => [name, "*"])), scripts, ...more },
});
/**
 * Makes a folder a plain site, so rows that spread it show what wins when something else lies
 * beside an index.html.
 */
const html = { "index.html": "<h1>Hello</h1>" };

describe("detects", () => {
  // A row holds a title, the folder's files and the fields that matter; other fields of the result
  // are ignored. Many rows fix an order of precedence: Next wins over Vite because its row in
  // `FRAMEWORKS` comes first, and a previewable app is returned before the Xcode check. The last
  // row has 8 broken notebooks, above the limit of 5, so the reason starts with a count and names
  // just five.
  test.each<[string, Record<string, unknown>, Record<string, unknown>]>([
    ["only dot files", { ".env": "A=1", ".DS_Store": "" }, { kind: "empty", git: false }],
    ["only a repository", { ".git/": "" }, { kind: "empty", git: true }],
    ["nothing that runs", { "notes.txt": "" }, { kind: "unknown", reason: "No package.json or index.html found." }],
    [
      "a design prototype alone",
      { ".velmo/preview/index.html": "" },
      { kind: "static", framework: "design-artifact", previewable: true },
    ],
    ["an app beside a prototype", { ...html, ".velmo/preview/index.html": "" }, { framework: "static" }],
    ["a plain site", { ...html, "public/index.html": "" }, { kind: "static", frameworkLabel: "HTML/CSS/JS", root: undefined }],
    [
      "a site one folder down",
      { "src/index.html": "", "public/index.html": "" },
      { kind: "static", root: expect.stringMatching(/public$/) },
    ],
    [
      "a PHP site with one plain page",
      { "index.php": "", "impressum.html": "" },
      { previewable: false, reason: expect.stringContaining("run `php -S localhost:8000` yourself") },
    ],
    ["a PHP site whose first page is plain", { ...html, "index.php": "" }, { kind: "static", previewable: true }],
    ["a site with notebooks", { ...html, "a.ipynb": "{}" }, { kind: "static" }],
    [
      "broken package.json",
      { "package.json": "{" },
      { kind: "node", previewable: false, reason: "package.json is not valid JSON." },
    ],
    ["Next beside Vite", pkg(["next", "vite"], { dev: "next dev" }), { framework: "next", command: { portKind: "next" } }],
    ...(["^3.11.0", "^5.2.0"] as const).map((version): [string, Record<string, unknown>, Record<string, unknown>] => [
      `webpack's server ${version}`,
      pkg([], { start: "webpack serve --open" }, { devDependencies: { "webpack-dev-server": version } }),
      { command: { portKind: version === "^3.11.0" ? null : "webpack" } },
    ]),
    ["a Vite configuration file", { ...pkg(["react"], { dev: "vite" }), "vite.config.mjs": "" }, { framework: "vite-react" }],
    [
      "an extension in src",
      { ...pkg(["vite"], { dev: "vite" }), "src/manifest.json": { manifest_version: 3 } },
      { kind: "browser-extension", noPreview: true },
    ],
    ["a manifest of something else", { ...html, "manifest.json": { manifest_version: "3" } }, { kind: "static" }],
    [
      "a large data file with that name",
      { ...html, "manifest.json": `{"manifest_version":3}${" ".repeat(3e6)}` },
      { kind: "static" },
    ],
    [
      "a Safari extension",
      { "Dark.xcodeproj/": "", "Shared (App)/": "" },
      { kind: "safari-extension", reason: expect.stringContaining("Open Dark.xcodeproj in Xcode") },
    ],
    ["an Xcode project", { "Dark.xcodeproj/": "" }, { frameworkLabel: "Xcode project", noPreview: true }],
    [
      "a web app beside an Xcode project",
      { ...pkg(["vite"], { dev: "vite" }), "Dark.xcodeproj/": "" },
      { framework: "vite", previewable: true },
    ],
    [
      "a Flask app",
      { "app.py": "from flask import Flask", "templates/index.html": "" },
      { previewable: false, reason: expect.stringContaining("run `flask run` yourself") },
    ],
    ["a desktop app", pkg(["electron"], { dev: "electron ." }), { kind: "desktop-app", noPreview: true }],
    [
      "a page that Electron packages later",
      pkg(["electron", "vite", "react"], { dev: "vite" }),
      { framework: "vite-react", previewable: true },
    ],
    ["a phone app", pkg(["expo"], { start: "expo start" }), { kind: "node", mobile: true, noPreview: true }],
    [
      "a phone app with a web target",
      pkg(["expo", "react-native-web"]),
      { command: { bin: "npx", args: ["expo", "start", "--web"], portKind: "port", reloadsOnEdit: true } },
    ],
    [
      "a phone app without a start",
      pkg(["react-native", "react-native-web"], { serve: "x" }),
      { previewable: false, noPreview: undefined, reason: "package.json has no dev, start or serve script." },
    ],
    [
      "a page beside a package.json that starts nothing",
      { ...pkg([], { test: "x" }), ...html },
      { kind: "static", previewable: true },
    ],
    [
      "a page that loads files of its packages",
      { ...pkg(["todo-css"], {}), "index.html": '<link rel=stylesheet href="node_modules/todo-css/index.css">' },
      { kind: "static", packageManager: "npm", needsInstall: true },
    ],
    [
      "a fresh workspace of packages",
      { ...pkg([], { dev: "pnpm -r --parallel dev" }), "pnpm-workspace.yaml": "packages: [a]" },
      { packageManager: "pnpm", needsInstall: true, command: { portKind: null, several: true } },
    ],
    [
      "a Tauri starter",
      { ...pkg(["@tauri-apps/cli"], { tauri: "tauri" }), "src/index.html": "", "src-tauri/": "" },
      { frameworkLabel: "Tauri desktop app", noPreview: true, reason: expect.stringContaining("npm run tauri dev") },
    ],
    [
      "a Tauri starter around a page",
      { ...pkg(["@tauri-apps/cli", "vite", "react"], { dev: "vite" }), "src-tauri/": "" },
      { frameworkLabel: "Tauri (React + Vite)", previewable: true },
    ],
    ["a Nest starter", pkg(["@nestjs/core", "vite"], { start: "nest start" }), { frameworkLabel: "NestJS", previewable: true }],
    [
      "a broken notebook",
      { "work/a.ipynb": "[]" },
      {
        kind: "notebook",
        reason: expect.stringMatching(/work.a\.ipynb: NOT a valid notebook -- The top level must be a JSON object\.$/),
      },
    ],
    [
      "a folder full of notebooks",
      Object.fromEntries([..."abcdefgh"].map((name) => [`${name}.ipynb`, "[]"])),
      { reason: expect.stringMatching(/Notebook check: 0 of 8 notebooks are valid\. (?:.\.ipynb: NOT [^.]*\. ?){5}$/) },
    ],
  ])("%s", (_name, files, expected) => {
    // `toMatchObject` fails on an expected key that is absent, even if the expected value is
    // undefined. The two defaults let a row demand `root: undefined`; they stand before the spread
    // so that a detected value replaces them.
    const { command, ...project } = detectProject(folderWith(files));
    expect({ root: undefined, noPreview: undefined, ...project, command }).toMatchObject(expected);
  });

  // The missing kind is returned before the prototype's folder is looked up, so the reason for the
  // missing folder is kept.
  test("a missing folder is no prototype", () => {
    expect(detectProject("/nowhere/at/all")).toMatchObject({ kind: "missing", reason: "The folder does not exist." });
  });

  // The page at the root is previewable, so without `design` it would win, as the row "an app
  // beside a prototype" expects. The result's root must point into the prototype's folder, not at
  // the project.
  test("a prototype has priority over an app if `design` is set", () => {
    const dir = folderWith({ ...html, ".velmo/preview/index.html": "" });
    expect(detectProject(dir, { design: true })).toMatchObject({
      framework: "design-artifact",
      root: join(dir, ".velmo/preview"),
    });
  });

  // A row gives files beside package.json, fields inside it, and the expected manager with the
  // source of that choice. yarn.lock wins over package-lock.json, and an unsupported manager such
  // as deno falls back to npm with the source "default".
  test.each([
    [{ "yarn.lock": "", "package-lock.json": "{}" }, {}, "yarn", "yarn.lock"],
    [{}, { packageManager: "pnpm@9.1.0" }, "pnpm", "packageManager"],
    [{}, { packageManager: "deno@2" }, "npm", "default"],
  ])("the package manager, with %j and %j: %s", (files, fields, name, source) => {
    const project = detectProject(folderWith({ ...pkg([], { dev: "vite" }, fields), ...files }));
    expect(project).toMatchObject({ packageManager: name, packageManagerSource: source });
  });
});

// Null means that no way to set the port was recognised. Names must match as whole words ("invite"
// is not Vite), a script with a port of its own is left alone, and so are scripts that run several
// programs at once. In `vite 2>&1` the `&` belongs to a redirection, so it doesn't count as a
// background command.
test.each([
  ["next dev --turbo", "next"],
  ["node -r dotenv/config node_modules/.bin/next", "next"],
  ["pnpm -r dev && vite", null],
  ["vite --open", "vite"],
  ["react-router dev", "vite"],
  ["nuxt dev", null],
  ["invite", null],
  ["ng serve", "port"],
  ["npx @11ty/eleventy --serve", "port"],
  ["eleventy --serve --port=8081", null],
  ["webpack serve --open --config webpack.config.dev.js", "webpack"],
  ["webpack serve", null],
  ['concurrently "vite" "node api.js"', null],
  ["node api.js & vite", null],
  ["tsc && vite 2>&1", "vite"],
  ["netlify dev", null],
  ["vite build && serve -s dist", null],
])("%s gets its port as %s", (script, kind) => expect(portKindFor(script)).toBe(kind));

test("edits appear without a restart only if the server watches files", () => {
  const watching = [
    "vite",
    "npx vite --open",
    "next dev --turbo",
    "vite build --watch",
    "react-router dev",
    "vitepress dev docs",
    "nodemon server.js",
    "webpack serve",
    "eleventy --quiet --serve",
  ];
  // Near misses: `vite build && vite preview` serves a finished build, `vite-node` merely starts
  // with a known name, and in `eleventy && x --serve` the flag belongs to another command.
  const still = [
    "vite build && vite preview",
    "node server.js",
    "next start",
    "serve",
    "vite-node app.ts",
    "eleventy && x --serve",
  ];
  // One comparison covers both lists, since `filter` keeps the order: a watching script that isn't
  // recognised is absent from the result, and a still one that is recognised appears as an extra
  // entry.
  expect([...watching, ...still].filter((script) => reloadsOnEdit(script))).toEqual(watching);
});

test("script arguments match the package manager, and unsafe names are rejected", () => {
  // `as const` makes `args` read-only, so the calls below pass a copy of it.
  const command = { args: ["run", "dev"], script: "dev", portKind: "port", reloadsOnEdit: true } as const;
  // npm passes options on to the script only after `--`, whereas pnpm hands them over directly.
  expect(withPort({ ...command, args: [...command.args], bin: "npm" }, 3000)).toEqual(["run", "dev", "--", "--port", "3000"]);
  expect(withPort({ ...command, args: [...command.args], bin: "pnpm" }, 3000)).toEqual(["run", "dev", "--port", "3000"]);
  expect(withPort({ ...command, args: ["run", "dev"], bin: "yarn", portKind: "webpack" }, 3000)).toContain("--no-open");
  expect(runScriptArgs("npm", "dev", ["--port", 3000])).toEqual(["run", "dev", "--", "--port", "3000"]);
  // A name with a space or an argument with shell syntax throws instead of being quoted or
  // dropped.
  expect(() => runScriptArgs("npm", "dev it")).toThrow('Refusing to run a script named "dev it".');
  expect(() => runScriptArgs("npm", "dev", ["$(id)"])).toThrow('Refusing an unsafe argument "$(id)".');
});

test("packages are installed if one is missing or package.json has changed, and only once", () => {
  // Nothing is in node_modules yet, so both packages are missing.
  expect(needsInstall(folderWith(pkg(["@scope/a", "b"])))).toBe(true);
  const installed = folderWith({
    ...pkg(["@scope/a", "b"]),
    "node_modules/@scope/a/package.json": {},
    "node_modules/b/index.js": "",
    "node_modules/.package-lock.json": "{}",
  });
  // The folder of `b` exists, but without a package.json the package counts as missing, despite
  // npm's marker file.
  expect(needsInstall(installed)).toBe(true);
  writeFileSync(join(installed, "node_modules/b/package.json"), "{}");
  // `utimesSync` takes seconds, hence the division of the milliseconds.
  const touch = (file: string, ms: number) => utimesSync(join(installed, file), ms / 1000, ms / 1000);
  const then = Date.now() - 60_000;
  touch("node_modules/.package-lock.json", then);
  // package.json may be slightly newer than the marker, as both are written during one install:
  // 800 ms later still counts as unchanged, 1200 ms later as a change.
  touch("package.json", then + 800);
  expect(needsInstall(installed)).toBe(false);
  touch("package.json", then + 1200);
  expect(needsInstall(installed)).toBe(true);
  recordInstall(installed, true);
  expect(needsInstall(installed)).toBe(false);
  // Interrupted before npm has written its marker, with all packages installed.
  rmSync(join(installed, "node_modules/.package-lock.json"));
  // An install recorded as unfinished must be repeated, even though both packages are in place.
  recordInstall(installed, false);
  expect(needsInstall(installed)).toBe(true);
  // npm creates no node_modules for projects without dependencies.
  expect(needsInstall(folderWith(pkg([], { dev: "node server.js" })))).toBe(false);
  // Vite creates node_modules for its cache, even if packages are elsewhere.
  expect(needsInstall(folderWith({ ...pkg(["vite"]), ".pnp.cjs": "", "node_modules/.vite/": "" }))).toBe(false);
});

test("a package of a workspace uses the workspace's packages and package manager", () => {
  // The lock file is only in the workspace's root. `web` has neither a lock file nor a
  // node_modules of its own, so yarn and the installed packages must be found from the folder
  // above.
  const dir = folderWith({
    "package.json": { workspaces: ["web", "lib"] },
    "yarn.lock": "",
    "lib/package.json": {},
    "web/package.json": { dependencies: { lib: "*" }, scripts: { dev: "vite" } },
  });
  const web = join(dir, "web");
  expect(commandsToRun(detectProject(web))).toEqual(["yarn install", "yarn run dev"]);
  // Imitates a finished yarn install: `lib` is linked into the root's node_modules and yarn's
  // marker is present. The install command then disappears for `web`.
  mkdirSync(join(dir, "node_modules"));
  symlinkSync(join(dir, "lib"), join(dir, "node_modules/lib"));
  writeFileSync(join(dir, "node_modules/.yarn-integrity"), "");
  expect(commandsToRun(detectProject(web))).toEqual(["yarn run dev"]);
});

test("a permission to run becomes invalid when the commands or their scripts change", () => {
  const files = pkg(["vite"], { dev: "vite", postinstall: "echo 1", test: "a" });
  // The spread is shallow, so a changed "package.json" replaces the whole entry; calls must
  // therefore repeat the fields that stay the same.
  const print = (changed: Record<string, unknown>) => runFingerprint(folderWith({ ...files, ...changed }));
  // The hashed text holds both command lines and then the scripts in a fixed order: dev "vite",
  // postinstall "echo 1", and null for absent ones such as preinstall or predev. Reordering these
  // names or leaving out the nulls would change the hash and make stored permissions invalid.
  const first = print({});
  // Hashes are stored, so the result must never change.
  expect(first).toBe("bf87ff10580c0daa376949247c08543a2e15f52d42f66e4b6d1e753ef70be4e4");
  const dir = folderWith(files);
  expect(commandsToRun(detectProject(dir))).toEqual(["npm install", "npm run dev"]);
  const commands = [
    { text: "npm install", starts: ["echo 1"] },
    { text: "npm run dev", starts: ["vite"] },
  ];
  // Vite isn't installed, so the install is listed even without `reinstall`. Its `starts` has just
  // the postinstall text, because the other install scripts don't exist.
  expect(projectRun(dir, false).commands).toEqual(commands);
  // A run may install the packages again.
  const installed = folderWith(pkg([], { dev: "vite", postinstall: "echo 1" }));
  // Without dependencies no install is needed, so only the dev command remains; `again` adds the
  // install back, with its script.
  expect([false, true].map((again) => projectRun(installed, again).commands)).toEqual([commands.slice(1), commands]);
  // The `test` script is not started by a run, so editing it keeps the permission, while editing
  // `postinstall` ends it.
  expect(print(pkg(["vite"], { dev: "vite", postinstall: "echo 1", test: "b" }))).toBe(first);
  expect(print(pkg(["vite"], { dev: "vite", postinstall: "echo 2", test: "a" }))).not.toBe(first);
  // A plain page has no command and needs no install, so there is nothing to permit.
  expect(runFingerprint(folderWith(html))).toBeNull();
});
