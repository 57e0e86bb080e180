/*
 * Checks the vault against real files, with a fake `safeStorage` in place of Electron's
 * encryption. Each test calls `open` for a vault in a new temporary folder, so no test sees
 * another's secrets. The returned `store` is the same object the fake reads, so a test can switch
 * encryption off after the vault exists.
 */
import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createPasswordVault } from "./password-vault.ts";

function open() {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-vault-")), "passwords.json");
  const store = { available: true };
  const safeStorage = {
    isEncryptionAvailable: () => store.available,
    encryptString: (text: string) => Buffer.from(`sealed:${[...text].reverse().join("")}`),
    decryptString(bytes: Buffer) {
      const [mark, text = ""] = bytes.toString().split(":");
      // Bytes without the mark stand for secrets of another user: "foreign" has no colon, so the
      // whole text becomes `mark`, this throws, and `get` returns null.
      if (mark !== "sealed") throw new Error("Not sealed here.");
      return [...text].reverse().join("");
    },
  };
  return { file, store, vault: createPasswordVault({ file, safeStorage, what: "the passwords" }) };
}

test("stores secrets encrypted, and deletes the file with the last one", () => {
  const { file, vault } = open();
  // "__proto__" must be stored like any other id, not set a prototype. An empty secret is refused.
  expect([vault.set("a", "hunter2"), vault.set("__proto__", "other"), vault.set("b", "")]).toEqual([true, true, false]);
  expect([vault.get("a"), vault.get("__proto__"), vault.has("b"), vault.get("b")]).toEqual(["hunter2", "other", false, null]);
  expect(readFileSync(file, "utf8")).not.toContain("hunter2");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect([vault.delete("a"), vault.delete("a"), vault.delete("__proto__")]).toEqual([true, false, true]);
  expect(existsSync(file)).toBe(false);
});

test("stores nothing without encryption, and ignores secrets that can't be decrypted", () => {
  const { file, store, vault } = open();
  writeFileSync(file, JSON.stringify({ a: Buffer.from("foreign").toString("base64") }));
  // `has` only looks for the entry, while `get` must decrypt it.
  expect([vault.has("a"), vault.get("a")]).toEqual([true, null]);
  store.available = false;
  expect([vault.canRemember(), vault.set("b", "hunter2"), vault.has("b")]).toEqual([false, false, false]);
});

test("treats a damaged file as empty, and makes a backup of it", () => {
  const { file, vault } = open();
  writeFileSync(file, "[1]");
  expect([vault.has("0"), vault.set("a", "hunter2"), vault.get("a")]).toEqual([false, true, "hunter2"]);
  expect(readFileSync(`${file}.old`, "utf8")).toBe("[1]");
});
