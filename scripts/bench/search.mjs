// @ts-check
import { execFileSync } from "node:child_process";
import { fromSource, ratios, sampleProject } from "../sample-project.mjs";

export const name = "A search over 6,000 files, against `git grep` over the same files";
export const unit = "×";
export const limit = 3;

export async function run() {
  const { dir } = sampleProject(6_000);
  const { searchFiles } = await fromSource("app/workspace/files/local-files.ts");
  // The second function can't pass on an empty result: `git grep` exits with 1 without a match,
  // and `execFileSync` throws on that.
  return ratios(
    async () => {
      const { matches } = await searchFiles(dir, "needle");
      // A search that stops early or skips files would look fast, so any count but 60 throws.
      if (matches.length !== 60) throw new Error(`The search found ${matches.length} lines.`);
    },
    () => execFileSync("git", ["grep", "-n", "-i", "-I", "needle"], { cwd: dir }),
  );
}
