import { join } from "node:path";
import { writeFileAtomic } from "../common/atomic-write.ts";
import { isRecord } from "../common/is-record.ts";
import { readJson } from "../common/read-json.ts";

const fileIn = (dir: string) => join(dir, ".velmo", "build-state.json");

/** What earlier builds of a project left for the next ones. It goes along with the project, also into Git; it holds no secret. */
export function readBuildState(dir: string): Record<string, unknown> {
  const stored = readJson(fileIn(dir));
  return isRecord(stored) ? stored : {};
}

export function mergeBuildState(dir: string, patch: Record<string, unknown>) {
  writeFileAtomic(fileIn(dir), `${JSON.stringify({ ...readBuildState(dir), ...patch }, null, 2)}\n`, { mode: 0o644 });
}
