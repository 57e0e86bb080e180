import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { shell } from "./shell.ts";

const MEMORY = "/dev/shm";
const isOtherDisk = () => existsSync(MEMORY) && statSync(MEMORY).dev !== statSync(tmpdir()).dev;

test.runIf(isOtherDisk())("a folder on another disk is moved to the trash completely", async () => {
  const home = mkdtempSync(join(tmpdir(), "velmo-trash-"));
  const disk = mkdtempSync(join(MEMORY, "velmo-trash-"));
  vi.stubEnv("XDG_DATA_HOME", home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    for (const folder of [home, disk]) rmSync(folder, { recursive: true });
  });
  mkdirSync(join(disk, "shop"));
  writeFileSync(join(disk, "shop/a.txt"), "tea");
  symlinkSync("gone", join(disk, "shop/link"));
  await shell.trashItem(join(disk, "shop"));
  expect(existsSync(join(disk, "shop"))).toBe(false);
  const kept = join(home, "Trash/files/shop");
  expect([readFileSync(join(kept, "a.txt"), "utf8"), readlinkSync(join(kept, "link"))]).toEqual(["tea", "gone"]);
});
