/*
 * Runs whole game builds in temporary projects, with a shell script in place of Godot, and checks
 * the artifacts, the warnings and the files on disk. The script refuses to export before an import
 * or without a matching preset, so a wrong order of commands fails the build. Within a test,
 * several builds share one folder and one ProjectBuild, and later checks depend on what earlier
 * builds left there. The last test calls the texture setting's function directly.
 */
import { chmodSync, existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join, relative } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { servicesForTest } from "../fixture.ts";
import { ProjectBuild } from "../project-build.ts";
import { withMacTextures } from "./settings.ts";

/** Fake Godot: exports the imported project to the given path. */
const GODOT = `#!/bin/bash
[ "$1 $2" = "--headless --path" ] && cd "$3" || exit 2
case "$4" in
  --import) mkdir -p .godot/imported;;
  --export-release)
    [ -d .godot/imported ] && grep -q "^name=\\"$5\\"" export_presets.cfg || exit 1
    [ -e broken ] && echo "ERROR: No space for $5" && exit 0
    echo game > "$6"
    case "$6" in *.html) echo engine > "\${6%.html}.js"; echo data > "\${6%.html}.pck";; esac
esac
`;
const bin = folderWith({ godot: GODOT });
// The script is started by name through PATH, which needs the execute permission.
chmodSync(join(bin, "godot"), 0o755);

function buildIn(files: Record<string, unknown>) {
  const dir = folderWith({ "project.godot": 'config/name="Star Café"\nconfig/version="0.3"\n', ...files });
  // Replaces the env of servicesForTest. `bin` comes first in PATH, so the script wins over a
  // Godot installed on the computer.
  const env = () => ({ ...process.env, PATH: `${bin}:${process.env.PATH}` });
  return { dir, build: new ProjectBuild(dir, { ...servicesForTest(), env }) };
}
/**
 * The second `name`, under the options heading, is a trap: a reader that ignores section headings
 * would take "x" for the preset's name.
 */
const preset = (index: number, name: string, platform: string, path: string) =>
  `[preset.${index}]\n\nname="${name}"\nplatform="${platform}"\nexport_path="${path}"\n\n[preset.${index}.options]\n\nname="x"\n`;

test("creates missing export presets, and exports a game for the web and this computer", async () => {
  const { dir, build } = buildIn({});
  const made = await build.start({ kind: "game", targets: ["web", "linux"] });
  // The script writes "game" and a line break, hence 5 bytes; a folder has no size. In the file
  // name, "Star Café" loses its accent and its space becomes a hyphen.
  expect(made).toMatchObject({
    status: "succeeded",
    app: { name: "Star Café", version: "0.3" },
    artifacts: [
      // A web game is the whole folder, not only its page.
      { kind: "Web", file: join(dir, "dist/game/web"), bytes: null },
      { kind: "Linux", file: join(dir, "dist/game/linux/Star-Cafe.x86_64"), bytes: 5 },
    ],
    warnings: [expect.stringContaining("Wrote export_presets.cfg"), expect.stringContaining("runs only on a website")],
  });
  // Shortens each absolute path to its last part, since the temporary folders differ from run to
  // run. The greedy `\S*` runs up to the last slash: " /tmp/x/web/index.html" becomes "
  // …/index.html".
  const commands = build.logs.filter(({ line }) => line.startsWith("$")).map(({ line }) => line.replace(/ \/\S*(?=\/)/g, " …"));
  expect(commands).toEqual([
    `$ godot --headless --path …/${basename(dir)} --import`,
    `$ godot --headless --path …/${basename(dir)} --export-release Web …/index.html`,
    `$ godot --headless --path …/${basename(dir)} --export-release Linux …/Star-Cafe.x86_64`,
  ]);
  // Godot skips a folder that has this file, so it doesn't import earlier exports as part of the
  // game.
  expect(existsSync(join(dir, "dist/.gdignore"))).toBe(true);

  // Files of an earlier build don't count as results.
  writeFileSync(join(dir, "broken"), "");
  // With `broken` there, the script prints an error but exits with 0. Only the lack of a new file
  // shows the failure, hence the stage.
  expect(await build.start({ kind: "game" })).toMatchObject({
    status: "failed",
    error: {
      stage: "checking the results",
      summary: "The build finished but produced none of the expected files.",
      excerpt: expect.stringContaining("No space for Linux"),
    },
  });
  // The page from the first build survives the failed one.
  expect(readFileSync(join(dir, "dist/game/web/index.html"), "utf8")).toBe("game\n");
});

