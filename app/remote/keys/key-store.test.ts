import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import ssh2 from "ssh2";
import { beforeEach, expect, test, vi } from "vitest";
import { ANOTHER_KEY, THIS_KEY } from "../../bridge/private-key-placeholders.ts";
import { HostStore } from "../hosts.ts";
import { normalizeKeyText } from "./inspect-key.ts";
import { safeKeyName, saveKeyFromMessage } from "./key-store.ts";
import { KeyBindings } from "./saved-keys.ts";

/** `ssh2` occasionally generates a key that can't be parsed. */
function newKey(options: { passphrase?: string; cipher?: string; rounds?: number } = {}): string {
  const key = ssh2.utils.generateKeyPairSync("ed25519", options as object).private.trim();
  return ssh2.utils.parseKey(key, options.passphrase) instanceof Error ? newKey(options) : key;
}
const key = newKey();

let home: string;
let store: HostStore;
let bindings: KeyBindings;
const audit = { write: vi.fn() };
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "velmo-home-"));
  store = new HostStore(join(home, "hosts.json"));
  bindings = new KeyBindings(join(home, "bindings.json"));
  audit.write.mockClear();
});

type More = Partial<Parameters<typeof saveKeyFromMessage>[0]>;
const save = (message: string, more: More = {}) =>
  saveKeyFromMessage({ key, message, store, audit, bindings, home, platform: "linux", ...more });
const file = (name: string) => join(home, ".ssh", name);
const files = () => readdirSync(join(home, ".ssh")).sort();
const add = (name: string, more: object = {}) =>
  store.upsert(null, { name, host: `${safeKeyName(name)}.example.com`, username: "ada", role: "production", ...more });

test("a key for a saved server becomes its sign-in method; other fields stay unchanged", async () => {
  add("Blog server", { defaultDir: "/srv/blog", auth: { type: "password" } });
  const [before] = store.list();
  store.pinHostKey(before!.id, `SHA256:${"a".repeat(43)}`);
  expect(await save("The key of my blog server, please")).toEqual({
    ok: true,
    alias: "Blog server",
    hostId: before?.id,
    locked: false,
  });
  const path = file("velmo_Blog-server");
  expect(store.list()).toEqual([{ ...before, hostKey: expect.anything(), auth: { type: "auto", keyPath: path } }]);
  expect([readFileSync(path, "utf8"), statSync(path).mode & 0o777]).toEqual([`${key}\n`, 0o600]);
  expect(bindings.list()).toMatchObject({ [path]: { address: "ada@blog-server.example.com:22" } });
  expect(audit.write).toHaveBeenCalledWith(expect.objectContaining({ kind: "key-saved", decision: "allowed" }));

  await save("Again for ada@BLOG-server.example.com");
  expect(files()).toEqual(["velmo_Blog-server"]);
  expect(await save("ada@blog-server.example.com", { key: newKey({ passphrase: "x", cipher: "aes256-ctr" }) })).toMatchObject({
    locked: true,
  });
  expect(files()).toEqual(["velmo_Blog-server", "velmo_Blog-server_2"]);
  // The previous key is still tried if the new one fails.
  expect(store.list()[0]?.auth).toEqual({ type: "auto", keyPath: file("velmo_Blog-server_2"), formerKey: path });
});

test("a new server is named after the typed address, with a unique name", async () => {
  add("shop.example.com", { host: "other.example.com" });
  const sshConfig = () => (name: string) => ({
    named: name === "my:box",
    hostName: name === "my:box" ? "box.example.com" : null,
    user: "ada",
    port: 2200,
    identityFiles: [],
    jump: null,
  });
  expect(await save("ssh root@shop.example.com")).toMatchObject({ alias: "shop.example.com 2" });
  expect(await save("root@[2001:db8::1]")).toMatchObject({ alias: "2001-db8-1" });
  expect(await save("ssh my:box", { sshConfig })).toMatchObject({ alias: "my-box" });
  expect(store.find("my-box")).toMatchObject({ host: "box.example.com", port: 2200, role: "production", roleUnsaid: true });
});

