import { readFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { folderKey } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { type KeyPair, type KeySecrets, keyPaths, readKeyPassword } from "./key-files.ts";

/**
 * What this computer knows of the keys that signed here, with a copy of each: a key in a project goes with whatever cleans or
 * deletes its folder. Copies are sealed like the originals.
 */
export function createKeyCopies(folder: string) {
  const projects = new JsonFile<Record<string, unknown>>(join(folder, "projects.json"), {
    what: "the list of upload keys",
    understand: (value) => (isRecord(value) ? value : null),
  });
  const copyOf = (sha256: string) => ({
    file: join(folder, sha256, "upload.p12"),
    props: join(folder, sha256, "upload.properties"),
  });

  return {
    /** The fingerprint of the key that signed what was last built in a folder. */
    lastIn(dir: string): string | null {
      const last = projects.load()?.[folderKey(dir)];
      return typeof last === "string" ? last : null;
    },
    /** Whether any project of this computer was signed with a key. */
    knows: (sha256: string) => Object.values(projects.load() ?? {}).includes(sha256),
    /** Null where there is no copy, or none that opens. */
    read(sha256: string, secrets: KeySecrets | null): KeyPair | null {
      const { file, props } = copyOf(sha256);
      try {
        return { password: readKeyPassword(props, { secrets }).password, p12: readFileSync(file) };
      } catch {
        return null;
      }
    },
    /** Called when a project's key is about to sign. */
    keep(dir: string, { sha256, isSealed }: { sha256: string; isSealed: boolean }) {
      const known = projects.load() ?? {};
      if (known[folderKey(dir)] !== sha256) projects.save({ ...known, [folderKey(dir)]: sha256 });
      if (!isSealed) return;
      const copy = copyOf(sha256);
      const { file, props } = keyPaths(dir);
      try {
        writeFileAtomic(copy.props, readFileSync(props));
        writeFileAtomic(copy.file, readFileSync(file));
      } catch (error) {
        console.error("[velmo] could not keep a copy of the upload key:", (error as Error).message);
      }
    },
  };
}

export type KeyCopies = ReturnType<typeof createKeyCopies>;
