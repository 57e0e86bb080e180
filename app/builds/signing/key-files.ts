/** A project's upload key as it lies on the disk: the key pair, and beside it the password that opens it. */
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";

/** The system's secret store: what it seals opens for this user on this computer alone. */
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
 * Whether a project's key would lie outside of its folder. Git brings links along: one that leads to another app's key would have
 * this project signed with it, and its scripts read it.
 */
export function keyIsLinked(dir: string): boolean {
  const { file, props } = keyPaths(dir);
  const parts = [join(dir, ".velmo"), join(dir, KEY_DIR), file, props];
  return parts.some((part) => lstatSync(part, { throwIfNoEntry: false })?.isSymbolicLink());
}

/** The password can't be read; its message is for the person. */
export class KeyPasswordError extends Error {}

/** `plain`: an older version wrote it so that whoever has the file can read it. Fails with a sentence for the person. */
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

/** A password is never written so that others can read it. */
export const NO_STORE =
  "The password of this app's upload key can't be kept safe: this computer has no secret store, or it is locked. Unlock or set up a keyring (GNOME Keyring or KWallet), restart Velmo and build again.";

/** The text of the password file. */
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

/** Makes a pair the project's key. What lay in its place is kept beside it, and the key comes last: none stands without its password. */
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

/** Makes the key's folder, with a word to Git of its own: the project's may be missing on another branch, or be undone. */
export function guardKeyFolder(dir: string) {
  const folder = join(dir, KEY_DIR);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const ignore = join(folder, ".gitignore");
  if (!existsSync(ignore)) writeFileAtomic(ignore, "*\n");
}

/** Whether the project's own .gitignore had to be told of the key. */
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
