import { readFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { folderKey, sameFolder } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { readBuildState } from "../build-state.ts";
import { type KeyPair, keyPaths } from "./key-files.ts";
import { type KeyAccess, openKey } from "./open-key.ts";

export type BuiltVersion = { versionName: string; versionCode: number };
/**
 * The app that a key signed last on this computer. `isHere`: in this same folder, with the same package name. Parent folders and subfolders
 * don't count: they may contain a project by another author.
 */
export type KeyOwner = { app: string; folder: string; isHere: boolean };

type Signed = {
  app: string;
  folder: string;
  /** The highest signed version for each package name. */
  packages: Record<string, BuiltVersion>;
  /** Fingerprint of the key that this one replaced. Null after the person has confirmed the change. */
  replaced?: string | null;
};
type Kept = {
  sha256: string;
  isSealed: boolean;
  appName: string;
  packages: readonly string[];
  /** If missing, the stored value stays. */
  replaced?: string | null;
};

/** Path traversal: the fingerprint is used as a folder name, and projects can contain any text. */
const isFingerprint = (value: unknown): value is string => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
const NOTHING_BUILT: BuiltVersion = { versionName: "", versionCode: 0 };

/**
 * Records which keys signed which apps on this computer, and stores an encrypted copy of each key outside the project. The key inside a
 * project is lost when its folder is deleted or cleaned, and the same app may be built from several folders.
 */
export function createKeyCopies(folder: string) {
  const projects = new JsonFile<Record<string, unknown>>(join(folder, "projects.json"), {
    what: "the list of upload keys",
    understand: (value) => (isRecord(value) ? value : null),
  });
  const keys = new JsonFile<Record<string, Signed>>(join(folder, "keys.json"), {
    what: "the list of what each upload key signed",
    understand: (value) => (isRecord(value) ? (value as Record<string, Signed>) : null),
  });
  const lastHere = (dir: string) => projects.load()?.[folderKey(dir)];
  const signedBy = (sha256: string): Signed | null => keys.load()?.[sha256] ?? null;
  const copyOf = (sha256: string) => ({
    file: join(folder, sha256, "upload.p12"),
    props: join(folder, sha256, "upload.properties"),
  });

  /** Moves the key to the end of the list: the last entry is the most recently used. */
  function note(sha256: string, patch: Partial<Signed>) {
    const { [sha256]: known, ...others } = keys.load() ?? {};
    keys.save({ ...others, [sha256]: { app: "", folder: "", packages: {}, ...known, ...patch } });
  }

  return {
    /**
     * Returns the fingerprint of the key that signs the project's app: from the project's own record, which survives moving and cloning, or
     * from this computer's.
     */
    signerOf(dir: string): string | null {
      const { uploadKey } = readBuildState(dir);
      return [uploadKey, lastHere(dir)].find(isFingerprint) ?? null;
    },
    /** Keys that signed an app with this package name, in any folder. */
    signersOf: (name: string): string[] =>
      Object.entries(keys.load() ?? {}).flatMap(([sha256, { packages }]) => (name in packages ? [sha256] : [])),
    /**
     * Returns the key's owner, or null if the key never signed on this computer. Doesn't trust the project's own record: a project could
     * claim another app's key.
     */
    ownerOf(sha256: string, dir: string, packages: readonly string[]): KeyOwner | null {
      const signed = signedBy(sha256);
      if (!signed) return null;
      const { app, folder, packages: known } = signed;
      const isSameFolder = lastHere(dir) === sha256 || sameFolder(folder, dir);
      // The folder may contain another project now.
      const isSameApp = packages.length ? packages.some((name) => name in known) : !Object.keys(known).length;
      return { app, folder, isHere: isSameFolder && isSameApp };
    },
    replacedBy: (sha256: string): string | null => signedBy(sha256)?.replaced ?? null,
    lastBuild: (sha256: string, name: string): BuiltVersion | null => signedBy(sha256)?.packages[name] ?? null,

    /** Returns this computer's copy of a key. Null if there is none or it can't be opened. */
    async read(sha256: string, using: KeyAccess): Promise<KeyPair | null> {
      const copy = copyOf(sha256);
      const key = await openKey(copy, using);
      const isWhole = key && "sha256" in key && key.sha256 === sha256;
      return isWhole ? { password: key.password, p12: readFileSync(copy.file) } : null;
    },

    /** Stores a copy of the key. Call it before the key signs a build. */
    keep(dir: string, { sha256, isSealed, appName, packages, ...more }: Kept) {
      const known = projects.load() ?? {};
      if (known[folderKey(dir)] !== sha256) projects.save({ ...known, [folderKey(dir)]: sha256 });
      const before = signedBy(sha256)?.packages;
      const named = Object.fromEntries(packages.map((name) => [name, NOTHING_BUILT]));
      note(sha256, { app: appName, folder: dir, packages: { ...named, ...before }, ...more });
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

    /** Stores the version. Call it after a build. */
    noteBuild(sha256: string, name: string, version: BuiltVersion) {
      const { packages = {} } = signedBy(sha256) ?? {};
      const isHigher = version.versionCode >= (packages[name]?.versionCode ?? 0);
      note(sha256, { packages: { ...packages, [name]: isHigher ? version : packages[name]! } });
    },
  };
}

export type KeyCopies = ReturnType<typeof createKeyCopies>;
