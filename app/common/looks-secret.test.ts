/*
 * Checks the file name patterns and the content patterns separately, each with near misses that
 * must not match. The name tests collect the wrongly classified files and expect an empty list, so
 * a failure shows which names are affected.
 */
import { expect, test } from "vitest";
import { isSecretFile, looksSecret } from "./looks-secret.ts";

const NAME = "file name looks like a secrets file";
const CONTENT = "contains what looks like an API key or private key";
// Split strings, so that secret scanners don't report this file.
const marker = (kind: string) => `-----BEGIN ${kind}PRIVATE ${"KEY-----"}`;
/**
 * Gives at most 60 characters, the length of the repeated string.
 */
const letters = (count: number) => "aB3".repeat(20).slice(0, count);

test.each([
  [".env", ".ENV", "a/.env.local", "a\\.env", ".env.example.bak", "id_rsa", "keys/ID_ED25519", "a/server.pem", ".npmrc"],
  ["credentials.json", "a/service-account-7/x.json", "service-account.json", "cert.P12"],
])("detects secret files by names like %s", (...files) => {
  expect(files.filter((file) => looksSecret(file) !== NAME)).toEqual([]);
});

test("files with settings that often hold passwords are read only with approval", () => {
  const files = [".git/config", "shop/.git/config", "blog/wp-config.php"];
  expect(files.filter((file) => !isSecretFile(file))).toEqual([]);
  expect([".git/HEAD", "git/config", "wp-config-sample.php"].filter(isSecretFile)).toEqual([]);
});

test("accepts harmless names that look similar", () => {
  const files = [".env.example", "a/.env.Sample", ".env.template", "id_rsa.pub", "environment", "my.env", "key", "a.pem/b.txt"];
  // `filter` also passes the index, which `looksSecret` would take as `text`, hence the wrapper.
  expect(files.filter((file) => looksSecret(file))).toEqual([]);
});

// Most harmless values miss by one detail: 35 characters instead of 36 after "ghp_", a letter
// directly before "sk_", or a 36th character after "AIza", where exactly 35 must be followed by a
// word boundary.
test.each([
  [marker(""), marker("ENCRYPTED ")],
  [marker("OPENSSH "), marker("PGP ")],
  [`key=${"AKIA"}ABCDEFGHIJKLMNOP;`, `key=${"AKIA"}abcdefghijklmnop;`],
  [`ghp_${letters(36)}`, `ghp_${letters(35)}`],
  [`sk-${"ant-"}${letters(24)}`, `sk-${letters(23)}`],
  [`sk_${"live_"}${letters(20)}`, `ask_${"live_"}${letters(20)}`],
  [`xox${"b-"}${letters(20)}`, `xox${"b-"}${letters(19)}`],
  [`AIza${letters(35)}`, `AIza${letters(36)}`],
])("%s is a secret, %s is not", (secret, harmless) => {
  expect([looksSecret("", secret), looksSecret("", harmless)]).toEqual([CONTENT, null]);
});
