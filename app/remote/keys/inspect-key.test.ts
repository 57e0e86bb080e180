import { generateKeyPairSync } from "node:crypto";
import ssh2 from "ssh2";
import { expect, test } from "vitest";
import { inspectKey, normalizeKeyText } from "./inspect-key.ts";

/** `ssh2` occasionally generates a key that can't be parsed. */
function newKeys(options?: { passphrase: string; cipher: string; rounds: number }): { private: string; public: string } {
  const keys = ssh2.utils.generateKeyPairSync("ed25519", options as object);
  return ssh2.utils.parseKey(keys.private, options?.passphrase) instanceof Error ? newKeys(options) : keys;
}
const openssh = newKeys();
const lockedKey = newKeys({ passphrase: "open", cipher: "aes256-ctr", rounds: 1 }).private;
const publicPart = (key: string) => {
  const parsed = ssh2.utils.parseKey(key);
  return parsed instanceof Error ? parsed.message : parsed.getPublicSSH().toString("base64");
};
const rsa = generateKeyPairSync("rsa", { modulusLength: 2_048 }).privateKey;
const ec = generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey;
const ed25519 = generateKeyPairSync("ed25519").privateKey;
const plain = { type: "pkcs8", format: "pem" } as const;
const sealed = { ...plain, cipher: "aes-256-cbc", passphrase: "open" };
const oldLocked = rsa.export({ type: "pkcs1", format: "pem", cipher: "aes-128-cbc", passphrase: "open" }) as string;

test("a valid key is unchanged; one with quote marks or missing line breaks is repaired", () => {
  const key = openssh.private;
  expect(inspectKey(key)).toEqual({ state: "ok", privateKey: key });
  const mangled = [key.replace(/^/gm, "> | "), key.trim().replace(/\n/g, " "), key.replace(/\n/g, "\r\n  ")];
  for (const text of mangled) {
    const found = inspectKey(`Here:\n${text}\nThanks`);
    expect(found.state === "ok" && publicPart(found.privateKey)).toBe(publicPart(key));
  }
  const [begin, type, info, empty, first] = normalizeKeyText(oldLocked.replace(/^/gm, "   ")).split("\n");
  expect([begin, type, empty, first?.length]).toEqual(["-----BEGIN RSA PRIVATE KEY-----", "Proc-Type: 4,ENCRYPTED", "", 70]);
  expect(info).toMatch(/^DEK-Info: /);
});

test.each([
  ["OpenSSH", lockedKey],
  ["an old PEM", oldLocked],
  ["PKCS#8", rsa.export(sealed) as string],
])("a passphrase opens a locked key in the format of %s", (_format, key) => {
  expect(inspectKey(key)).toEqual({ state: "locked" });
  expect(inspectKey(key, "wrong")).toEqual({ state: "bad-passphrase" });
  expect(inspectKey(key, "open").state).toBe("ok");
});

test.each([
  ["RSA", rsa, "BEGIN RSA PRIVATE KEY"],
  ["EC", ec, "BEGIN EC PRIVATE KEY"],
  ["Ed25519", ed25519, "BEGIN OPENSSH PRIVATE KEY"],
])("an %s key in PKCS#8 format is converted for ssh2, without its passphrase", (_type, key, header) => {
  for (const text of [key.export(plain), key.export(sealed)] as string[]) {
    const found = inspectKey(text, "open");
    if (found.state !== "ok") throw new Error(found.state);
    expect(found.privateKey).toContain(header);
    const read = ssh2.utils.parseKey(found.privateKey);
    if (read instanceof Error) throw read;
    expect(read.verify("signed", read.sign("signed"))).toBe(true);
  }
});

test.each([
  ["", "That is not a private key."],
  [openssh.public, "That is not a private key."],
  [generateKeyPairSync("ed448").privateKey.export(plain) as string, "Keys of type ed448 are not supported for SSH."],
  [(rsa.export(plain) as string).slice(0, 400), "That is not a private key Velmo can read."],
  [openssh.private.replace(/\n.{40}/, "\n"), "That is not a valid SSH private key (damaged, cut off, or not a type SSH uses)."],
])("an invalid key is rejected (%#)", (text, reason) => {
  for (const passphrase of ["", "open"]) expect(inspectKey(text, passphrase)).toEqual({ state: "invalid", reason });
});
