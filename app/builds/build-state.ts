import { existsSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../common/atomic-write.ts";
import { isRecord } from "../common/is-record.ts";
import { readJson } from "../common/read-json.ts";

const fileIn = (dir: string) => join(dir, ".velmo", "build-state.json");

/**
 * Reads data that earlier builds of the project stored, such as the fingerprint of the signing key. The file belongs in Git and contains no
 * secrets. Throws a message for the person if the file is damaged: treating it as empty could sign a released app with a new key.
 */
export function readBuildState(dir: string): Record<string, unknown> {
  const file = fileIn(dir);
  if (!existsSync(file)) return {};
  const stored = readJson(file);
  if (isRecord(stored)) return stored;
  throw new Error(
    `${file} can't be read; it may hold the marks of a Git conflict. It says which key signs this app, so don't delete it: repair it or bring it back from Git, then build again.`,
  );
}

export function mergeBuildState(dir: string, patch: Record<string, unknown>) {
  writeFileAtomic(fileIn(dir), `${JSON.stringify({ ...readBuildState(dir), ...patch }, null, 2)}\n`, { mode: 0o644 });
}
