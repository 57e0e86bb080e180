/*
 * Runs the artifact functions on real temporary folders and checks which files are where
 * afterwards. The second test follows one stash through its whole life: moved out of two projects,
 * merged back into one, and reported for the other until the notice is confirmed.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../local-work/project/fixture.ts";
import { builtFile, restoreAllArtifacts, stashArtifacts } from "./artifacts.ts";

test("selects the APK for current phones if an app is split by processor type", () => {
  const split = { "app-arm64-v8a-release.apk": "", "app-armeabi-v7a-release.apk": "", "app-x86_64-release.apk": "" };
  // Cuts off the folder and "app-", leaving the part of the name that differs.
  const chosen = (files: Record<string, string>) => {
    const dir = folderWith(files);
    return builtFile(dir, "apk")?.slice(join(dir, "app-").length);
  };
  // All three names contain a processor, so none gets the "unnamed" rank, and arm64 comes next.
  expect(chosen(split)).toBe("arm64-v8a-release.apk");
  expect(chosen({ ...split, "app-universal-release.apk": "" })).toBe("universal-release.apk");
});

test("after a crash, restores stashed artifacts, or reports once where they are if the project was moved", async () => {
  const home = folderWith({
    "work/": "",
    "tide/dist/tide-1.0.0.apk": "released",
    "tide/dist/desktop/Tide-0.9.0.AppImage": "released",
    "moved/dist/moved.apk": "released",
  });
  const names = ["tide", "moved"];
  for (const name of names) await stashArtifacts(join(home, name), join(home, "work", name), ["dist"]);
  // Only the artifacts are moved; the `dist` folders themselves stay.
  expect(names.flatMap((name) => readdirSync(join(home, name, "dist")))).toEqual([]);
  // The next build has already produced a new APK.
  writeFileSync(join(home, "tide/dist/tide-1.0.0.apk"), "newer");
  mkdirSync(join(home, "elsewhere"));
  renameSync(join(home, "moved"), join(home, "elsewhere/moved"));

  // Errors for single projects are caught and only logged, so any logged line must fail the test.
  const putBack = () => restoreAllArtifacts(join(home, "work"), (line) => expect.unreachable(line));
  const [stranded, ...more] = await putBack();
  expect(readFileSync(join(home, "tide/dist/desktop/Tide-0.9.0.AppImage"), "utf8")).toBe("released");
  // Merging back moves only what is absent in the project, so the stashed "released" APK is
  // discarded here.
  expect(readFileSync(join(home, "tide/dist/tide-1.0.0.apk"), "utf8")).toBe("newer");
  expect(more).toEqual([]);
  expect(stranded).toMatchObject({ dir: join(home, "moved"), results: join(home, "work/moved/results") });
  // The report repeats at each start until `wasTold` writes its mark to `project.json`.
  expect(await putBack()).toHaveLength(1);
  await stranded!.wasTold();
  expect(await putBack()).toEqual([]);
  // Artifacts without a project stay in the stash: they are the only copy.
  expect(readdirSync(join(home, "work"))).toEqual(["moved"]);
  expect(readdirSync(join(home, "work/moved/results/dist"))).toEqual(["moved.apk"]);
});
