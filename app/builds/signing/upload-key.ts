/**
 * The upload key that signs all builds of a project. Phones and Google Play accept an update only with the same key as the first version.
 */
import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { mergeBuildState, readBuildState } from "../build-state.ts";
import { importKey } from "./backup.ts";
import type { KeyCopies, KeyOwner } from "./key-copies.ts";
import {
  ALIAS,
  guardKeyFolder,
  type KeyPair,
  type KeySecrets,
  keyIsLinked,
  keyPaths,
  NO_STORE,
  placeKey,
  writeKeyPassword,
} from "./key-files.ts";
import { type OpenedKey, openKey, Unreadable, withPassword } from "./open-key.ts";
import { run } from "./run.ts";

export type UploadKey = {
  file: string;
  password: string;
  alias: string;
  /** Certificate fingerprint, in the format of `inspectApk` and `inspectAab`. */
  sha256: string;
  /** The key was created by this call. */
  created: boolean;
  /** The password was stored in plain text, and this call encrypted it. */
  migrated: boolean;
};

/**
 * Why the person must decide about a key. "gone": it's missing. "another": another key signed this app before. "unreadable": it can't be
 * opened. "tracked", "plain": its password isn't secret, so it may belong to another author, or others can sign updates. "replaced": the
 * last build replaced the previous key.
 */
export type KeyTrouble = "gone" | "another" | "unreadable" | "tracked" | "plain" | "replaced";
export type KeyQuestion = {
  trouble: KeyTrouble;
  appName: string;
  /** Folder of the project that needs a key. */
  dir: string;
  /** Last use of the key that signed this app before. Null if this computer never signed with it. */
  owner: KeyOwner | null;
  /** This computer has a copy of the previous key. */
  hasCopy: boolean;
};
/** `passphrase` was already checked against `backup`. */
export type KeyAnswer = "use" | "copy" | "new" | { backup: string; passphrase: string };

type Options = {
  appName: string;
  /** Known package names of the app. */
  packages?: readonly string[];
  env: NodeJS.ProcessEnv;
  /** Ends the tools that make and open a key. */
  signal?: AbortSignal | undefined;
  secrets: KeySecrets | null;
  copies: KeyCopies;
  /** Prompts the person. Resolves with null if they declined to build. Missing in builds without prompts. */
  ask?: (question: KeyQuestion) => Promise<KeyAnswer | null>;
};

const TROUBLE_TEXTS: Record<Exclude<KeyTrouble, "unreadable">, string> = {
  gone: "The upload key that this app was signed with is no longer in .velmo/keys, and Google Play and phones take no update without it.",
  another: "The upload key in .velmo/keys is not the one that this app was signed with before.",
  tracked: "The upload key in .velmo/keys lies in Git with a password that everybody can read.",
  plain: "Everybody who has this folder can read the password of the upload key in .velmo/keys.",
  replaced: "The last build signed this app with another upload key than before, and nobody has said yet whether that stays.",
};
const ASK_AGAIN = "Nothing was built. At the next build that a person starts, Velmo asks which key to use.";

const LINKED =
  "Nothing was built: .velmo/keys is a link that leads out of the project's folder. Replace it by a folder of the project's own, then build again.";

