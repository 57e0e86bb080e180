import { mkdtempSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { replaceFile, writeFileAtomic } from "./atomic-write.ts";

vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

const folder = () => mkdtempSync(join(tmpdir(), "velmo-write-"));
const refusal = (code: string) => Object.assign(new Error(code), { code });

test.each([
  { refused: 0, code: "nothing", outcome: "new", waits: 0 },
  { refused: 2, code: "EBUSY", outcome: "new", waits: 75 },
  { refused: 7, code: "EPERM", outcome: "old", waits: 525 },
  { refused: 1, code: "EXDEV", outcome: "old", waits: 0 },
])(
  "after $refused failed renames with $code, the file has its $outcome content and no temporary file is left",
  ({ refused, code, outcome, waits }) => {
    const file = join(folder(), "deep", "state.json");
    writeFileAtomic(file, "old");
    for (let n = 0; n < refused; n++) {
      vi.mocked(renameSync).mockImplementationOnce(() => {
        throw refusal(code);
      });
    }
    const started = performance.now();
    const write = () => writeFileAtomic(file, "new");
    if (outcome === "old") expect(write).toThrow(code);
    else write();
    expect(performance.now() - started).toBeGreaterThanOrEqual(waits);
    expect(readFileSync(file, "utf8")).toBe(outcome);
    expect(readdirSync(join(file, ".."))).toEqual(["state.json"]);
    expect(statSync(file).mode & 0o777).toBe(0o600);
  },
);

test("replaceFile changes nothing if beforeMove throws or the file exists", async () => {
  const dir = folder();
  const file = join(dir, "notes.txt");
  writeFileSync(file, "old");
  const giveUp = async () => {
    throw new Error("changed meanwhile");
  };
  await expect(replaceFile(file, ["a", "b"], { beforeMove: giveUp })).rejects.toThrow("changed meanwhile");
  await expect(replaceFile(file, ["a", "b"], { overwrite: false })).rejects.toThrow("EEXIST");
  expect([readFileSync(file, "utf8"), readdirSync(dir)]).toEqual(["old", ["notes.txt"]]);
  await replaceFile(file, ["a", "b"]);
  await replaceFile(join(dir, "fresh.txt"), ["c"], { overwrite: false });
  expect([readFileSync(file, "utf8"), readdirSync(dir)]).toEqual(["ab", ["fresh.txt", "notes.txt"]]);
});