test.each([
  ["It is for blog.", undefined, { error: "", hint: {} }],
  ["For blog or for shop", undefined, { error: "", hint: {} }],
  ["", { name: "", host: "a.example.com", port: "abc", username: "ada" }, { error: expect.stringContaining("The port must") }],
  ["", { name: "", host: "::1", port: "", username: "ada" }, { error: expect.stringContaining("short name") }],
])("%j doesn't identify a server, so details are requested", async (message, details, answer) => {
  add("blog");
  add("shop");
  expect(await save(message, { details })).toMatchObject({ ok: false, needsDetails: true, hint: details ?? {}, ...answer });
  expect(readdirSync(home)).toEqual(["hosts.json"]);
});

test.each([
  ["Here is the key for alpha: KEY and this one is for beta: KEY", ["alpha", "beta"]],
  [
    "Move the blog from beta to alpha.\nalpha's key:\n```\nKEY\n```\nssh root@new.example.com:\nKEY\nGo!",
    ["alpha", "new.example.com"],
  ],
  ["KEY is for beta.\nKEY is for alpha.\n\nThen copy the files of beta.", ["beta", "alpha"]],
  ["beta\nKEY\n\nalpha\nKEY", ["beta", "alpha"]],
  ["alpha: KEY gamma: KEY", null],
  ["The keys for gamma and alpha: KEY and KEY", null],
  ["For root@a.example.com and root@b.example.com: KEY and for alpha: KEY", null],
  ["alpha staging: KEY alpha production: KEY", null],
  ["This key:\nKEY\nis for alpha and this one:\nKEY\nis for beta", null],
  ["KEY\nThat was alpha.\nAnd for gamma:\nKEY\nPlease look at beta", null],
  ["I can't reach alpha. KEY is for beta, KEY is for gamma", null],
  ["KEY KEY Set up the blog on alpha", null],
])("%j: each key is assigned to the server named beside it, or details are requested", async (written, expected) => {
  add("alpha");
  add("beta");
  const texts = written.split("KEY");
  const answers = [];
  for (const index of [0, 1]) {
    const message = texts.reduce((all, text, at) => all + (at === index + 1 ? THIS_KEY : ANOTHER_KEY) + text);
    answers.push(await save(message, { key: newKey() }));
  }
  expect(answers).toMatchObject(expected?.map((alias) => ({ alias })) ?? [{ needsDetails: true }, { needsDetails: true }]);
});

test("a key that can't be saved leaves no file and no server", async () => {
  const message = "ssh ada@new.example.com";
  const refused = (error: string) => ({ ok: false, error: expect.stringContaining(error) });
  expect(await save(message, { key: "x".repeat(20_001) })).toEqual(refused("does not look like"));
  expect(await save(message, { key: key.slice(0, 200) })).toEqual(refused("Nothing was sent."));
  const restrict = () => Promise.reject(new Error("refused"));
  expect(await save(message, { platform: "win32", restrict })).toEqual(refused("could not be locked to your account"));
  vi.spyOn(store, "upsert").mockReturnValueOnce({ ok: false, error: "Full." });
  expect(await save(message)).toEqual(refused("The server could not be saved: Full. Nothing was sent."));
  expect(files()).toEqual([]);
  for (let number = 1; number <= 50; number++) writeFileSync(file(`velmo_new.example.com${number > 1 ? `_${number}` : ""}`), "x");
  expect(await save(message)).toEqual(refused("Too many saved keys"));
  const blocked = mkdtempSync(join(tmpdir(), "velmo-home-"));
  writeFileSync(join(blocked, ".ssh"), "");
  expect(await save(message, { home: blocked })).toEqual(refused("The key could not be saved: E"));
  expect(store.list()).toEqual([]);
});

test("a pasted key is reformatted only if its line breaks are damaged", async () => {
  mkdirSync(join(home, ".ssh"));
  await save("ssh ada@a.example.com", { key: key.replace(/\n/g, "\r\n") });
  await save("ssh ada@b.example.com", { key: key.replace(/\n/g, " ") });
  expect(files().map((name) => readFileSync(file(name), "utf8"))).toEqual([`${key}\n`, normalizeKeyText(key)]);
});

test.each([
  ["¡¿", "server"],
  ["a".repeat(50), "a".repeat(40)],
  [".. /../etc", "etc"],
])("a server called %j names its file %j", (name, safe) => expect(safeKeyName(name)).toBe(safe));
