/**
 * Checks a private key and converts it to a format that `ssh2` can read. Results never contain key text, except `privateKey`. Nothing is
 * written to disk.
 */
import { createPrivateKey, type KeyObject, randomBytes } from "node:crypto";
import ssh2 from "ssh2";

export type KeyInspection =
  /** `privateKey`: key text for `ssh2`. `passphrase` is set if the text is still encrypted. */
  | { state: "ok"; privateKey: string; passphrase?: string }
  | { state: "locked" }
  | { state: "bad-passphrase" }
  | { state: "invalid"; reason: string };

const BEGIN = /-----BEGIN ([A-Z0-9 ]*PRIVATE KEY)-----/;
const BLOCK = /-----BEGIN ([A-Z0-9 ]*PRIVATE KEY)-----([\s\S]*?)-----END \1-----/;
const PKCS8 = /-----BEGIN (?:ENCRYPTED )?PRIVATE KEY-----/;

const inLines = (base64: string) => base64.match(/.{1,70}/g) ?? [];
const invalid = (reason: string): KeyInspection => ({ state: "invalid", reason });

/**
 * Returns the first key in a text, without quote marks, indentation and broken lines from e-mails or single-line inputs. Returns the
 * trimmed text if it has no key.
 */
export function normalizeKeyText(text: string | null | undefined): string {
  const whole = (text ?? "").replace(/\r\n?/g, "\n");
  const [, kind, body] = BLOCK.exec(whole) ?? [];
  if (!kind || body === undefined) return whole.trim();
  const lines = body.split("\n").map((line) => line.replace(/^[\s>|]+/, "").trim());
  const headers = lines.filter((line) => /^[A-Za-z-]+: \S/.test(line));
  const base64 = lines
    .filter((line) => !headers.includes(line))
    .join("")
    .replace(/\s+/g, "");
  return [
    `-----BEGIN ${kind}-----`,
    ...headers,
    ...(headers.length ? [""] : []),
    ...inLines(base64),
    `-----END ${kind}-----`,
    "",
  ].join("\n");
}

type Read = { key: "private" | "public" } | { failure: string };

function read(text: string, passphrase?: string): Read {
  try {
    const parsed = ssh2.utils.parseKey(text, passphrase);
    const key = Array.isArray(parsed) ? parsed[0] : parsed;
    if (key instanceof Error) return { failure: key.message };
    return key ? { key: key.isPrivateKey() ? "private" : "public" } : { failure: "" };
  } catch (error) {
    return { failure: (error as Error).message };
  }
}

const asksForPassphrase = (result: Read) => "failure" in result && /encrypted|passphrase/i.test(result.failure);

/** Converts an Ed25519 key to the OpenSSH format, without a passphrase. */
function openSshText(key: KeyObject): string {
  const { d = "", x = "" } = key.export({ format: "jwk" });
  const [seed, publicKey] = [Buffer.from(d, "base64url"), Buffer.from(x, "base64url")];
  const number = (value: number) => {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32BE(value);
    return bytes;
  };
  const string = (value: string | Buffer) => Buffer.concat([number(value.length), Buffer.from(value as string)]);
  const check = randomBytes(4);
  const type = string("ssh-ed25519");
  const section = Buffer.concat([
    ...[check, check, type, string(publicKey), string(Buffer.concat([seed, publicKey])), string("")],
  ]);
  const padding = Buffer.from(Array.from({ length: -section.length & 7 }, (_item, index) => index + 1));
  const file = Buffer.concat([
    Buffer.from("openssh-key-v1\0"),
    ...[string("none"), string("none"), string(""), number(1)],
    string(Buffer.concat([type, string(publicKey)])),
    string(Buffer.concat([section, padding])),
  ]);
  const lines = inLines(file.toString("base64"));
  return ["-----BEGIN OPENSSH PRIVATE KEY-----", ...lines, "-----END OPENSSH PRIVATE KEY-----", ""].join("\n");
}

/** Converts a PKCS#8 key, the format of OpenSSL and several hosting providers, which `ssh2` can't read. */
function convert(text: string, passphrase?: string): KeyInspection {
  if (!passphrase && /-----BEGIN ENCRYPTED/.test(text)) return { state: "locked" };
  let key: KeyObject;
  try {
    key = createPrivateKey({ key: text, format: "pem", passphrase });
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    if (passphrase && /decrypt|passphrase/i.test(`${message} ${code}`)) return { state: "bad-passphrase" };
    return invalid("That is not a private key Velmo can read.");
  }
  const pem = (type: "pkcs1" | "sec1") => key.export({ type, format: "pem" }) as string;
  switch (key.asymmetricKeyType) {
    case "rsa":
      return { state: "ok", privateKey: pem("pkcs1") };
    case "ec":
      return { state: "ok", privateKey: pem("sec1") };
    case "ed25519":
      return { state: "ok", privateKey: openSshText(key) };
    default:
      return invalid(`Keys of type ${key.asymmetricKeyType} are not supported for SSH.`);
  }
}

/** Checks whether a text is a usable private key. Never throws, and no error message contains key text. */
export function inspectKey(text: string, givenPassphrase?: string | null): KeyInspection {
  const passphrase = givenPassphrase || undefined;
  const usable = (privateKey: string): KeyInspection => ({ state: "ok", privateKey, ...(passphrase && { passphrase }) });
  if (!PKCS8.test(text)) {
    const asItIs = read(text, passphrase);
    if ("key" in asItIs && asItIs.key === "private") return usable(text);
  }
  const tidy = normalizeKeyText(text);
  if (!BEGIN.test(tidy)) return invalid("That is not a private key.");
  if (PKCS8.test(tidy)) return convert(tidy, passphrase);
  const result = read(tidy, passphrase);
  if ("key" in result) {
    return result.key === "private" ? usable(tidy) : invalid("That is a public key, not a private one.");
  }
  if (!passphrase && asksForPassphrase(result)) return { state: "locked" };
  // The library's error for a wrong passphrase depends on the format, so check whether the key is encrypted by parsing it without one.
  if (passphrase && asksForPassphrase(read(tidy))) return { state: "bad-passphrase" };
  return invalid("That is not a valid SSH private key (damaged, cut off, or not a type SSH uses).");
}
