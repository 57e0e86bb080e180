/** The one key that signs every build of a project: stores and phones take a new version only under the key of the first. */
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
  /** The fingerprint of its certificate, as `inspectApk` and `inspectAab` give it. */
  sha256: string;
  /** Made by this call. */
  created: boolean;
  /** Others could read its password, and this call sealed it. */
  migrated: boolean;
};

/**
 * Why a project's key isn't simply used. "tracked" and "plain": others may know its password, so it may be somebody else's, and
 * whoever knows it can sign updates of the person's app. "replaced": it took the place of another at the last build.
 */
export type KeyTrouble = "gone" | "another" | "unreadable" | "tracked" | "plain" | "replaced";
export type KeyQuestion = {
  trouble: KeyTrouble;
  appName: string;
  /** The project that would get a key. */
  dir: string;
  /** Whose the key is that signed before; null when this computer never signed with it. */
  owner: KeyOwner | null;
  /** This computer has a copy of that key. */
  hasCopy: boolean;
};
/** A backup was opened with its passphrase before it is given here. */
export type KeyAnswer = "use" | "copy" | "new" | { backup: string; passphrase: string };

type Options = {
  appName: string;
  /** The names under which phones and stores know the app, as far as they are known. */
  packages?: readonly string[];
  env: NodeJS.ProcessEnv;
  secrets: KeySecrets | null;
  copies: KeyCopies;
  /** Null when the person would rather not build. Left out where nobody can be asked. */
  ask?: (question: KeyQuestion) => Promise<KeyAnswer | null>;
};

const WHY: Record<Exclude<KeyTrouble, "unreadable">, string> = {
  gone: "The upload key that this app was signed with is no longer in .velmo/keys, and Google Play and phones take no update without it.",
  another: "The upload key in .velmo/keys is not the one that this app was signed with before.",
  tracked: "The upload key in .velmo/keys lies in Git with a password that everybody can read.",
  plain: "Everybody who has this folder can read the password of the upload key in .velmo/keys.",
  replaced: "The last build signed this app with another upload key than before, and nobody has said yet whether that stays.",
};
const ASK_AGAIN = "Nothing was built. At the next build that a person starts, Velmo asks which key to use.";

const LINKED =
  "Nothing was built: .velmo/keys is a link that leads out of the project's folder. Replace it by a folder of the project's own, then build again.";

/** Gives the project's key, made on first use. Fails with a sentence for the person. */
export async function ensureUploadKey(dir: string, options: Options): Promise<UploadKey> {
  const { appName, packages = [], env, secrets, copies, ask } = options;
  if (keyIsLinked(dir)) throw new Error(LINKED);
  let created = false;
  /** Whatever speaks against the key that lies there now, the person wants it. */
  let isChosen = false;
  /** The key that they gave up for it. */
  let replaced: string | null = null;
  const makeNew = async () => {
    placeKey(dir, await makeKey(dir, { appName, env }), { appName, secrets });
    created = isChosen = true;
  };

  for (;;) {
    const found = await openKey(keyPaths(dir), { secrets, env });
    const key = found && "sha256" in found ? found : null;
    // A keyring may only be locked: nobody is asked to give up a key for that.
    if (!secrets && !key) throw new Error(found instanceof Unreadable ? found.message : NO_STORE);
    const other = otherSigner(key?.sha256);
    if (!found && !other) {
      await makeNew();
      continue;
    }
    const trouble = key ? await troubleWith(key, other) : found ? "unreadable" : "gone";
    if (!trouble) return adopt(key!);

    const sentence = found instanceof Unreadable ? found.message : `${WHY[trouble as keyof typeof WHY]} ${ASK_AGAIN}`;
    const earlier = trouble === "replaced" ? copies.replacedBy(key!.sha256) : other;
    const owner = earlier ? copies.ownerOf(earlier, dir, packages) : null;
    const copy = earlier && owner ? await copies.read(earlier, { secrets, env }) : null;
    const answer = await ask?.({ trouble, appName, dir, owner, hasCopy: copy !== null });
    if (!answer) throw new Error(sentence);
    if (typeof answer === "object") {
      await importKey(dir, answer.backup, answer.passphrase, { secrets, overwrite: true, appName, env });
      continue;
    }
    isChosen = true;
    if (answer === "copy") placeKey(dir, copy!, { appName, secrets });
    else if (trouble !== "replaced" && copy) replaced = earlier;
    if (answer === "new") await makeNew();
  }

  /** A key that signed this app before, in this folder or elsewhere, where the given one did not. */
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
    // It signs until the person says otherwise, so a build that can't ask goes on.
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

async function makeKey(dir: string, { appName, env }: Pick<Options, "appName" | "env">): Promise<KeyPair> {
  guardKeyFolder(dir);
  const password = randomBytes(18).toString("base64url");
  const name = appName.replace(/[,+=<>#;"\\\p{Cc}]/gu, " ").trim() || "App";
  const folder = mkdtempSync(join(dirname(keyPaths(dir).file), "making-"));
  try {
    const file = join(folder, "upload.p12");
    const kind = ["-alias", ALIAS, "-keyalg", "RSA", "-keysize", "2048", "-validity", "10000", "-storetype", "PKCS12"];
    const secret = ["-storepass:env", "VELMO_KEY_PASSWORD", "-keypass:env", "VELMO_KEY_PASSWORD"];
    const args = ["-genkeypair", "-noprompt", ...kind, "-keystore", file, ...secret, "-dname", `CN=${name}, O=Made with Velmo`];
    await run("keytool", args, { env: withPassword(env, password) });
    return { p12: readFileSync(file), password };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function isTracked(dir: string, env: NodeJS.ProcessEnv): Promise<boolean> {
  const list = ["-C", dir, "-c", "core.fsmonitor=false", "ls-files", "--", dirname(keyPaths(dir).file)];
  // Outside of a repository, or without Git, nothing is.
  const { stdout } = await run("git", list, { env }).catch(() => ({ stdout: "" }));
  return stdout !== "";
}

/**
 * Hands the key to Gradle, which reads these variables as properties of the project: no build file is edited, and no password
 * stands on a command line.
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
