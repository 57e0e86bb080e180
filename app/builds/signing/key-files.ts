/** The files of an upload key in a project: the key pair, and a properties file with its password. */
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";

/**
 * The operating system's secret store (Electron `safeStorage`). Encrypted text can only be decrypted by the same user on the same computer.
 */
export type KeySecrets = { encrypt: (text: string) => Uint8Array; decrypt: (sealed: Buffer) => string };
export type KeyPair = { p12: Buffer; password: string };

export const ALIAS = "upload";
const KEY_DIR = join(".velmo", "keys");
const SEALED = "storePassword.encrypted=";
const PLAIN = "storePassword=";

export const keyPaths = (dir: string) => ({
  file: join(dir, KEY_DIR, "upload.p12"),
  props: join(dir, KEY_DIR, "upload.properties"),
});

/**
 * Whether the path of the key contains a symbolic link. Git can contain links: a link to another app's key would expose that key to this
 * project's scripts.
 */
export function keyIsLinked(dir: string): boolean {
  const { file, props } = keyPaths(dir);
  const parts = [join(dir, ".velmo"), join(dir, KEY_DIR), file, props];
  return parts.some((part) => lstatSync(part, { throwIfNoEntry: false })?.isSymbolicLink());
}

/** The password can't be read. The message is for the person. */
export class KeyPasswordError extends Error {}

/** Reads the key's password. `plain`: an older version stored it unencrypted. Throws a message for the person. */
export function readKeyPassword(
  props: string,
  { secrets }: { secrets: KeySecrets | null },
): { password: string; plain: boolean } {
  const lines = readFileSync(props, "utf8").split("\n");
  const after = (start: string) =>
    lines
      .find((line) => line.startsWith(start))
      ?.slice(start.length)
      .trim();
  const sealed = after(SEALED);
  if (sealed !== undefined) {
    if (!secrets) {
      throw new KeyPasswordError(`${props} holds an encrypted password, and this computer has no secret store to read it with.`);
    }
    try {
      return { password: secrets.decrypt(Buffer.from(sealed, "base64")), plain: false };
    } catch {
      throw new KeyPasswordError(
        "The upload key's password was encrypted by another Windows account or computer, so it cannot be read here. Import the key from your exported backup.",
      );
    }
  }
  const password = after(PLAIN);
  if (!password) throw new KeyPasswordError(`${props} has no password line; restore it from your backup.`);
  return { password, plain: true };
}

/** Shown if the password can't be encrypted. It's never stored in plain text. */
export const NO_STORE =
  "The password of this app's upload key can't be kept safe: this computer has no secret store, or it is locked. Unlock or set up a keyring (GNOME Keyring or KWallet), restart Velmo and build again.";

/** Content of the properties file, with the encrypted password. */
function sealedProperties(password: string, appName: string | undefined, secrets: KeySecrets | null): string {
  if (!secrets) throw new Error(NO_STORE);
  const name = appName?.replace(/\s+/g, " ").trim() || "this app";
  return [
    `# The upload key for ${name}. Back it up (Velmo can export it): without it, Google Play rejects the next version.`,
    "storeFile=upload.p12",
    `keyAlias=${ALIAS}`,
    "# The password, encrypted for this user on this computer.",
    `${SEALED}${Buffer.from(secrets.encrypt(password)).toString("base64")}`,
    "",
  ].join("\n");
}

type Naming = { appName?: string; secrets: KeySecrets | null };

export function writeKeyPassword(dir: string, password: string, { appName, secrets }: Naming) {
  writeFileAtomic(keyPaths(dir).props, sealedProperties(password, appName, secrets));
}

/**
 * Installs a key pair in the project. Existing files are moved to a `replaced-…` folder. The key is written last, so that it never exists
 * without its password.
 */
export function placeKey(dir: string, { p12, password }: KeyPair, { appName, secrets }: Naming) {
  const { file, props } = keyPaths(dir);
  const text = sealedProperties(password, appName, secrets);
  guardKeyFolder(dir);
  const old = [file, props].filter((path) => existsSync(path));
  if (old.length) {
    const aside = join(dir, KEY_DIR, `replaced-${Date.now()}`);
    mkdirSync(aside, { mode: 0o700 });
    for (const path of old) renameSync(path, join(aside, path === file ? "upload.p12" : "upload.properties"));
  }
  writeFileAtomic(props, text);
  writeFileAtomic(file, p12);
  ensureGitignore(dir);
}

/**
 * Creates the key folder with its own `.gitignore`: the entry in the project's `.gitignore` may be missing on another branch or be
 * reverted.
 */
export function guardKeyFolder(dir: string) {
  const folder = join(dir, KEY_DIR);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const ignore = join(folder, ".gitignore");
  if (!existsSync(ignore)) writeFileAtomic(ignore, "*\n");
}

/** Adds the key folder to the project's `.gitignore`. Returns false if it was already there. */
export function ensureGitignore(dir: string): boolean {
  const file = join(dir, ".gitignore");
  const text = existsSync(file) ? readFileSync(file, "utf8") : "";
  if (/^\/?\.velmo\/keys\/?\s*$/m.test(text)) return false;
  const gap = text && !text.endsWith("\n") ? "\n" : "";
  writeFileAtomic(file, `${text}${gap}# Android upload key (Velmo). Back it up; never commit it.\n.velmo/keys/\n`, {
    mode: 0o644,
  });
  return true;
}
