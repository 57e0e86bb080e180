// @ts-check
import { readFile } from "node:fs/promises";
import { fromSource, ratios, sampleProject } from "../sample-project.mjs";

export const name = "A snapshot of 5,000 files, against reading the same files once without holding the event loop";
export const unit = "×";
export const limit = 2;

export async function run() {
  const { dir, files } = sampleProject(5_000);
  const { snapshotFolder } = await fromSource("app/workspace/changes/snapshot.ts");
  // The second function starts the reads of all 5,000 files together and waits for the last; one
  // failed read rejects it.
  return ratios(
    async () => {
      const { files: kept } = await snapshotFolder(dir);
      // Leaving out files would make the snapshot look faster than the plain reads, so 4,999 kept
      // files throw.
      if (kept.size !== files.length) throw new Error(`The snapshot kept ${kept.size} files.`);
    },
    () => Promise.all(files.map((file) => readFile(file))),
  );
}