/** Returns the project's upload key. Creates one at the first build. Throws a message for the person. */
export async function ensureUploadKey(dir: string, options: Options): Promise<UploadKey> {
  const { appName, packages = [], env, signal, secrets, copies, ask } = options;
  if (keyIsLinked(dir)) throw new Error(LINKED);
  let created = false;
  /** The person has chosen the current key, so don't prompt about it again. */
  let isChosen = false;
  /** Fingerprint of the key that the chosen key replaces. */
  let replaced: string | null = null;
  const makeNew = async () => {
    placeKey(dir, await makeKey(dir, { appName, env, signal }), { appName, secrets });
    created = isChosen = true;
  };

  for (;;) {
    const found = await openKey(keyPaths(dir), { secrets, env, signal });
    const key = found && "sha256" in found ? found : null;
    // The secret store may only be locked: don't offer to replace the key.
    if (!secrets && !key) throw new Error(found instanceof Unreadable ? found.message : NO_STORE);
    const other = otherSigner(key?.sha256);
    if (!found && !other) {
      await makeNew();
      continue;
    }
    const trouble = key ? await troubleWith(key, other) : found ? "unreadable" : "gone";
    if (!trouble) return adopt(key!);

    const sentence =
      found instanceof Unreadable ? found.message : `${TROUBLE_TEXTS[trouble as keyof typeof TROUBLE_TEXTS]} ${ASK_AGAIN}`;
    const earlier = trouble === "replaced" ? copies.replacedBy(key!.sha256) : other;
    const owner = earlier ? copies.ownerOf(earlier, dir, packages) : null;
    const copy = earlier && owner ? await copies.read(earlier, { secrets, env, signal }) : null;
    const answer = await ask?.({ trouble, appName, dir, owner, hasCopy: copy !== null });
    if (!answer) throw new Error(sentence);
    if (typeof answer === "object") {
      await importKey(dir, answer.backup, answer.passphrase, { secrets, overwrite: true, appName, env, signal });
      continue;
    }
    isChosen = true;
    if (answer === "copy") placeKey(dir, copy!, { appName, secrets });
    else if (trouble !== "replaced" && copy) replaced = earlier;
    if (answer === "new") await makeNew();
  }

  /** Returns a different key that signed this app before, in this folder or elsewhere. Null if there is none. */
  function otherSigner(sha256 = ""): string | null {
    const own = copies.signerOf(dir);
    if (own && own !== sha256) return own;
    const others = packages.map(copies.signersOf).find((signers) => signers.length && !signers.includes(sha256));
    return others?.at(-1) ?? null;
  }

  async function troubleWith({ plain, sha256 }: OpenedKey, other: string | null): Promise<KeyTrouble | null> {
    if (isChosen) return null;
    if (plain && !copies.ownerOf(sha256, dir, packages)) return (await isTracked(dir, env)) ? "tracked" : "plain";
    if (other) return "another";
    // A build without prompts uses the new key, until the person decides at a later build.
    return ask && copies.replacedBy(sha256) ? "replaced" : null;
  }

  function adopt({ password, plain, sha256 }: OpenedKey): UploadKey {
    guardKeyFolder(dir);
    const migrated = plain && secrets !== null;
    if (migrated) writeKeyPassword(dir, password, { appName, secrets });
    if (readBuildState(dir).uploadKey !== sha256) mergeBuildState(dir, { uploadKey: sha256 });
    copies.keep(dir, { sha256, isSealed: !plain || migrated, appName, packages, ...(isChosen && { replaced }) });
    return { file: keyPaths(dir).file, password, alias: ALIAS, sha256, created, migrated };
  }
}

async function makeKey(dir: string, { appName, env, signal }: Pick<Options, "appName" | "env" | "signal">): Promise<KeyPair> {
  guardKeyFolder(dir);
  const password = randomBytes(18).toString("base64url");
  const name = appName.replace(/[,+=<>#;"\\\p{Cc}]/gu, " ").trim() || "App";
  const folder = mkdtempSync(join(dirname(keyPaths(dir).file), "making-"));
  try {
    const file = join(folder, "upload.p12");
    const kind = ["-alias", ALIAS, "-keyalg", "RSA", "-keysize", "2048", "-validity", "10000", "-storetype", "PKCS12"];
    const secret = ["-storepass:env", "VELMO_KEY_PASSWORD", "-keypass:env", "VELMO_KEY_PASSWORD"];
    const args = ["-genkeypair", "-noprompt", ...kind, "-keystore", file, ...secret, "-dname", `CN=${name}, O=Made with Velmo`];
    await run("keytool", args, { env: withPassword(env, password), signal });
    return { p12: readFileSync(file), password };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function isTracked(dir: string, env: NodeJS.ProcessEnv): Promise<boolean> {
  const list = ["-C", dir, "-c", "core.fsmonitor=false", "ls-files", "--", dirname(keyPaths(dir).file)];
  // False if the folder isn't in a Git repository, or Git isn't installed.
  const { stdout } = await run("git", list, { env }).catch(() => ({ stdout: "" }));
  return stdout !== "";
}

/**
 * Environment variables that pass the key to Gradle as project properties. This changes no build file and puts no password on a command
 * line.
 */
export function injectedSigningEnv({ file, password, alias }: Pick<UploadKey, "file" | "password" | "alias">) {
  const signing = "ORG_GRADLE_PROJECT_android.injected.signing";
  return {
    [`${signing}.store.file`]: file,
    [`${signing}.store.password`]: password,
    [`${signing}.key.alias`]: alias,
    [`${signing}.key.password`]: password,
  };
}
