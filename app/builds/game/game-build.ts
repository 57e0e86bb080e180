import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { readText } from "../../common/read-text.ts";
import { BuildFailure, type BuildWork, type KindOfBuild, type PreparedBuild } from "../build-work.ts";
import { changesSince, filesNow, sizeOf } from "../results.ts";
import type { BuildArtifact, BuildRequest, GameTarget } from "../types.ts";
import { godotRecipe, leadsThroughLink, usualTargets } from "./recipe.ts";
import { TURNED_ON, withMacTextures } from "./settings.ts";

const PLACES: Readonly<Record<GameTarget, string>> = { web: "the web", windows: "Windows", macos: "macOS", linux: "Linux" };

export const gameBuild: KindOfBuild = {
  hint: "A game build needs a Godot project (project.godot) in this folder.",
  reason: (appName) => `To export the game ${appName}.`,
  spaceNeeded: () => 2e9,
  plan(dir, _target, { targets = usualTargets() }: BuildRequest) {
    const { steps, writePresets } = godotRecipe(dir, targets);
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

async function prepare({ dir, request, env, warn }: BuildWork): Promise<PreparedBuild> {
  const { steps, outputs, writePresets, missing, moved, forMac } = godotRecipe(dir, request.targets);
  const written = [...Object.values(outputs).map((path) => relative(dir, path).replaceAll("\\", "/")), "dist/.gdignore"];
  const linked = written.find((path) => leadsThroughLink(dir, path));
  if (linked) {
    const summary = `${linked} leads elsewhere through a link, where an export could replace other files. Put a real folder in the link's place and build again.`;
    throw new BuildFailure({ stage: "detect", category: "build", summary, forPerson: summary });
  }
  if (writePresets) {
    await writeFile(join(dir, "export_presets.cfg"), writePresets);
    warn("Wrote export_presets.cfg for the exports (edit it in Godot to change icons, names or options).");
  }
  if (missing.length) warn(`export_presets.cfg has no preset named ${missing.join(", ")}; add one to export there.`);
  if (!steps.length) {
    throw new BuildFailure({ stage: "detect", category: "not-buildable", summary: "There is no export preset to run." });
  }
  for (const { name, from, to } of moved) warn(`${name} is exported to ${to}: ${from} is no place for exports in this project.`);

  const project = join(dir, "project.godot");
  const withTextures = forMac ? withMacTextures(readText(project)) : null;
  if (withTextures !== null) {
    await writeFile(project, withTextures);
    warn(TURNED_ON);
  }
  // Godot would import its own exports.
  await mkdir(join(dir, "dist"), { recursive: true });
  await writeFile(join(dir, "dist/.gdignore"), "", { flag: "a" });
  for (const path of Object.values(outputs)) await mkdir(dirname(path), { recursive: true });
  const before = new Map(Object.values(outputs).map((path) => [path, filesNow(dirname(path))]));
  return {
    recipe: { steps, outputs },
    env,
    signingEnv: {},
    secrets: [],
    async collect() {
      const artifacts: BuildArtifact[] = [];
      const checks = Object.entries(outputs).map(([kind, path]) => {
        const folder = dirname(path);
        const made = changesSince(folder, before.get(path)!);
        const what = relative(dir, path);
        if (!made.includes(basename(path))) return { ok: false, what: `${kind}: expected ${what}, but it is not there` };
        // A game for the web is its page and all that lies beside it; exports that share a folder are each a file.
        const isWhole = made.every((name) => Object.values(outputs).includes(join(folder, name)));
        const file = isWhole ? path : folder;
        artifacts.push({ kind, file, bytes: sizeOf(file) });
        return { ok: true, what: `${kind}: ${what}` };
      });
      // One that is missing among others is told, and they are there to be played.
      return { artifacts, checks, isSound: true };
    },
  };
}
