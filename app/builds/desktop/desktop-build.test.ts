/*
 * Runs whole desktop builds through `ProjectBuild` in temporary projects, with a small script in
 * place of the real packager. Each test starts a build and then compares the returned snapshot
 * with the files left on disk. The fake writes a real asar layout, so the checks of the packaged
 * app read true contents, and a `packs` file in the project decides what lands in the package.
 * Builds within one test share a folder, so later steps depend on what earlier ones left there.
 */
import { chmodSync, existsSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { describeBuild } from "../describe.ts";
import { servicesForTest } from "../fixture.ts";
import { ProjectBuild } from "../project-build.ts";

/** Fake electron-builder: packages the folder `dist`, or the files listed in `packs`, and writes the same output files as the real one. */
const BUILDER = `#!/usr/bin/env node
const fs = require("fs");
const out = process.argv.find((word) => word.startsWith("-c.directories.output=")).split("=")[1];
const packed = fs.existsSync("packs") ? fs.readFileSync("packs", "utf8").split(" ") : ["dist"];
const contents = [];
const size = () => contents.reduce((sum, { length }) => sum + length, 0);
const folder = (names, at) => ({ files: Object.fromEntries(names.map((name) => [name, entry(at + name)])) });
function entry(path) {
  if (fs.statSync(path).isDirectory()) return folder(fs.readdirSync(path), path + "/");
  const offset = String(size());
  return { offset, size: contents[contents.push(fs.readFileSync(path)) - 1].length };
}
const list = Buffer.from(JSON.stringify(folder(["package.json", "main.js", ...packed], "")));
const room = Math.ceil(list.length / 4) * 4;
const sizes = Buffer.from(Uint32Array.of(4, room + 8, room + 4, list.length).buffer);
const app = Buffer.concat([sizes, list, Buffer.alloc(room - list.length), ...contents]);
fs.mkdirSync(out + "/linux-unpacked/resources", { recursive: true });
fs.writeFileSync(out + "/linux-unpacked/resources/app.asar", app);
fs.writeFileSync(out + "/Notes-" + require(process.cwd() + "/package.json").version + ".AppImage", app);
fs.writeFileSync(out + "/builder-debug.yml", "x: 1");
`;

/**
 * Creates an Electron project whose main script is `main`. Entries in `more` come last, so a test
 * can replace a default file, `package.json` included, as well as add some.
 */
function notes(main: string, more: Record<string, unknown> = {}) {
  // The packager's own output folder lies inside `dist`, which is itself packaged. So results of
  // the person's own builds would end up in the app unless they are put aside during a build.
  const manifest = (version: string) => ({
    name: "notes",
    version,
    main: "main.js",
    devDependencies: { electron: "1", "electron-builder": "1" },
    build: { files: ["main.js", "dist/**/*"], directories: { output: "dist/by-hand" } },
    scripts: { build: "mkdir -p dist && cp page.html dist/index.html" },
  });
  const dir = folderWith({
    "package.json": manifest("1.0.0"),
    "main.js": main,
    "page.html": "<p>Notes</p>",
    "node_modules/.bin/electron-builder": BUILDER,
    "node_modules/electron-builder/package.json": {},
    "node_modules/electron/package.json": {},
    ...more,
  });
  // The fake is started as a program through `npx`, so its file must be executable.
  chmodSync(join(dir, "node_modules/.bin/electron-builder"), 0o755);
  const setVersion = (version: string) => writeFileSync(join(dir, "package.json"), JSON.stringify(manifest(version)));
  const services = servicesForTest();
  return { dir, setVersion, build: new ProjectBuild(dir, services), leftovers: () => readdirSync(services.workFolder) };
}

test("packages a desktop app without including the artifacts of earlier builds, and preserves those", async () => {
  const { dir, setVersion, build, leftovers } = notes('win.loadFile("dist/index.html")', {
    "dist/notes-0.9.0.apk": "earlier",
    "dist/by-hand/builder-debug.yml": "",
    "dist/by-hand/linux-unpacked/notes": "x".repeat(1e5),
  });
  // Package sizes show whether earlier artifacts slipped in. The three versions have equally long
  // names, so each `package.json` has the same length and clean packages are equally large. If the
  // second package held the first, it would be bigger.
  const sizes = [];
  for (const version of ["1.0.0", "1.1.0", "1.2.0"]) {
    setVersion(version);
    const made = await build.start({ kind: "desktop" });
    const file = join(dir, `dist/desktop/Notes-${version}.AppImage`);
    expect(made).toMatchObject({ status: "succeeded", artifacts: [{ kind: "desktop", file }] });
    // The unpacked folder is moved to `dist/desktop` too, but only names with a shippable ending
    // are reported as artifacts, here the AppImage.
    expect(made.artifacts).toHaveLength(1);
    sizes.push(statSync(file).size);
  }
  // Both the temporary output and the stashed artifacts must be gone from the work folder once the
  // builds end.
  expect(leftovers()).toEqual([]);
  expect(sizes).toEqual([sizes[0], sizes[0], sizes[0]]);
  // The earlier unpacked app alone has 100,000 bytes, so a package below that can't contain it.
  expect(sizes[0]).toBeLessThan(1e5);
  expect(readdirSync(join(dir, "dist")).sort()).toEqual(["by-hand", "desktop", "index.html", "notes-0.9.0.apk"]);
  expect(existsSync(join(dir, "dist/by-hand/linux-unpacked/notes"))).toBe(true);
  // `builder-debug.yml` is missing because `collect` leaves the packager's own logs behind in the
  // temporary folder.
  expect(readdirSync(join(dir, "dist/desktop")).sort()).toEqual([
    "Notes-1.0.0.AppImage",
    "Notes-1.1.0.AppImage",
    "Notes-1.2.0.AppImage",
    "linux-unpacked",
  ]);
});

test("names the system that the app runs on, and on macOS signs it ad hoc unless the project names a certificate", async () => {
  const { dir, build } = notes('win.loadFile("dist/index.html")');
  // `process.platform` can't be changed by assignment, so the property is redefined. Its original
  // descriptor is put back even if an expectation fails, since other tests in this process read
  // it.
  const here = Object.getOwnPropertyDescriptor(process, "platform")!;
  onTestFinished(() => void Object.defineProperty(process, "platform", here));
  const make = async () => {
    const made = await build.start({ kind: "desktop" });
    // Takes the first matching line, so the logs have to start afresh with each build; otherwise
    // the later calls would find the `--linux` command again.
    const command = build.logs.find(({ line }) => line.includes("electron-builder"))!.line;
    // Cuts the command down to its options and replaces the output path, which differs from run to
    // run, with an ellipsis.
    return [/--(?:linux|mac).*/.exec(command)![0].replace(/=\/\S+/, "=…"), made.warnings!.join(), describeBuild(made)];
  };
  // This first call uses the computer's own platform, so it expects to run on Linux.
  expect(await make()).toEqual([
    "--linux --publish never -c.directories.output=…",
    "",
    expect.stringContaining("It runs on Linux only."),
  ]);
  // Only the choice of flags, signing and texts follows the changed platform. The fake packager
  // ignores the flag and writes the same files.
  Object.defineProperty(process, "platform", { ...here, value: "darwin" });
  expect(await make()).toEqual([
    "--mac --publish never -c.directories.output=… -c.mac.identity=-",
    expect.stringMatching(/^Other Macs block the app at first/),
    expect.stringContaining("It runs on macOS only."),
  ]);
  // A named identity in the settings file matches the certificate pattern, so both the ad hoc
  // option and the warning disappear. An identity of `null` would not match.
  writeFileSync(join(dir, "electron-builder.yml"), "mac:\n  identity: Ada Lovelace\n");
  expect(await make()).toEqual(["--mac --publish never -c.directories.output=…", "", expect.any(String)]);
});

test("repeats a package installation whose scripts failed", async () => {
  // Both dependencies point to a folder in the project, so npm has nothing to download and the
  // failure comes from the `postinstall` script alone.
  const devDependencies = { electron: "file:./kit", kit: "file:./kit" };
  const { dir } = notes("", {
    "package.json": { name: "notes", main: "main.js", devDependencies, scripts: { postinstall: "false" } },
    "kit/package.json": { name: "kit", version: "1.0.0" },
  });
  // Overrides a setting of the computer that makes npm skip scripts; with it, `postinstall` would
  // not run and the installation would succeed.
  const env = () => ({ ...process.env, npm_config_ignore_scripts: "false" });
  const build = new ProjectBuild(dir, { ...servicesForTest(), env });
  // The second attempt must fail at the same step. If the remains of the first were taken for a
  // finished installation, the build would go on to a later step.
  for (let attempt = 0; attempt < 2; attempt++)
    expect(await build.start({ kind: "desktop" })).toMatchObject({ error: { stage: "Install packages (npm)" } });
});

test("rejects a package without its page or with a signing key in it", async () => {
  // The page exists, but the package doesn't contain it.
  const without = notes('win.loadFile("dist/index.html")', { packs: "page.html" });
  expect(await without.build.start({ kind: "desktop" })).toMatchObject({
    status: "failed",
    error: {
      stage: "checking the desktop app",
      category: "build",
      summary: expect.stringMatching(
        /^The packaged app would not show its own page, so it was deleted: the window loads dist\/index.html, which is not in/,
      ),
      excerpt: expect.stringContaining("\n  fix: make the build script write that page"),
    },
  });
  expect(existsSync(join(without.dir, "dist/desktop"))).toBe(false);
  // Failures of the project's own scripts are passed to the agent.
  rmSync(join(without.dir, "page.html"));
  // `dist/index.html` still exists from the build before, but copying the missing page fails, so
  // the script's exit code ends the build before packaging.
  expect(await without.build.start({ kind: "desktop" })).toMatchObject({
    error: { stage: "Build the app's pages (build script)", category: "build" },
  });
  // Uncertain problems are warnings: one text for the person, another for the agent.
  const served = await notes('win.loadURL("http://localhost:5173")').build.start({ kind: "desktop" });
  expect(served).toMatchObject({
    status: "succeeded",
    warnings: ["Look at its window once: it may load its page from a server that runs only while you develop."],
  });
  expect(describeBuild(served)).toContain("reason: the packaged app may load http://localhost:5173: if that is");

  // The mobile app in the subfolder is a separate project.
  const keys = { ".velmo/keys/upload.p12": "key", "mobile/.velmo/keys/upload.p12": "key" };
  // The keys lie in the project, but without a `packs` file only `dist` is packaged, so this first
  // build succeeds.
  const { dir, build } = notes('win.loadFile("dist/index.html")', keys);
  expect(await build.start({ kind: "desktop" })).toMatchObject({ status: "succeeded" });
  // Removes the good result, so that the folder's absence below shows that a rejected package
  // never reached it.
  rmSync(join(dir, "dist/desktop"), { recursive: true });
  // Covers a key folder at the top of the package and one nested in another folder; the check has
  // to find both.
  for (const packed of [".velmo", "mobile"]) {
    writeFileSync(join(dir, "packs"), `dist ${packed}`);
    expect(await build.start({ kind: "desktop" })).toMatchObject({
      status: "failed",
      error: { summary: expect.stringContaining("The packaged app held the key that signs an Android app") },
    });
    expect(existsSync(join(dir, "dist/desktop"))).toBe(false);
  }
});
