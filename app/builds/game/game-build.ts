/*
 * Plans a Godot export and carries it out. The plan and the build both get their steps from
 * `godotRecipe`, so the approved list matches what runs. Preparation looks for symbolic links
 * before it changes the project, then writes what the export needs and hands back the steps
 * together with `collect`. `collect` expects those steps to have run: it looks for their output in
 * the scratch folder and moves it into the project. A note file carries over to the next build
 * which files outside `EXPORTS` are exports.
 */
import { lstatSync, readdirSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join, posix } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { readJson } from "../../common/read-json.ts";
import { readText } from "../../common/read-text.ts";
import { moveTo, sizeOf } from "../artifacts.ts";
import { BuildFailure, type BuildWork, type KindOfBuild, type PreparedBuild } from "../build-context.ts";
import type { BuildArtifact, BuildRequest, GameTarget } from "../types.ts";
import { defaultTargets, EXPORTS, type GodotExport, godotRecipe } from "./recipe.ts";
import { TURNED_ON, withMacTextures } from "./settings.ts";

const PLACES: Readonly<Record<GameTarget, string>> = { web: "the web", windows: "Windows", macos: "macOS", linux: "Linux" };

const WEB_NEEDS_SITE =
  "The web version runs only on a website. Opened with a double click, it shows an error: publish its folder to play or share it.";

export const gameBuild: KindOfBuild = {
  hint: "A game build needs a Godot project (project.godot) in this folder.",
  reason: (appName) => `To export the game ${appName}.`,
  spaceNeeded: () => 2e9,
  plan(dir, _target, { targets = defaultTargets() }: BuildRequest) {
    // The output path can be empty because the plan uses only the names of the steps, not their
    // arguments.
    const { steps, writePresets } = godotRecipe(dir, "", targets);
    return {
      what: `a game for ${targets.map((target) => PLACES[target]).join(" and ")}`,
      steps: [
        ...(writePresets ? ["Write export_presets.cfg, which says what Godot exports"] : []),
        ...steps.map(({ name }) => name),
        "Check that each export is there",
      ],
    };
  },
  prepare,
};

async function prepare({ dir, request, env, scratch, warn }: BuildWork): Promise<PreparedBuild> {
  const output = join(scratch, "game");
  const { steps, exports, writePresets, missing, forMac } = godotRecipe(dir, output, request.targets);
  // The preset's own path isn't tested here, because `moveExport` falls back to `usual` if that
  // path leads through a link. `usual` has no further fallback, so a link there has to stop the
  // build.
  const linked = [...exports.map(({ usual }) => usual), NOTE, IGNORED].find((path) => leadsThroughLink(dir, path));
  if (linked) {
    const summary = `${linked} leads elsewhere through a link, where an export could replace other files. Put a real folder in the link's place and build again.`;
    throw new BuildFailure({ stage: "detect", category: "build", summary, forPerson: summary });
  }
  if (writePresets) {
    await writeFile(join(dir, "export_presets.cfg"), writePresets);
    warn("Wrote export_presets.cfg for the exports (edit it in Godot to change icons, names or options).");
  }
  if (missing.length) warn(`export_presets.cfg has no preset named ${missing.join(", ")}; add one to export there.`);
  // Presets written above give at least one export, so this is reached only if no existing preset
  // fits or no target was requested. No project file has been changed by then.
  if (!steps.length) {
    throw new BuildFailure({ stage: "detect", category: "not-buildable", summary: "There is no export preset to run." });
  }

  const project = join(dir, "project.godot");
  // Null means that there is no macOS export or that the project already sets the value;
  // `project.godot` then stays untouched.
  const withTextures = forMac ? withMacTextures(readText(project)) : null;
  if (withTextures !== null) {
    await writeFile(project, withTextures);
    warn(TURNED_ON);
  }
  // `.gdignore`: without it, Godot would import its own exports.
  await mkdir(join(dir, EXPORTS), { recursive: true });
  // Appending nothing creates the file if it's absent and keeps the content of an existing one.
  await writeFile(join(dir, IGNORED), "", { flag: "a" });
  // Each export has its own numbered folder, such as `game/0`, so equal file names can't collide.
  // `collect` lists these folders, which would throw if one didn't exist.
  for (const { made } of exports) await mkdir(dirname(made), { recursive: true });
  return {
    recipe: { steps },
    env,
    signingEnv: {},
    secrets: [],
    async collect() {
      const artifacts: BuildArtifact[] = [];
      const checks = [];
      let hasPage = false;
      for (const one of exports) {
        const names = readdirSync(dirname(one.made));
        if (!names.includes(basename(one.made))) {
          checks.push({ ok: false, what: `${one.name}: expected ${one.place ?? one.usual}, but it is not there` });
          continue;
        }
        // Exports are moved one after the other: each move reads the note file and later rewrites
        // it, so parallel moves would lose entries.
        const path = await moveExport(dir, one, names);
        hasPage ||= extname(path) === ".html";
        if (one.wanted && path !== one.place) {
          // With a `place`, `isFree` has refused at least one of the files; without one,
          // `safeExportPath` has rejected the preset's path.
          const why = one.place
            ? `at ${one.wanted} it would replace files that Velmo did not export`
            : `${one.wanted} is no place for exports in this project`;
          warn(`${one.name} is exported to ${path}: ${why}.`);
        }
        // A web game is a folder: the page and the files next to it.
        const file = join(dir, names.length > 1 ? dirname(path) : path);
        artifacts.push({ kind: one.name, file, bytes: sizeOf(file) });
        checks.push({ ok: true, what: `${one.name}: ${path}` });
      }
      if (hasPage) warn(WEB_NEEDS_SITE);
      // A missing export among several isn't a failure: the others can be played.
      return { artifacts, checks, isSound: true };
    },
  };
}

