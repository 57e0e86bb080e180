/*
 * Measures the Git status of a large repository: its duration against the bare Git calls, and how
 * long it holds up other work in the process. The setup commits 20,000 files and then adds 2,000
 * untracked ones. The tests only read, so all rounds see the same state.
 */
import { execFile, execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test } from "vitest";
import { gitStatus } from "../../app/git/status.ts";
import { compare } from "../benchmark.ts";

const dir = mkdtempSync(join(tmpdir(), "velmo-git-bench-"));
/**
 * The name and address are given with each call, so the commit doesn't depend on the machine's Git
 * configuration.
 */
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@example.com", ...args], { cwd: dir });

beforeAll(() => {
  for (let n = 0; n < 20_000; n++) {
    const folder = join(dir, `part-${n % 400}`);
    // The first 400 numbers meet each folder once, so each exists before the next files go there.
    // In the end, a folder holds 50.
    if (n < 400) mkdirSync(folder);
    writeFileSync(join(folder, `${n}.ts`), `export const value = ${n};\n`);
  }
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "All");
  // These come after the commit and so stay untracked. They are the 2,000 changes that each
  // measured status must report.
  for (let n = 0; n < 2_000; n++) writeFileSync(join(dir, `part-${n % 400}`, `new-${n}.ts`), "");
});
afterAll(() => rmSync(dir, { recursive: true, force: true }));

async function time(work: () => Promise<unknown>): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}
const status = async () => expect(await gitStatus(dir)).toMatchObject({ changes: 2_000 });

test("the status of a large repository", () => {
  // Git's output has to fit into the buffer, or the call fails.
  const run = (...args: string[]) => promisify(execFile)("git", args, { cwd: dir, maxBuffer: 20_000_000 });
  return compare({
    name: "The status of 20,000 files, against the two Git calls that it needs",
    limit: 1.3,
    rounds: 25,
    bare: () =>
      time(async () => {
        // The configured filters must be known before Git reads files. `git config` exits with 1 if there are none.
        await run("config", "--name-only", "--get-regexp", "^filter\\.").catch(() => {});
        await run("status", "--porcelain=v2", "--untracked-files=all");
      }),
    ours: () => time(status),
  });
});

test("the delay of other work in the shell during a status", () =>
  compare({
    name: "The longest wait for the shell while it reads that status, against the whole of it",
    limit: 0.5,
    // With the limit of 0.5, no single wait may last longer than half of a whole status.
    bare: () => time(status),
    async ours() {
      let longest = 0;
      let last = performance.now();
      // The status runs in this process, so whatever holds the event loop also delays this timer.
      // The longest gap between two ticks is the longest wait.
      const timer = setInterval(() => {
        longest = Math.max(longest, performance.now() - last);
        last = performance.now();
      }, 1);
      await status();
      clearInterval(timer);
      return longest;
    },
  }));
