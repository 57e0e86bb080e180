import { randomBytes } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../../workspace/project/fixture.ts";
import { servicesForTest } from "../fixture.ts";
import { ProjectBuild } from "../project-build.ts";

/** Stands in for electron-builder: packs the folder `dist`, or what the file `packs` names, and leaves what the real one leaves. */
const BUILDER = `#!/bin/bash
for word; do case "$word" in -c.directories.output=*) out="\${word#*=}";; esac; done
version=$(node -p 'require("./package.json").version')
mkdir -p "$out/linux-unpacked/resources" && tar -cf "$out/linux-unpacked/resources/app" $(cat packs 2>/dev/null || echo dist)
cp "$out/linux-unpacked/resources/app" "$out/Notes-$version.AppImage"
echo "x: 1" > "$out/builder-debug.yml"
`;

function notes(main: string, more: Record<string, unknown> = {}) {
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
    ...more,
  });
  chmodSync(join(dir, "node_modules/.bin/electron-builder"), 0o755);
  const setVersion = (version: string) => writeFileSync(join(dir, "package.json"), JSON.stringify(manifest(version)));
  const services = servicesForTest();
  return { dir, setVersion, build: new ProjectBuild(dir, services), leftovers: () => readdirSync(services.workFolder) };
}

test("a desktop app is packaged with its pages, never with the apps before it, which stay", async () => {
  const { dir, setVersion, build, leftovers } = notes('win.loadFile("dist/index.html")', {
    "dist/notes-0.9.0.apk": "earlier",
    "dist/by-hand/builder-debug.yml": "",
    "dist/by-hand/linux-unpacked/notes": "x".repeat(1e5),
  });
  const sizes = [];
  for (const version of ["1.0.0", "1.1.0", "1.2.0"]) {
    setVersion(version);
    const made = await build.start({ kind: "desktop" });
    const file = join(dir, `dist/desktop/Notes-${version}.AppImage`);
    expect(made).toMatchObject({ status: "succeeded", artifacts: [{ kind: "desktop", file }] });
    expect(made.artifacts).toHaveLength(1);
    sizes.push(statSync(file).size);
  }
  expect(leftovers()).toEqual([]);
  expect(sizes).toEqual([sizes[0], sizes[0], sizes[0]]);
  expect(sizes[0]).toBeLessThan(1e5);
  expect(readdirSync(join(dir, "dist")).sort()).toEqual(["by-hand", "desktop", "index.html", "notes-0.9.0.apk"]);
  expect(existsSync(join(dir, "dist/by-hand/linux-unpacked/notes"))).toBe(true);
  expect(readdirSync(join(dir, "dist/desktop")).sort()).toEqual([
    "Notes-1.0.0.AppImage",
    "Notes-1.1.0.AppImage",
    "Notes-1.2.0.AppImage",
    "linux-unpacked",
  ]);
});

test("an app that would show an empty window is not packaged, and one that holds the project's signing key is not handed over", async () => {
  const blank = notes('win.loadURL("http://localhost:5173")');
  expect(await blank.build.start({ kind: "desktop" })).toMatchObject({
    status: "failed",
    error: {
      stage: "checking the desktop app",
      category: "build",
      summary: expect.stringMatching(
        /^The packaged app would not show its own page, so it was not packaged: the packaged app would load/,
      ),
      excerpt: expect.stringContaining("\n  fix: load the dev server only when !app.isPackaged"),
    },
  });
  expect(existsSync(join(blank.dir, "dist/desktop"))).toBe(false);

  // The app's name is no word on what is packed.
  const { dir, build } = notes('win.loadFile("dist/index.html")', { "electron-builder.yml": "appId: com.velmo.notes" });
  mkdirSync(join(dir, ".velmo/keys"), { recursive: true });
  writeFileSync(join(dir, ".velmo/keys/upload.p12"), randomBytes(2_000));
  expect(await build.start({ kind: "desktop" })).toMatchObject({ status: "succeeded" });
  rmSync(join(dir, "dist/desktop"), { recursive: true });
  writeFileSync(join(dir, "packs"), "dist .velmo");
  expect(await build.start({ kind: "desktop" })).toMatchObject({
    status: "failed",
    error: { summary: expect.stringContaining("The packaged app held .velmo/keys") },
  });
  expect(existsSync(join(dir, "dist/desktop"))).toBe(false);
});
