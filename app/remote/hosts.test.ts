/*
 * Checks how server profiles are validated and how HostStore keeps them. The stores write to real
 * files in temporary folders, and several tests open a second store on the same file to see what
 * was saved and not just what is in memory. The later tests cover the state tied to a server: its
 * pinned host key, approved folders and saved password, and what happens to them on an update, a
 * removal or a failed write.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { HostStore } from "./hosts.ts";
import { validateProfile } from "./server-profile.ts";

const shop = { name: "Shop", host: "shop.example.com", username: "deploy", role: "dev" };
const newFile = () => join(mkdtempSync(join(tmpdir(), "velmo-servers-")), "remote-hosts.json");
/** A store with one server in it. */
function withShop(more: object = {}) {
  const file = newFile();
  const forgotten = vi.fn();
  const store = new HostStore(file, forgotten);
  const saved = store.upsert(null, { ...shop, ...more });
  // Stops a test whose setup was rejected, and narrows the type so that `saved.host` can be read.
  if (!saved.ok) throw new Error(saved.error);
  return { file, store, forgotten, id: saved.host.id };
}

test.each([
  [
    { port: "2222", host: " Shop.Example.COM " },
    { port: 2222, host: "shop.example.com" },
  ],
  [{ port: "" }, { port: 22 }],
  [{ port: 0 }, "The port must be"],
  [{ port: 22.5 }, "The port must be"],
  [{ port: "many" }, "The port must be"],
  [{ host: "::1" }, { host: "::1" }],
  [{ host: "[::1]" }, "The address must be"],
  [{ host: "me@shop.example.com" }, "The address must be"],
  [{ host: "shop.example.com:22" }, "The address must be"],
  [{ host: "-oProxyCommand=x" }, "The address must be"],
  [{ username: "-l" }, "The user name may"],
  [{ username: "a".repeat(33) }, "The user name may"],
  [{ name: 'a"]' }, "Give the server a short name"],
  [{ name: "मेरा सर्वर" }, { name: "मेरा सर्वर" }],
  [{ role: "development" }, "Choose what the server is for"],
  [{ defaultDir: "/srv//app/" }, { defaultDir: "/srv/app" }],
  [{ defaultDir: "//" }, "Choose the project’s own folder"],
  [{ defaultDir: "/srv/../etc" }, "The project folder must be"],
  [{ defaultDir: "  " }, "The project folder must be"],
  [{ auth: { type: "key", keyPath: "id_rsa" } }, "Choose the private key file."],
  [{ auth: { type: "auto", keyPath: "id_rsa" } }, { auth: { type: "auto" } }],
  [{ auth: { type: "other" } }, { auth: { type: "agent" } }],
  [{ previewUrl: "shop.example.com:8080" }, { previewUrl: "https://shop.example.com:8080/" }],
  [{ previewUrl: "ftp://shop.example.com" }, "Only http and https"],
  [{ previewUrl: "https://me:pw@shop.example.com" }, "The address must not contain"],
  [{ tunnelPorts: [80, "443", 0, 80] }, { tunnelPorts: [80, 443] }],
])("a server with %j", (change, expected) => {
  // A string in the table is part of the expected error; an object lists the profile fields that
  // must match after normalization.
  const checked = validateProfile({ ...shop, ...change });
  if (typeof expected === "string") expect(checked).toEqual({ ok: false, error: expect.stringContaining(expected) });
  else expect(checked).toMatchObject({ ok: true, profile: expected });
});

