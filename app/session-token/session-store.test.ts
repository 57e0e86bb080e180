/*
 * Runs the session store on real files, in a fresh temporary folder for each test. Each call of
 * `start` makes a new store on the same path, so a later call acts as a restart that knows only
 * what is on disk. The log lines of all stores in a test go into one array.
 */
import fs, { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createSessionStore } from "./session-store.ts";

let folder: string;
let file: string;
let lines: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmo-session-"));
  // The `data` folder doesn't exist yet, so the first save has to create it.
  file = join(folder, "data", "session.bin");
  lines = [];
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Creates a store with fake encryption: the encrypted text begins with the account, and only the same account can decrypt it. */
function start({ available = true, account = "me" } = {}) {
  const secrets = {
    isAvailable: () => available,
    encrypt: (text: string) => Buffer.from(`${account}:${Buffer.from(text).toString("base64")}`),
    decrypt(sealed: Buffer) {
      const [owner, text] = sealed.toString().split(":");
      // The error has no `syscall`, which is how the store tells a failed decryption from a failed
      // file read.
      if (owner !== account) throw new Error("sealed by another account");
      return Buffer.from(text!, "base64").toString();
    },
  };
  return createSessionStore(file, secrets, (line) => lines.push(line));
}

test("a session survives a restart, encrypted and readable only by this user", () => {
  expect(start().get()).toBe(null);
  expect(start().set("account:secret")).toBe(true);
  expect(readFileSync(file, "utf8")).not.toContain("secret");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(start().get()).toBe("account:secret");
  start().clear();
  expect(existsSync(file)).toBe(false);
  expect(start().get()).toBe(null);
  expect(lines).toEqual([]);
});

test("rejects an invalid token and keeps the previous one", () => {
  const store = start();
  const longest = "x".repeat(4096);
  expect(store.set(longest)).toBe(true);
  // The limit is 4096 characters, so one more is refused. The pattern has no `m` flag, so a final
  // newline fails too.
  for (const value of [`${longest}x`, "", "a b", "a\tb", "tokén", "token\n", 7, undefined]) expect(store.set(value)).toBe(false);
  expect(store.get()).toBe(longest);
  expect(start().get()).toBe(longest);
});

test("without a secret store nothing is written, and no earlier session returns later", () => {
  start().set("first:1");
  const store = start({ available: false });
  expect(store.get()).toBe(null);
  // The token stays in memory only, and `set` deletes the file that the first store wrote.
  store.set("second:2");
  expect(store.get()).toBe("second:2");
  expect(existsSync(file)).toBe(false);
  expect(start().get()).toBe(null);
});

test("a file that another account encrypted signs nobody in, and stays until a new session replaces it", () => {
  start({ account: "other" }).set("theirs:1");
  const store = start();
  expect(store.get()).toBe(null);
  expect(lines).toEqual(["[velmo] the saved session could not be read: sealed by another account"]);
  expect([store.isForeign(), existsSync(file)]).toEqual([true, true]);
  store.set("mine:2");
  // The flag from the failed read stays set, but `isForeign` also needs a null token, and there is
  // a token now.
  expect(store.isForeign()).toBe(false);
  expect(start().get()).toBe("mine:2");
});

test("a session that can't be saved is valid for this run, and the previous one doesn't return", () => {
  start().set("first:1");
  // Blocks the temporary file, so that saving fails.
  mkdirSync(`${file}.${process.pid}.tmp`);
  const store = start();
  expect(store.set("second:2")).toBe(true);
  expect(store.get()).toBe("second:2");
  expect(lines[0]).toMatch(/^\[velmo\] the session could not be saved: /);
  expect(start().get()).toBe(null);
});

test("a file that can't be deleted is emptied at sign-out", () => {
  start().set("first:1");
  const { rmSync: remove } = fs;
  fs.rmSync = () => {
    throw new Error("EPERM: operation not permitted");
  };
  // Copies the replaced function to the named imports, which the store uses. Without the second
  // call below, the cleanup after the test would throw too.
  syncBuiltinESMExports();
  try {
    start().clear();
  } finally {
    fs.rmSync = remove;
    syncBuiltinESMExports();
  }
  expect(readFileSync(file, "utf8")).toBe("");
  expect(lines).toEqual(["[velmo] the saved session could not be removed: EPERM: operation not permitted"]);
  // An empty file is read as no session, without a decryption.
  expect(start().get()).toBe(null);
});
