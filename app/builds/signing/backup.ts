/** Backup files for upload keys, encrypted with a passphrase. */
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import type { KeyCopies } from "./key-copies.ts";
import { ALIAS, type KeyPair, type KeySecrets, keyPaths, placeKey, readKeyPassword, writeKeyPassword } from "./key-files.ts";
import { type KeyAccess, type KeyTools, keySha256, openKey, Unreadable } from "./open-key.ts";

const MIN_PASSPHRASE = 8;
/** In place of a key's fingerprint, if Java is missing. */
const UNCHECKED = "unchecked";
const FORMAT = { format: "velmo-upload-key", version: 1 };
const CIPHER = "aes-256-gcm";
const COST = { N: 2 ** 15, r: 8, p: 1 };
const TAG_BYTES = 16;
/** Alphabet without characters that look alike, such as O and 0. */
const LETTERS = "ABCDEFGHJKMNPQRSTUVWXYZ23456789";

const derive = promisify<string, Buffer, number, object, Buffer>(scrypt);
const cipherKey = (passphrase: string, salt: Buffer) =>
  derive(passphrase.normalize("NFC"), salt, 32, { ...COST, maxmem: 256 * COST.N * COST.r });

/** Generates a passphrase that is easy to write down: six groups of four characters. */
export function newPassphrase(random: (size: number) => Uint8Array = randomBytes): string {
  const letters = Array.from(random(24), (byte) => LETTERS[byte % LETTERS.length]).join("");
  return letters.match(/.{4}/g)!.join("-");
}

/**
 * Returns the project's signing key, from the project or from this computer's copy. Without Java, which checks keys, the copy comes first: the
 * project's file may be damaged or replaced. Throws a message for the person.
 */
async function findWorkingKey(dir: string, { copies, ...access }: KeyAccess & { copies: KeyCopies }): Promise<KeyPair> {
  const paths = keyPaths(dir);
  const signer = copies.signerOf(dir);
  const found = await openKey(paths, { ...access, assumedSha256: UNCHECKED });
  const own = found && "sha256" in found ? found : null;
  const copy = signer && own?.sha256 !== signer ? await copies.read(signer, { ...access, assumedSha256: signer }) : null;
  if (copy) return copy;
  if (own && (!signer || own.sha256 === signer || own.sha256 === UNCHECKED))
    return { password: own.password, p12: readFileSync(paths.file) };
  if (found instanceof Unreadable) throw new Error(`Nothing was backed up. ${found.message}`);
  throw new Error(
    signer
      ? "Nothing was backed up: the key that signed this app is not in .velmo/keys. Build the app again, and Velmo asks which key to use."
      : "This project has no upload key yet: build it once first.",
  );
}

/** Writes the project's key and its password to an encrypted backup, after checking the key. Throws a message for the person. */
export async function exportKey(dir: string, target: string, passphrase: unknown, using: KeyAccess & { copies: KeyCopies }) {
  if (typeof passphrase !== "string" || passphrase.length < MIN_PASSPHRASE) {
    throw new Error(`Choose a passphrase of at least ${MIN_PASSPHRASE} characters.`);
  }
  const { p12, password } = await findWorkingKey(dir, using);
  const salt = randomBytes(16);
  const iv = randomBytes(12);
  const header = {
    ...FORMAT,
    kdf: { name: "scrypt", ...COST, salt: salt.toString("base64") },
    cipher: CIPHER,
    iv: iv.toString("base64"),
  };
  const cipher = createCipheriv(CIPHER, await cipherKey(passphrase, salt), iv, { authTagLength: TAG_BYTES });
  cipher.setAAD(Buffer.from(JSON.stringify(header)));
  const content = JSON.stringify({ alias: ALIAS, password, p12: p12.toString("base64") });
  const data = Buffer.concat([cipher.update(content, "utf8"), cipher.final()]);
  const backup = { ...header, tag: cipher.getAuthTag().toString("base64"), data: data.toString("base64") };
  writeFileAtomic(target, `${JSON.stringify(backup, null, 2)}\n`);
  return { file: target };
}

