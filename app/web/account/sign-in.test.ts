/*
 * Tests password hashing, sign-in, sign-up, password reset and error messages against small
 * in-memory servers. Apart from the Argon2id check, hashes are readable text of the form
 * `id:password`, so an assertion on the stored value shows which id, in which case, salted it. The
 * fake servers change their state as real calls would, which lets a test check both the returned
 * token and what the account holds afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { argon2idPasswordHash } from "./password-hash.ts";
import {
  authErrorMessage,
  loginWithPassword,
  PASSWORD_OUT_OF_MEMORY_MESSAGE,
  resetWithLink,
  SIGN_IN_CONNECTION_DROPPED_MESSAGE,
  signUp,
} from "./sign-in.ts";

const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
/**
 * Pads each byte to two digits, so 10 becomes "0a" and the length stays twice the number of bytes.
 */
const hex = (bytes: Uint8Array) => [...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("");
// Puts `console.warn` back after each row, so that the next row's spy starts without calls.
afterEach(() => vi.restoreAllMocks());

test("passwords are hashed with standard Argon2id", async () => {
  // The text has 16 ASCII characters and so gives the 32 hex digits that the salt check demands.
  const salt = hex(new TextEncoder().encode("velmo-test-salts"));
  expect(hex(await argon2idPasswordHash("alice", "Pässword 1", salt))).toBe(
    "2d541b750cbd2a87ae65d63a4b5a47cc5cb704adabd7ee266619e2c691798ce5",
  );
  await expect(argon2idPasswordHash("alice", "Pässword 1", "")).rejects.toThrow("no password salt");
});

/** Fake server with the account "alice". Hashes are plain text here. */
function server(stored: string, { changing = true } = {}) {
  // `released` counts how often the account stub was disposed.
  const account = { stored, released: 0 };
  const root = {
    resolvePasswordLoginId: async (name: string) =>
      name.trim().toLowerCase() === "alice" || name.includes("@") ? "alice" : null,
    login: async (_id: string, hash: Uint8Array) => (text(hash) === account.stored ? "token" : null),
    authenticate: async () => ({
      changePassword: async (old: Uint8Array, next: Uint8Array) => {
        // Refuses a wrong old hash, too, so a migration that sends the hashes in the wrong order
        // leaves `stored` as it was.
        if (!changing || text(old) !== account.stored) throw new Error("refused");
        account.stored = text(next);
      },
      [Symbol.dispose]: () => account.released++,
    }),
  };
  return { account, root: root as unknown as RootStub };
}
const hash = (id: string, password: string) => Promise.resolve(new TextEncoder().encode(`${id}:${password}`));
/**
 * Keeps the one difference between the real functions: the first lowercases the id, the second
 * uses it as typed.
 */
const hashes = { prehashPassword: (id: string, password: string) => hash(id.toLowerCase(), password), legacyPasswordHash: hash };

// Columns: stored hash, typed name, expected token, hash stored afterwards. With "Alice:pw" stored
// and "Alice" typed, the id resolves to "alice", "alice:pw" is refused, "Alice:pw" is accepted and
// then replaced. An e-mail address resolves to the same id but differs from it by more than case,
// so the old hash isn't tried.
test.each([
  ["alice:pw", "alice", "token", "alice:pw"],
  ["alice:pw", " ALICE ", "token", "alice:pw"],
  ["alice:pw", "nobody", null, "alice:pw"],
  ["alice:other", "alice", null, "alice:other"],
  // Old accounts are hashed with the username as typed. The first sign-in needs the same case and replaces the hash. Then any case works.
  ["Alice:pw", "Alice", "token", "alice:pw"],
  ["Alice:pw", "alice", null, "Alice:pw"],
  ["Alice:pw", "ALICE", null, "Alice:pw"],
  ["Alice:pw", "A@example.com", null, "Alice:pw"],
])("with %j stored, %j gives %j and leaves %j", async (stored, typed, token, after) => {
  const { account, root } = server(stored);
  expect(await loginWithPassword(root, typed, "pw", hashes)).toBe(token);
  expect(account.stored).toBe(after);
});

test("the sign-in succeeds even if the old hash can't be replaced", async () => {
  const { account, root } = server("Alice:pw", { changing: false });
  expect(await loginWithPassword(root, "Alice", "pw", hashes)).toBe("token");
  // `released: 1` shows that the stub is disposed although `changePassword` threw.
  expect(account).toEqual({ stored: "Alice:pw", released: 1 });
});

const named = (name: string, message: string) => Object.assign(new Error(message), { name });
// The long message has 189 characters, over the limit of 180, and the next one has a line break,
// so both give the fallback despite their readable beginnings.
test.each([
  [new Error("Invalid email address."), "Invalid email address."],
  ["too many attempts", "too many attempts"],
  [new Error(`Password ${"x".repeat(180)}`), "Login failed"],
  [new Error("Invalid thing\n  at stack"), "Login failed"],
  [new Error("RPC session was shut down by disposing the main stub"), SIGN_IN_CONNECTION_DROPPED_MESSAGE],
  [named("RangeError", "WebAssembly.Memory(): could not allocate memory"), PASSWORD_OUT_OF_MEMORY_MESSAGE],
  [new Error("SQLITE_BUSY: database is locked"), "Login failed"],
  [{ odd: true }, "Login failed"],
])("%s is shown as %j", (error, sentence) => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(authErrorMessage(error, "Login failed")).toBe(sentence);
  // The object without a message returns the fallback before the warning is reached, so only real
  // errors that end in the fallback are logged.
  expect(warn).toHaveBeenCalledTimes(error instanceof Error && sentence === "Login failed" ? 1 : 0);
});