test("uses existing presets unchanged, and never exports outside the project", async () => {
  // The paths of HTML5 (outside the project) and Key (in the hidden key folder) must be refused.
  // PC and Steam share a platform and both run, under either of its two names. Phone is for a
  // platform that wasn't asked for, so it appears neither in the artifacts nor in the warnings.
  const own = [
    preset(0, "HTML5", "Web", "../../index.html"),
    preset(1, "PC", "Linux/X11", "./builds/game.x86_64"),
    preset(2, "Steam", "Linux", "builds/steam.x86_64"),
    preset(3, "Key", "Linux", ".velmo/keys/upload.p12"),
    preset(4, "Phone", "Android", "game.apk"),
  ].join("\n");
  const { dir, build } = buildIn({ "export_presets.cfg": own });
  const made = await build.start({ kind: "game", targets: ["web", "linux", "windows"] });
  expect(made.artifacts!.map(({ kind, file }) => [kind, file.slice(dir.length + 1)])).toEqual([
    ["HTML5", "dist/game/html5"],
    ["PC", "builds/game.x86_64"],
    ["Steam", "builds/steam.x86_64"],
    ["Key", "dist/game/key/Star-Cafe.x86_64"],
  ]);
  expect(made.warnings).toEqual([
    "export_presets.cfg has no preset named Windows Desktop; add one to export there.",
    "HTML5 is exported to dist/game/html5/index.html: ../../index.html is no place for exports in this project.",
    expect.stringMatching(/^Key is exported to dist\/game/),
    expect.stringContaining("runs only on a website"),
  ]);
  expect(readFileSync(join(dir, "export_presets.cfg"), "utf8")).toBe(own);
  // Beside other targets a missing preset is only a warning. Here nothing is left to run, so the
  // build fails before any export.
  expect(await build.start({ kind: "game", targets: ["windows"] })).toMatchObject({
    error: { stage: "detect", summary: "There is no export preset to run." },
  });
});

test("overwrites only exported files, and follows no symbolic links", async () => {
  // Each of these files lies where an export would land if it followed one of the links made
  // below: `builds`, `docs/index.pck` and, later, `dist`.
  const outside = folderWith({ "notes.x86_64": "mine", "data.pck": "mine", "game/web/index.html": "mine" });
  const own = [
    preset(0, "Linked", "Linux", "builds/notes.x86_64"),
    preset(1, "Script", "Linux", "src/player.gd"),
    preset(2, "Page", "Web", "site/index.html"),
    preset(3, "Beside", "Web", "docs/index.html"),
    preset(4, "Free", "Web", "web/index.html"),
  ].join("\n");
  // `site/index.js` is in the way because a web export writes a .js and a .pck beside its page.
  // `web/index.html.old` is not among the files written, so the preset Free may keep its path.
  const sources = { "src/player.gd": "mine", "site/index.js": "mine", "web/index.html.old": "mine" };
  const { dir, build } = buildIn({ "export_presets.cfg": own, "docs/": "", ...sources });
  symlinkSync(outside, join(dir, "builds"));
  symlinkSync(join(outside, "data.pck"), join(dir, "docs/index.pck"));
  // Each call runs a full build, so the order of the calls below matters.
  const places = async () => {
    const made = await build.start({ kind: "game", targets: ["web", "linux"] });
    return made.artifacts!.map(({ file }) => relative(dir, file));
  };
  const safe = ["dist/game/linked/notes.x86_64", "dist/game/script/player.gd", "dist/game/page", "dist/game/beside"];
  expect(await places()).toEqual([...safe, "web"]);
  expect(build.state.warnings).toContain(
    "Page is exported to dist/game/page/index.html: at site/index.html it would replace files that Velmo did not export.",
  );
  // The files in `web` now come from the first build, so a second one may replace them.
  expect(await places()).toEqual([...safe, "web"]);
  // The person has edited the exported file.
  writeFileSync(join(dir, "web/index.js"), "mine");
  expect(await places()).toEqual([...safe, "dist/game/free"]);

  rmSync(join(dir, "dist"), { recursive: true });
  // Now the fallback folder itself leads out of the project. No place is left to export to, so the
  // build must fail instead of writing through the link.
  symlinkSync(outside, join(dir, "dist"));
  expect(await build.start({ kind: "game" })).toMatchObject({
    status: "failed",
    error: { summary: expect.stringContaining("leads elsewhere through a link") },
  });
  // Checked after all the builds, so one overwrite in any of them fails the test. `web/index.js`
  // is here because of the edit above.
  const kept = [
    ...["notes.x86_64", "data.pck", "game/web/index.html"].map((path) => join(outside, path)),
    ...[...Object.keys(sources), "web/index.js"].map((path) => join(dir, path)),
  ];
  expect(kept.map((file) => readFileSync(file, "utf8"))).toEqual(kept.map(() => "mine"));
});

test("enables the texture formats for macOS exports unless the project sets them", () => {
  const line = "textures/vram_compression/import_etc2_astc=true";
  // The line goes after the section's last setting and before the blank line that ends it, so it
  // can't slip into [other].
  expect(withMacTextures("a=1\n\n[rendering]\n\nx=1\n\n[other]\ny=2\n")).toBe(
    `a=1\n\n[rendering]\n\nx=1\n${line}\n\n[other]\ny=2\n`,
  );
  expect(withMacTextures("a=1")).toBe(`a=1\n\n[rendering]\n\n${line}\n`);
  // A setting counts even when it is false and has spaces around the "=". Null means that there is
  // nothing to write.
  expect(withMacTextures("[rendering]\ntextures/vram_compression/import_etc2_astc = false")).toBeNull();
});
