/** The one key that signs every build of a project: stores and phones take a new version only under the key of the first. */
import { randomBytes } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { mergeBuildState, readBuildState } from "../build-state.ts";
import { importKey } from "./backup.ts";
import { parseCertSha256 } from "./inspect.ts";
import type { KeyCopies } from "./key-copies.ts";
import {
  ALIAS,
  guardKeyFolder,
  type KeyPair,
  KeyPasswordError,
  type KeySecrets,
  keyPaths,
  NO_STORE,
  placeKey,
  readKeyPassword,
  writeKeyPassword,
} from "./key-files.ts";
import { run, ToolFailure } from "./run.ts";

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
 * whoever knows it can sign updates of the person's app.
 */
export type KeyTrouble = "gone" | "another" | "unreadable" | "tracked" | "plain";
export type KeyQuestion = {
  trouble: KeyTrouble;
  appName: string;
  /** This computer has a copy of the key that the app was signed with. */
  hasCopy: boolean;
};
/** A backup was opened with its passphrase before it is given here. */
export type KeyAnswer = "use" | "copy" | "new" | { backup: string; passphrase: string };

type Options = {
  appName: string;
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
};
const ASK_AGAIN = "Nothing was built. When the user has it built again, Velmo asks them which key to use.";

/** Gives the project's key, made on first use. Fails with a sentence for the person. */
export async function ensureUploadKey(dir: string, options: Options): Promise<UploadKey> {
  const { appName, env, secrets, copies, ask } = options;
  let created = false;
  /** Whatever speaks against the key that lies there now, the person wants it. */
  let isChosen = false;
  const makeNew = async () => {
    placeKey(dir, await makeKey(dir, { appName, env }), { appName, secrets });
    created = isChosen = true;
  };

  for (;;) {
    const earlier = earlierKey(dir, copies);
    const found = await readKey(dir, { secrets, env });
    // A keyring may only be locked: nobody is asked to give up a key for that.
    if (!secrets && !(found && "sha256" in found)) throw new Error(found?.message ?? NO_STORE);
    if (!found && !earlier) {
      await makeNew();
      continue;
    }
    const trouble = await troubleWith(found);
    if (!trouble) return adopt(found as Key);

    const sentence = found instanceof Unreadable ? found.message : `${WHY[trouble as keyof typeof WHY]} ${ASK_AGAIN}`;
    const copy = earlier ? copies.read(earlier, secrets) : null;
    const answer = await ask?.({ trouble, appName, hasCopy: copy !== null });
    if (!answer) throw new Error(sentence);
    if (answer === "new") await makeNew();
    else if (answer === "use") isChosen = true;
    else if (answer === "copy") placeKey(dir, copy!, { appName, secrets });
    else await importKey(dir, answer.backup, answer.passphrase, { secrets, overwrite: true, appName });
  }

  async function troubleWith(found: Key | Unreadable | null): Promise<KeyTrouble | null> {
    if (!found) return "gone";
    if (found instanceof Unreadable) return "unreadable";
    if (isChosen) return null;
    if (found.plain && !copies.knows(found.sha256)) return (await isTracked(dir, env)) ? "tracked" : "plain";
    const earlier = earlierKey(dir, copies);
    return earlier && earlier !== found.sha256 ? "another" : null;
  }

  function adopt({ password, plain, sha256 }: Key): UploadKey {
    guardKeyFolder(dir);
    const migrated = plain && secrets !== null;
    if (migrated) writeKeyPassword(dir, password, { appName, secrets });
    if (readBuildState(dir).uploadKey !== sha256) mergeBuildState(dir, { uploadKey: sha256 });
    copies.keep(dir, { sha256, isSealed: !plain || migrated });
    return { file: keyPaths(dir).file, password, alias: ALIAS, sha256, created, migrated };
  }
}

/** The fingerprint of the key that signed earlier builds. The project says so itself, also after it was moved or cloned. */
function earlierKey(dir: string, copies: KeyCopies): string | null {
  const { uploadKey } = readBuildState(dir);
  return typeof uploadKey === "string" ? uploadKey : copies.lastIn(dir);
}

type Key = { password: string; plain: boolean; sha256: string };
type Tools = { env: NodeJS.ProcessEnv };
/** A key is there, and can't be used as it is. */
class Unreadable extends Error {}

const withPassword = (env: NodeJS.ProcessEnv, password: string) => ({ ...env, VELMO_KEY_PASSWORD: password });

/** Null when the project has no key. */
async function readKey(dir: string, { secrets, env }: Tools & { secrets: KeySecrets | null }): Promise<Key | Unreadable | null> {
  const { file, props } = keyPaths(dir);
  if (!existsSync(file)) return null;
  if (!existsSync(props)) {
    return new Unreadable(`${file} exists but its password file is missing; restore ${props} from your backup.`);
  }
  try {
    const { password, plain } = readKeyPassword(props, { secrets });
    const listing = ["-list", "-v", "-storetype", "PKCS12", "-keystore", file, "-alias", ALIAS];
    const { stdout } = await run("keytool", [...listing, "-storepass:env", "VELMO_KEY_PASSWORD"], {
      env: withPassword(env, password),
    });
    const sha256 = parseCertSha256(stdout);
    return sha256 ? { password, plain, sha256 } : new Unreadable(`${file} holds no certificate; restore it from your backup.`);
  } catch (error) {
    // keytool ended by itself: the file is damaged, or was sealed with another password.
    if (error instanceof ToolFailure && error.code !== null) {
      return new Unreadable(`${file} does not open with its password; restore it from your backup.`);
    }
    if (error instanceof KeyPasswordError) return new Unreadable(error.message);
    throw error;
  }
}

async function makeKey(dir: string, { appName, env }: Tools & { appName: string }): Promise<KeyPair> {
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