const IGNORED = "dist/.gdignore";
/** Record of exported files outside `EXPORTS`: project path → state (see `fileState`). Shows whether the person has changed a file since. */
const NOTE = `${EXPORTS}/.exports.json`;

/**
 * Joins modification time, size and inode, so a file replaced by another of equal size still
 * differs. Undefined if nothing is there.
 */
const fileState = (path: string) => {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  return stats && [stats.mtimeMs, stats.size, stats.ino].join();
};

/** Whether a path in the project is or contains a symbolic link. Writing there could overwrite files outside the project. */
function leadsThroughLink(dir: string, path: string): boolean {
  const parts = path.split("/");
  // For `dist/game/web` this tests `dist`, `dist/game` and `dist/game/web`, because a link in any
  // parent redirects the write too. Parts that don't exist yet count as no link.
  const places = parts.map((_, index) => join(dir, ...parts.slice(0, index + 1)));
  return places.some((place) => lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink());
}

/**
 * Moves the exported files to the preset's path, or to the default path if they would overwrite files that aren't exports. Returns the
 * path.
 */
async function moveExport(dir: string, { made, place, usual }: GodotExport, names: string[]): Promise<string> {
  const noted = (readJson(join(dir, NOTE)) ?? {}) as Record<string, string>;
  const isFree = (path: string) => {
    const state = fileState(join(dir, path));
    return !leadsThroughLink(dir, path) && (!state || state === noted[path] || path.startsWith(`${EXPORTS}/`));
  };
  const beside = (path: string, name: string) => posix.join(posix.dirname(path), name);
  // All files go to one folder or none do. If the preset says `build/index.html` and
  // `build/index.js` belongs to the person, the page also goes to `usual`, since it wouldn't work
  // apart from its script.
  const path = place && names.every((name) => isFree(beside(place, name))) ? place : usual;
  for (const name of names) {
    const to = beside(path, name);
    await moveTo(join(dir, to), join(dirname(made), name));
    // The state is read after the move, because the next build compares it with the file at this
    // path. Files in `EXPORTS` need no entry: `isFree` accepts them by their path.
    if (!to.startsWith(`${EXPORTS}/`)) noted[to] = fileState(join(dir, to))!;
  }
  writeFileAtomic(join(dir, NOTE), JSON.stringify(noted));
  return path;
}
