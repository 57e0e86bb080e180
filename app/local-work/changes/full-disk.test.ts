/*
 * Checks what can still be restored when only 500 MB of disk space seem to be free: the small
 * image returns after an undo, while `keepFirst` names the 60 MB video before the command runs.
 */
import { truncateSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { freeBytesAt } from "../../common/disk-full.ts";
import { dir, put, text, tool, tracker } from "./fixture.ts";

vi.mock("../../common/disk-full.ts", { spy: true });

test("on a nearly full disk, small images can still be restored, and large files are named as lost", async () => {
  vi.mocked(freeBytesAt).mockResolvedValue(500 * 1024 * 1024);
  put("logo.png", "logo\0");
  put("film.mp4", "film\0");
  // Extends the file to 60 MB without writing that much data.
  truncateSync(join(dir, "film.mp4"), 60 * 1024 * 1024);
  await tracker.begin("ses_1", dir);
  expect(await tracker.keepFirst("ses_1", { command: "sh change.sh" })).toEqual(["film.mp4"]);
  await tool(() => put("logo.png", "x"));
  await tracker.finish("ses_1");
  await tracker.reject("ses_1", dir, null);
  expect(text("logo.png")).toBe("logo\0");
});
