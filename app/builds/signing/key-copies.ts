import { readFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { folderKey, sameFolder } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { readBuildState } from "../build-state.ts";
import { type KeyPair, type KeySecrets, keyPaths } from "./key-files.ts";
import { openKey } from "./open-key.ts";

export type BuiltVersion = { versionName: string; versionCode: number };
/**
 * What a key signed last on this computer; `isHere`: it did so in the very folder in question, for an app of the same package name.
 * A folder around it or in it says nothing: people keep somebody else's project among their own.
 */
export type KeyOwner = { app: string; folder: string; isHere: boolean };

type Signed = {
  app: string;
  folder: string;
  /** The highest version that it signed, by the app's package name. */
  packages: Record<string, BuiltVersion>;
  /** The key that it took the place of, until the person has said that it stays. */
  replaced?: string | null;
};
type Kept = {
  sha256: string;
  isSealed: boolean;
  appName: string;
  packages: readonly string[];
  /** Left out, what stands there stays. */
  replaced?: string | null;
};

/** It names a folder here, and projects bring theirs along. */
const isFingerprint = (value: unknown): value is string => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
const NOTHING_BUILT: BuiltVersion = { versionName: "", versionCode: 0 };

/**
 * What this computer knows of the keys that signed here, with a copy of each: a key in a project goes with whatever cleans or
 * deletes its folder, and projects are copied, moved and built from more than one folder. Copies are sealed like the originals.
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

  /** The one used last comes last. */
  function note(sha256: string, patch: Partial<Signed>) {
    const { [sha256]: known, ...others } = keys.load() ?? {};
    keys.save({ ...others, [sha256]: { app: "", folder: "", packages: {}, ...known, ...patch } });
  }

  return {
    /** The fingerprint of the key that signs a folder's app. The project says so itself, also after it was moved or cloned. */
    signerOf(dir: string): string | null {
      const { uploadKey } = readBuildState(dir);
      return [uploadKey, lastHere(dir)].find(isFingerprint) ?? null;
    },
    /** The keys that signed an app of this package name, wherever its project lay. */
    signersOf: (name: string): string[] =>
      Object.entries(keys.load() ?? {}).flatMap(([sha256, { packages }]) => (name in packages ? [sha256] : [])),
    /** Null for a key that never signed on this computer. A project's own word on its key says nothing about whose that is. */
    ownerOf(sha256: string, dir: string, packages: readonly string[]): KeyOwner | null {
      const signed = signedBy(sha256);
      if (!signed) return null;
      const { app, folder, packages: known } = signed;
      const isSameFolder = lastHere(dir) === sha256 || sameFolder(folder, dir);
      // Another project may have come into the folder since.
      const isSameApp = packages.length ? packages.some((name) => name in known) : !Object.keys(known).length;
      return { app, folder, isHere: isSameFolder && isSameApp };
    },
    replacedBy: (sha256: string): string | null => signedBy(sha256)?.replaced ?? null,
    lastBuild: (sha256: string, name: string): BuiltVersion | null => signedBy(sha256)?.packages[name] ?? null,

    /** Null where there is no copy, or none that opens. */
    async read(sha256: string, using: { secrets: KeySecrets | null; env: NodeJS.ProcessEnv }): Promise<KeyPair | null> {
      const copy = copyOf(sha256);
      const key = await openKey(copy, using);
      const isWhole = key && "sha256" in key && key.sha256 === sha256;
      return isWhole ? { password: key.password, p12: readFileSync(copy.file) } : null;
    },

    /** Called when a project's key is about to sign. */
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

    /** Called when an app was built. */
    noteBuild(sha256: string, name: string, version: BuiltVersion) {
      const { packages = {} } = signedBy(sha256) ?? {};
      const isHigher = version.versionCode >= (packages[name]?.versionCode ?? 0);
      note(sha256, { packages: { ...packages, [name]: isHigher ? version : packages[name]! } });
    },
  };
}

export type KeyCopies = ReturnType<typeof createKeyCopies>;
