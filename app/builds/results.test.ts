/*
 * Checks which APK `builtFile` picks when a build leaves one for each processor, with and without
 * a universal one.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../workspace/project/fixture.ts";
import { builtFile } from "./results.ts";

test("of an app that is split by processor, people get the file that runs on their phone", () => {
  const split = { "app-arm64-v8a-release.apk": "", "app-armeabi-v7a-release.apk": "", "app-x86_64-release.apk": "" };
  const chosen = (files: Record<string, string>) => {
    const dir = folderWith(files);
    // Cuts off the folder and `app-`, so that only the distinguishing part of the name is
    // compared.
    return builtFile(dir, "apk")?.slice(join(dir, "app-").length);
  };
  expect(chosen(split)).toBe("arm64-v8a-release.apk");
  expect(chosen({ ...split, "app-universal-release.apk": "" })).toBe("universal-release.apk");
});