test("after a lost response, retrying the sign-up signs in to the new account, but never to another person's", async () => {
  const made = new Map<string, string>();
  let dropped = true;
  const root = {
    createAccount: async (name: string, _shown: string, given: Uint8Array) => {
      const isNew = !made.has(name);
      // Stores the account before the connection drops, as when a request arrives but its response
      // is lost.
      if (isNew) made.set(name, text(given));
      if (dropped) throw new Error("WebSocket connection failed.");
      return isNew ? "new" : null;
    },
    login: async (name: string, given: Uint8Array) => (made.get(name) === text(given) ? "own" : null),
  } as unknown as RootStub;
  // `signUp` remembers unanswered names at module level, so these calls depend on their order. The
  // first leaves "cleo" in that set. The second finds the name taken, signs in with the same hash
  // and has cleared the entry. The third gets null even with the right password, because no
  // request is pending any more.
  const ask = (username: string) => signUp(root, { username, email: "a@example.com", password: "pw" }, hash);
  await expect(ask("cleo")).rejects.toThrow("WebSocket");
  dropped = false;
  expect(await ask("cleo")).toBe("own");
  expect(await ask("cleo")).toBeNull();
});

test("a password reset stores a hash salted with the account's username, whatever was typed", async () => {
  const account = { stored: "" };
  const root = {
    resetPassword: async (_link: string, given: Uint8Array) => {
      account.stored = text(given);
      return "token";
    },
    authenticate: async () => ({
      whoami: async () => ({ username: "Alice" }),
      changePassword: async (old: Uint8Array, next: Uint8Array) => {
        // A wrong old hash is ignored silently here and would show up in the check of `stored`.
        if (text(old) === account.stored) account.stored = text(next);
      },
      [Symbol.dispose]: () => {},
    }),
  } as unknown as RootStub;
  for (const username of ["alice", "alice@example.com"]) {
    expect(await resetWithLink(root, { linkToken: "l", username, password: "pw" }, hashes.prehashPassword)).toBe("token");
    expect(account.stored).toBe("alice:pw");
  }
});
