/** A project's upload key in one file that opens only with its passphrase. */
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { promisify } from "node:util";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { ALIAS, type KeyPair, type KeySecrets, keyPaths, placeKey, readKeyPassword, writeKeyPassword } from "./key-files.ts";

const MIN_PASSPHRASE = 8;
const FORMAT = { format: "velmo-upload-key", version: 1 };
const CIPHER = "aes-256-gcm";
const COST = { N: 2 ** 15, r: 8, p: 1 };
const TAG_BYTES = 16;
/** Without letters and digits that look alike. */
const LETTERS = "ABCDEFGHJKMNPQRSTUVWXYZ23456789";

const derive = promisify<string, Buffer, number, object, Buffer>(scrypt);
const cipherKey = (passphrase: string, salt: Buffer) =>
  derive(passphrase.normalize("NFC"), salt, 32, { ...COST, maxmem: 256 * COST.N * COST.r });

/** A passphrase for a person to write down. */
export function newPassphrase(random: (size: number) => Uint8Array = randomBytes): string {
  const letters = Array.from(random(24), (byte) => LETTERS[byte % LETTERS.length]).join("");
  return letters.match(/.{4}/g)!.join("-");
}

/** Writes the project's key and its password into one sealed file. Fails with a sentence for the person. */
export async function exportKey(dir: string, target: string, passphrase: unknown, { secrets }: { secrets: KeySecrets | null }) {
  if (typeof passphrase !== "string" || passphrase.length < MIN_PASSPHRASE) {
    throw new Error(`Choose a passphrase of at least ${MIN_PASSPHRASE} characters.`);
  }
  const { file, props } = keyPaths(dir);
  if (!existsSync(file) || !existsSync(props)) throw new Error("This project has no upload key yet: build it once first.");
  const { password } = readKeyPassword(props, { secrets });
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
  const content = JSON.stringify({ alias: ALIAS, password, p12: readFileSync(file).toString("base64") });
  const data = Buffer.concat([cipher.update(content, "utf8"), cipher.final()]);
  const backup = { ...header, tag: cipher.getAuthTag().toString("base64"), data: data.toString("base64") };
  writeFileAtomic(target, `${JSON.stringify(backup, null, 2)}\n`);
  return { file: target };
}

/** Exactly what was written: Node would also read a text that lost its end. */
function bytesOf(text: unknown): Buffer {
  const bytes = Buffer.from(String(text), "base64");
  if (bytes.toString("base64") !== text) throw new Error("not base64");
  return bytes;
}

/** A backup as it lies there, still sealed. Fails with a sentence for the person when the file is something else. */
export function readBackup(source: string) {
  const backup = readJson(source);
  if (isRecord(backup) && isRecord(backup.kdf)) {
    const { format, version, cipher, kdf } = backup;
    const isKnown = format === FORMAT.format && version === FORMAT.version && cipher === CIPHER && kdf.name === "scrypt";
    if (isKnown) return { ...backup, kdf };
  }
  throw new Error("That file is not an exported Velmo upload key.");
}

/** What a backup holds. Fails with a sentence for the person. */
export async function openBackup(source: string, passphrase: string): Promise<KeyPair> {
  const backup: Record<string, unknown> & { kdf: Record<string, unknown> } = readBackup(source);
  const { kdf } = backup;
  try {
    const { tag, data, ...header } = backup;
    // Other costs than the written ones are a changed file's, and could hold up the computer for minutes.
    if (kdf.N !== COST.N || kdf.r !== COST.r || kdf.p !== COST.p) throw new Error("other costs");
    const key = await cipherKey(passphrase, bytesOf(kdf.salt));
    const decipher = createDecipheriv(CIPHER, key, bytesOf(header.iv), { authTagLength: TAG_BYTES });
    decipher.setAAD(Buffer.from(JSON.stringify(header)));
    decipher.setAuthTag(bytesOf(tag));
    const content = JSON.parse(Buffer.concat([decipher.update(bytesOf(data)), decipher.final()]).toString("utf8"));
    return { p12: bytesOf(content.p12), password: String(content.password) };
  } catch {
    throw new Error("Wrong passphrase, or the file was changed.");
  }
}

type ImportOptions = { secrets: KeySecrets | null; overwrite?: boolean; appName?: string };

/** Gives the project the key of a backup. `same`: it had this key already. Fails with a sentence for the person. */
export async function importKey(
  dir: string,
  source: string,
  passphrase: string,
  { secrets, overwrite = false, appName }: ImportOptions,
) {
  const pair = await openBackup(source, passphrase);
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