/** Decodes base64 strictly. Node.js alone would accept truncated text. */
function bytesOf(text: unknown): Buffer {
  const bytes = Buffer.from(String(text), "base64");
  if (bytes.toString("base64") !== text) throw new Error("not base64");
  return bytes;
}

/** Reads a backup without decrypting it. Throws a message for the person if the file isn't a backup. */
export function readBackup(source: string) {
  const backup = readJson(source);
  if (isRecord(backup) && isRecord(backup.kdf)) {
    const { format, version, cipher, kdf } = backup;
    const isKnown = format === FORMAT.format && version === FORMAT.version && cipher === CIPHER && kdf.name === "scrypt";
    if (isKnown) return { ...backup, kdf };
  }
  throw new Error("That file is not an exported Velmo upload key.");
}

/**
 * Variants of the typed passphrase to try: as typed, trimmed, and in the format of `newPassphrase`. People copy spaces and omit hyphens or
 * capitals.
 */
function passphraseVariants(passphrase: string): Set<string> {
  const groups = passphrase
    .replace(/[^a-z\d]/gi, "")
    .toUpperCase()
    .match(/.{1,4}/g);
  return new Set([passphrase, passphrase.trim(), groups?.join("-") ?? ""]);
}

async function unseal(backup: ReturnType<typeof readBackup>, passphrase: string): Promise<KeyPair> {
  const { kdf }: { kdf: Record<string, unknown> } = backup;
  const { tag, data, ...header }: Record<string, unknown> = backup;
  // Velmo always writes the same costs. Others mean a manipulated file, which could block the computer for minutes (denial of service).
  if (kdf.N !== COST.N || kdf.r !== COST.r || kdf.p !== COST.p) throw new Error("other costs");
  const key = await cipherKey(passphrase, bytesOf(kdf.salt));
  const decipher = createDecipheriv(CIPHER, key, bytesOf(header.iv), { authTagLength: TAG_BYTES });
  decipher.setAAD(Buffer.from(JSON.stringify(header)));
  decipher.setAuthTag(bytesOf(tag));
  const content = JSON.parse(Buffer.concat([decipher.update(bytesOf(data)), decipher.final()]).toString("utf8"));
  return { p12: bytesOf(content.p12), password: String(content.password) };
}

/** Decrypts a backup and checks that its key works. Throws a message for the person. */
export async function openBackup(source: string, passphrase: string, tools: KeyTools): Promise<KeyPair> {
  const backup = readBackup(source);
  for (const reading of passphraseVariants(passphrase)) {
    const pair = await unseal(backup, reading).catch(() => null);
    if (!pair) continue;
    if (await opens(pair, tools)) return pair;
    throw new Error("The key in this backup is damaged. Choose another backup.");
  }
  throw new Error("Wrong passphrase, or the file was changed.");
}

async function opens({ p12, password }: KeyPair, tools: KeyTools): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), "velmo-key-"));
  try {
    const file = join(folder, "upload.p12");
    writeFileSync(file, p12, { mode: 0o600 });
    return (await keySha256(file, password, tools)) !== null;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

type ImportOptions = KeyAccess & { overwrite?: boolean; appName?: string };

/** Copies the key from a backup into the project. `same`: the project already had this key. Throws a message for the person. */
export async function importKey(
  dir: string,
  source: string,
  passphrase: string,
  { secrets, overwrite = false, appName, ...tools }: ImportOptions,
) {
  const pair = await openBackup(source, passphrase, tools);
  const { file } = keyPaths(dir);
  if (existsSync(file) && readFileSync(file).equals(pair.p12)) {
    const isWhole = passwordIn(dir, secrets) === pair.password;
    if (!isWhole) writeKeyPassword(dir, pair.password, { appName, secrets });
    return { file, imported: !isWhole, same: true };
  }
  if (existsSync(file) && !overwrite) {
    throw new Error(
      "This project already has a different upload key. Replacing it changes who can update the app on Google Play; move it aside first if you mean to.",
    );
  }
  placeKey(dir, pair, { appName, secrets });
  return { file, imported: true, same: false };
}

function passwordIn(dir: string, secrets: KeySecrets | null) {
  try {
    return readKeyPassword(keyPaths(dir).props, { secrets }).password;
  } catch {
    return null;
  }
}