test("an update preserves omitted fields; host key and approved folders are reset only when the address changes", () => {
  const sites = Array.from({ length: 25 }, (_item, index) => `https://${index}.example.com/`);
  const { store, id, file } = withShop({ defaultDir: "/srv/app", previewUrl: "shop.example.com", sites });
  // A fingerprint needs exactly 43 base64 characters after `SHA256:`, so the padded form with "="
  // is refused and nothing is pinned.
  expect(store.pinHostKey(id, `SHA256:${"a".repeat(43)}=`)).toBe(false);
  expect(store.pinHostKey(id, `SHA256:${"a".repeat(43)}`, "ssh-ed25519")).toBe(true);
  expect(store.approveWorkspace(id, "/srv/")).toBe(true);
  expect(store.approveWorkspace(id, "//")).toBe(false);

  // Host and port stay the same, with the omitted port again 22, so the key and folders survive
  // although the user name changes.
  store.upsert(id, { ...shop, name: "SHOP", username: "root" });
  const kept = new HostStore(file).get(id);
  expect(kept).toMatchObject({ name: "SHOP", previewUrl: "https://shop.example.com/", hostKey: { keyType: "ssh-ed25519" } });
  expect(kept?.sites).toEqual(sites.slice(-20));
  // The first approved folder that matches wins: `/srv/app` was added on creation, before `/srv`.
  // `/srv/app2` merely shares a prefix with `/srv/app`, so it falls through to `/srv`, and `/srv2`
  // is in neither.
  expect([store.workspaceFor(id, "/srv/app/x"), store.workspaceFor(id, "/srv/app2"), store.workspaceFor(id, "/srv2")]).toEqual([
    ...["/srv/app", "/srv", null],
  ]);

  // The new port counts as another server: the key is dropped and the folders start again from
  // `defaultDir`. An empty `previewUrl` removes the saved one, whereas omitting it above kept it.
  store.upsert(id, { ...shop, port: 2222, defaultDir: "/home/me", previewUrl: "" });
  const moved = new HostStore(file).get(id);
  expect(moved).toMatchObject({ hostKey: null, workspaces: ["/home/me"] });
  expect(moved).not.toHaveProperty("previewUrl");
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test("names are unique ignoring case, records are copies, and unused passwords are deleted", () => {
  const { store, id, forgotten } = withShop({ auth: { type: "password" } });
  expect(store.upsert(null, { ...shop, name: "shop" })).toEqual({ ok: false, error: "There is already a server called Shop." });
  expect(store.upsert("gone", { ...shop, name: "Other" })).toEqual({ ok: false, error: "That server is no longer in the list." });
  // Changes a returned copy; the search by the old name below must still succeed.
  store.list()[0]!.name = "changed";
  expect(store.find(" SHOP ")?.id).toBe(id);
  expect(forgotten).not.toHaveBeenCalled();
  // Switching from a password to a key makes the saved password unused, which is reported with the
  // server's id.
  store.upsert(id, { ...shop, auth: { type: "key", keyPath: "/home/me/.ssh/id" } });
  expect(forgotten).toHaveBeenCalledWith(id);
  expect([store.remove(id), store.remove(id), store.list()]).toEqual([true, false, []]);
});

test.each([
  ["a newer version's file", JSON.stringify({ version: 2, hosts: [{ id: "1", role: "dev" }] }), 0],
  ["a damaged file", '{"version":1,"hosts":[', 0],
  [
    "a file with a server of an unknown kind",
    JSON.stringify({
      version: 1,
      hosts: [
        { id: "1", role: "dev" },
        { id: "2", role: "development" },
      ],
    }),
    1,
  ],
])("%s is read as far as possible, and preserved as .old", (_what, text, known) => {
  const file = newFile();
  writeFileSync(file, text);
  const store = new HostStore(file);
  expect(store.list()).toHaveLength(known);
  // The stored server has neither port nor auth, so both get defaults on reading. With no known
  // servers the loop checks nothing.
  for (const { port, auth } of store.list()) expect([port, auth]).toEqual([22, { type: "agent" }]);
  store.upsert(null, shop);
  // The second save must not replace `.old` with the list written by the first one.
  store.upsert(null, { ...shop, name: "Other" });
  expect(readFileSync(`${file}.old`, "utf8")).toBe(text);
  expect(new HostStore(file).list()).toHaveLength(known + 2);
});

test("turning on 'ask before changes' revokes the approved folders", () => {
  const { store, id } = withShop({ defaultDir: "/srv/app" });
  store.approveWorkspace(id, "/home/me");
  const asking = { ...shop, defaultDir: "/srv/app", askBeforeChanges: true };
  // The setting goes from off to on, so `/home/me` is dropped, while `defaultDir` is added back at
  // once.
  store.upsert(id, asking);
  expect(store.get(id)?.workspaces).toEqual(["/srv/app"]);
  store.approveWorkspace(id, "/home/me");
  // The setting was already on, so this update leaves the folder approved since then in place.
  store.upsert(id, { ...asking, name: "Other" });
  expect(store.get(id)?.workspaces).toEqual(["/srv/app", "/home/me"]);
});

test("saving and removing fail if the file can't be written", () => {
  const { store, id, file, forgotten } = withShop();
  // Adding a server that doesn't use a password already calls the callback, so that call is
  // cleared first.
  forgotten.mockClear();
  rmSync(file);
  // A folder in place of the file makes each later save fail, while the store still holds its list
  // in memory.
  mkdirSync(file);
  expect(store.upsert(id, { ...shop, name: "Other" })).toMatchObject({
    ok: false,
    error: expect.stringContaining("nothing was saved"),
  });
  // A failed save puts the previous list back, so the name is still "Shop". The password is
  // forgotten only after a successful save, hence no calls.
  expect([store.remove(id), store.list().map(({ name }) => name), forgotten.mock.calls]).toEqual([false, ["Shop"], []]);
});
