// @ts-check
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./build.mjs";

/** A Git project of many text files, of which every hundredth holds the word "needle". Removed when the program ends. */
export function sampleProject(/** @type {number} */ count) {
  const dir = mkdtempSync(join(tmpdir(), "velmo-sample-"));
  process.on("exit", () => rmSync(dir, { recursive: true, force: true }));
  const line = "const value = compute(index, total); // the next step follows here\n";
  const files = Array.from({ length: count }, (_, n) => {
    const folder = join(dir, `part-${n % 200}`);
    mkdirSync(folder, { recursive: true });
    const file = join(folder, `${n}.ts`);
    writeFileSync(file, line.repeat(20 + (n % 150)) + (n % 100 === 0 ? "// a Needle\n" : ""));
    return file;
  });
  execFileSync("git", ["init", "-q"], { cwd: dir });
  execFileSync("git", ["add", "-A"], { cwd: dir });
  return { dir, files };
}

/** A module of the application, straight from its source. */
export async function fromSource(/** @type {string} */ path) {
  return /** @type {any} */ ((await runnerImport(join(root, path), { configFile: false, logLevel: "warn" })).module);
}

/** How many times longer the one takes than the other, in turns, so that both meet the same moods of the machine. */
export async function ratios(/** @type {() => unknown} */ ours, /** @type {() => unknown} */ theirs, rounds = 9) {
  const time = async (/** @type {() => unknown} */ work) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  await time(ours);
  await time(theirs);
  const found = [];
  for (let round = 0; round < rounds; round++) found.push((await time(ours)) / (await time(theirs)));
  return found;
}
