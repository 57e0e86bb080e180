/*
 * Checks that openPackedApp finds an app stored as a plain folder and reads files relative to its
 * package.json.
 */
import { expect, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { openPackedApp } from "./packed-app.ts";

test("reads an app that is packaged as a folder", () => {
  const output = folderWith({
    "mac/Notes.app/Contents/Resources/app/package.json": "{}",
    "mac/Notes.app/Contents/Resources/app/dist/index.html": "page",
    "mac/Notes.app/Contents/Resources/ui/index.html": "beside",
    "mac/Notes.app/Contents/Frameworks/Electron.framework/Resources/": "",
  });
  const app = openPackedApp(output)!;
  // The third path is a folder and the fourth runs through a file: both reads throw, which must
  // give null.
  const paths = ["./dist/index.html", "../ui/index.html", "dist", "dist/index.html/index.js", "gone.html"];
  expect(paths.map(app)).toEqual(["page", "beside", null, null, null]);
  expect(openPackedApp(folderWith({ "Notes.AppImage": "" }))).toBeNull();
});
