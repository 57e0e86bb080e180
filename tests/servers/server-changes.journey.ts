import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import type { Socket } from "node:net";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { createSealing } from "../../app/common/sealing.ts";
import { createSealingKeys } from "../../app/common/sealing-keys.ts";
import { serverActivity } from "../../app/remote/activity.ts";
import { BackupStore } from "../../app/remote/change-backups.ts";
import { describeActivity } from "../../app/web/servers/describe-activity.ts";
import { agentOn } from "../agent-on-servers.ts";
import { type Account, startServerLab } from "../server-lab.ts";
import { lab, startLab, stopLab } from "../staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

/** Creates a folder for one test in an account's home. */
function site(name: string, account: Account = "words") {
  const root = join(lab.home(account), name);
  const { uid, gid } = statSync(lab.home(account));
  const own = (path: string) => {
    for (let at = path; at.startsWith(root); at = dirname(at)) chownSync(at, uid, gid);
    return path;
  };
  mkdirSync(root);
  return {
    root: own(root),
    path: (file: string) => join(root, file),
    put(file: string, content: string | Buffer, mode = 0o644) {
      const path = join(root, file);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      chmodSync(path, mode);
      return own(path);
    },
    folder(file: string, mode = 0o755) {
      mkdirSync(join(root, file), { recursive: true });
      chmodSync(join(root, file), mode);
      return own(join(root, file));
    },
    text: (file: string) => readFileSync(join(root, file), "utf8"),
  };
}

const CHANGED = expect.stringMatching(/^The file has changed since Velmo Code’s edit/);

test.each([
  ["words", "commands"],
  ["files", "files alone"],
  ["files", "files alone, on an older server"],
] as const)("an account (%s) for %s: a change keeps the file's nature, and is undone once", async (account, kind) => {
  const { call, add, undo, person, records, connections } = agentOn(lab);
  const { root, put, text, path } = site(kind, account);
  const { id, name: host } = add(account, { defaultDir: root });
  if (kind.endsWith("older server")) {
    const session = await connections.get(id);
    const open = session.sftp.bind(session);
    vi.spyOn(session, "sftp").mockImplementation(async () =>
      Object.assign(await open(), {
        ext_openssh_rename() {
          throw new Error("Server does not support this extended request");
        },
      }),
    );
  }
  put("real.php", "a\r\nb\r\nc\r\n", 0o640);
  symlinkSync("real.php", path("index.php"));
  const edited = await call("edit", { host, path: "index.php", old_string: "a\nb", new_string: "a\nB$&" });
  expect(edited.text).toBe(`Changed index.php on ${host} (the user can undo it):\n@@ line 1 @@\n a\r\n-b\r\n+B$&\r\n c\r\n `);
  expect([text("real.php"), lstatSync(path("index.php")).isSymbolicLink()]).toEqual(["a\r\nB$&\r\nc\r\n", true]);
  expect(statSync(path("real.php")).mode & 0o777).toBe(0o640);
  expect(statSync(path("real.php")).uid).toBe(statSync(root).uid);

  const { backupId } = records().at(-1) as { backupId: string };
  writeFileSync(path("real.php"), "mine");
  person.mockResolvedValueOnce("no");
  expect(await undo(backupId)).toEqual({ ok: false, error: CHANGED });
  expect(text("real.php")).toBe("mine");
  writeFileSync(path("real.php"), "a\r\nB$&\r\nc\r\n");
  expect(await undo(backupId)).toEqual({ ok: true });
  expect(text("real.php")).toBe("a\r\nb\r\nc\r\n");
  expect(await undo(backupId)).toEqual({ ok: false, error: "That change was already undone." });

  expect((await call("write", { host, path: "new/deep.txt", content: "" })).text).toContain(`Created new/deep.txt on ${host}`);
  expect(text("new/deep.txt")).toBe("");
  expect(await undo((records().at(-1) as { backupId: string }).backupId)).toEqual({ ok: true });
  expect(existsSync(path("new/deep.txt"))).toBe(false);
  expect(readdirSync(root, { recursive: true }).filter((name) => String(name).includes(".velmo-write"))).toEqual([]);
});

test("an undo replaces later changes by commands after a confirmation, and can itself be undone", async () => {
  const { call, add, undo, person, records } = agentOn(lab);
  const { root, put, text } = site("again", "words");
  const host = add("words", { defaultDir: root }).name;
  put("page.html", "old");
  await call("edit", { host, path: "page.html", old_string: "old", new_string: "new" });
  const { backupId } = records().at(-1) as { backupId: string };
  await call("exec", { host, command: "sed -i s/new/newest/ page.html" });
  expect([await undo(backupId), text("page.html")]).toEqual([{ ok: true }, "old"]);
  expect(person.mock.lastCall?.[0]).toMatchObject({ kind: "put-back", detail: "@@ line 1 @@\n-newest\n+old" });
  const putBack = records().find(({ how }) => how === "put-back") as { backupId: string };
  expect([await undo(putBack.backupId), text("page.html")]).toEqual([{ ok: true }, "newest"]);
});

test.each(["words", "files"] as const)("a file keeps its owner and its hard links when %s changes it", async (account) => {
  const { call, add, undo, records } = agentOn(lab);
  const { root, put, text, path } = site("owned", account);
  const host = add(account, { defaultDir: root }).name;
  const other = statSync(lab.home("any")).uid;
  chownSync(put("theirs", "old", 0o666), other, other);
  linkSync(put("linked", "old", 0o640), path("twin"));
  const about = (file: string) => {
    const { ino, uid, gid, mode, nlink } = statSync(path(file));
    return [ino, uid, gid, mode, nlink];
  };
  for (const file of ["theirs", "linked"]) {
    const before = about(file);
    expect((await call("edit", { host, path: file, old_string: "old", new_string: "newer" })).isError).toBeUndefined();
    expect([text(file), about(file)]).toEqual(["newer", before]);
  }
  expect(text("twin")).toBe("newer");
  expect(await undo((records().at(-1) as { backupId: string }).backupId)).toEqual({ ok: true });
  expect([text("linked"), text("twin")]).toEqual(["old", "old"]);
  expect(readdirSync(root)).toEqual(["linked", "theirs", "twin"]);
});

test.each([
  ["comes back at once", false],
  ["stays away", true],
])("a line that breaks while a linked file is written, and %s, costs nothing", async (_when, away) => {
  const { call, add, connections, undo, records, backups } = agentOn(lab);
  const { root, put, text, path } = site(`cut-${away}`, "files");
  const { id, name: host } = add("files", { defaultDir: root });
  const before = "old\n".repeat(450_000);
  linkSync(put("page", before), path("twin"));
  const session = await connections.get(id);
  const open = session.sftp.bind(session);
  vi.spyOn(session, "sftp").mockImplementation(async () => {
    const sftp = await open();
    const write = sftp.write.bind(sftp);
    return Object.assign(sftp, {
      write(...args: Parameters<typeof write>) {
        const { size } = statSync(path("page"));
        if (size && size < before.length && !session.closed) {
          if (away) vi.spyOn(connections, "get").mockRejectedValueOnce(new Error("No network."));
          (session.client as unknown as { _sock: Socket })._sock.destroy();
        }
        write(...args);
      },
    });
  });
  const edit = () => call("edit", { host, path: "page", old_string: "old\n", new_string: "new\n", replace_all: true });
  const broken = await edit();
  expect([session.closed, broken.isError]).toEqual([true, true]);
  if (away) {
    expect(broken.text).toContain("It may hold the old text, the new one or only a part of it");
    expect(text("page").length).toBeLessThan(before.length);
    const [row] = serverActivity(records(), backups.list()).filter(({ kind }) => kind === "write");
    expect(describeActivity(row!)).toContain(`Velmo Code wanted to change ${path("page")} on files (failed: `);
    expect(await undo(row!.backupId)).toEqual({ ok: true });
  } else {
    expect(broken.text).toContain("was left as it was. Make the change again.");
    expect(backups.list()).toEqual([]);
  }
  expect([text("page") === before, text("twin") === before]).toEqual([true, true]);
  expect((await edit()).isError).toBeUndefined();
  expect([text("twin") === "new\n".repeat(450_000), readdirSync(root).sort()]).toEqual([true, ["page", "twin"]]);
});

test("changes by another program in the meantime are preserved", async () => {
  const { call, add, person, backups, working } = agentOn(lab);
  const { root, put, text, path } = site("shared");
  const host = add("words", { defaultDir: root }).name;
  put("a.txt", "one");
  const write = (content: string) => call("write", { host, path: "a.txt", content });
  await call("read", { host, path: "a.txt" });
  writeFileSync(path("a.txt"), "theirs");
  expect((await write("mine")).text).toMatch(/^a\.txt changed on words after you read it/);
  await call("read", { host, path: "a.txt" });
  expect((await write("mine")).isError).toBeUndefined();
  expect((await write("mine too")).isError).toBeUndefined();

  // Parallel edits by the agent in one file are no conflict.
  const both = ["mine", "too"].map((word) =>
    call("edit", { host, path: "a.txt", old_string: word, new_string: word.toUpperCase() }),
  );
  expect((await Promise.all(both)).map(({ isError }) => isError)).toEqual([undefined, undefined]);
  expect(text("a.txt")).toBe("MINE TOO");
  await call("write", { host, path: "a.txt", content: "mine too" });

  // Neither an edit elsewhere in the file nor another task's read counts as having read the new content.
  writeFileSync(path("a.txt"), "mine too, theirs");
  expect((await call("edit", { host, path: "a.txt", old_string: "mine", new_string: "ours" })).isError).toBeUndefined();
  expect((await write("mine alone")).isError).toBe(true);
  working.task = "second";
  await call("read", { host, path: "a.txt" });
  working.task = "first";
  expect([(await write("mine alone")).isError, text("a.txt")]).toEqual([true, "ours too, theirs"]);
  await call("read", { host, path: "a.txt", limit: 1 });
  expect((await write("mine too")).isError).toBeUndefined();

  // The same if the file changes while the person is being asked.
  const live = add("any", { username: "words", name: "live", role: "production" }).name;
  person.mockImplementationOnce(async () => {
    writeFileSync(path("a.txt"), "theirs again");
    return "yes";
  });
  const late = await call("edit", { host: live, path: path("a.txt"), old_string: "mine", new_string: "ours" });
  expect([late.isError, text("a.txt")]).toEqual([true, "theirs again"]);
  expect(person.mock.calls[0]![0]).toMatchObject({
    kind: "file",
    reason: "Velmo Code wants to change it. It is a live file on a production server.",
    detail: "@@ line 1 @@\n-mine too\n+ours too",
  });
  person.mockResolvedValueOnce("no");
  const before = backups.list().length;
  expect((await call("write", { host: live, path: path("b.txt"), content: "x" })).text).toMatch(
    /did not allow changing \S+b\.txt/,
  );
  expect([existsSync(path("b.txt")), backups.list().length]).toEqual([false, before]);
});

test("an interrupted write leaves the old file complete", async () => {
  const { connections, add, call } = agentOn(lab);
  const { root, put, text } = site("broken");
  const host = add("words", { defaultDir: root });
  put("a.txt", "old");
  const session = await connections.get(host.id);
  await call("list", { host: host.name });
  const run = session.exec.bind(session);
  vi.spyOn(session, "exec").mockImplementation((command, options = {}) => {
    const { input } = options;
    if (input === undefined) return run(command, options);
    // The connection is lost after half of the input.
    return run(command, { ...options, input: input.slice(0, input.length / 2) });
  });
  const answer = await call("write", { host: host.name, path: "a.txt", content: "new".repeat(500_000) });
  expect(answer.text).toContain("was interrupted");
  expect([text("a.txt"), readdirSync(root)]).toEqual(["old", ["a.txt"]]);
});

test.each(["words", "files"] as const)(
  "%s: what was made through a link goes with Undo, also once the server asks first",
  async (account) => {
    const { call, add, undo, records, store } = agentOn(lab);
    const { root, path, text } = site("linked-away", account);
    const server = add(account, { defaultDir: root });
    symlinkSync("shared.txt", path("link"));
    expect((await call("write", { host: server.name, path: "link", content: "new" })).isError).toBeUndefined();
    expect(text("shared.txt")).toBe("new");
    expect(store.upsert(server.id, { ...server, defaultDir: null, askBeforeChanges: true }).ok).toBe(true);
    expect(await undo(records().at(-1)?.backupId)).toEqual({ ok: true });
    expect(readdirSync(root)).toEqual(["link"]);
  },
);

test.each(["words", "files"] as const)(
  "%s: a deleted folder comes back piece by piece, and nothing goes that was not copied",
  async (account) => {
    const { call, add, undo, records, backups } = agentOn(lab);
    const { root, put, folder, path, text } = site("deleting", account);
    const host = add(account, { defaultDir: root }).name;
    const remove = (name: string, recursive = true) => call("delete", { host, path: name, recursive });
    folder("old", 0o700);
    put("old/a 'b'.txt", "a", 0o600);
    put("old/in/new\nline", Buffer.from([0, 255]));
    folder("old/empty", 0o750);
    symlinkSync("/etc", path("old/link"));
    chownSync(path("old"), statSync(root).uid, statSync(root).gid);
    expect((await remove("old", false)).text).toBe("old is a folder. Set recursive to delete it with everything in it.");
    expect((await remove("old")).text).toMatch(/^Deleted old on \w+ \(4 items\)\. Everything was copied/);
    expect([existsSync(path("old")), existsSync("/etc/passwd")]).toEqual([false, true]);
    const made = records().flatMap(({ backupId }) => (typeof backupId === "string" ? [backupId] : []));
    // Undo the innermost deletion first: the folders around it are restored, too.
    expect(await undo(made.at(-1))).toEqual({ ok: true });
    // The deleted folder is one change; undoing it restores the rest.
    const [row, ...others] = serverActivity(records(), backups.list()).filter(({ kind }) => kind === "write");
    expect([row, others]).toEqual([expect.objectContaining({ file: path("old"), deleted: true, canUndo: true }), []]);
    expect(await undo(row!.backupId)).toEqual({ ok: true });
    expect(await undo(row!.backupId)).toEqual({ ok: false, error: "That change was already undone." });
    expect([text("old/a 'b'.txt"), readFileSync(path("old/in/new\nline")), readlinkSync(path("old/link"))]).toEqual([
      "a",
      Buffer.from([0, 255]),
      "/etc",
    ]);
    expect(["old", "old/a 'b'.txt", "old/empty"].map((name) => statSync(path(name)).mode & 0o777)).toEqual([0o700, 0o600, 0o750]);

    const kept = backups.list().length;
    for (let count = 0; count < 201; count++) put(`many/${count}`, "");
    put("big/one", Buffer.alloc(26_214_401));
    put("big/two", "");
    expect((await remove("many")).text).toContain("holds more than 200 files");
    expect((await remove("big")).text).toContain("more than the 26.2144 MB Velmo keeps a copy of. Nothing was deleted");
    for (const name of [".", "..", "~", "/", `${root}/../../${account}`]) {
      expect((await remove(name)).text).toContain("That is a whole project folder or the root of the server");
    }
    expect((await remove("/opt")).text).toBe("That folder is too high up to delete.");
    expect([readdirSync(path("many")).length, readdirSync(path("big")).length, backups.list().length]).toEqual([201, 2, kept]);

    unlinkSync(path("old/link"));
    symlinkSync("big", path("alias"));
    expect((await remove("alias")).isError).toBeUndefined();
    expect([existsSync(path("alias")), existsSync(path("big/two"))]).toEqual([false, true]);
  },
);

test("files created in a folder while it is being deleted are preserved and named", async () => {
  const { call, add, backups } = agentOn(lab);
  const { root, put, path } = site("busy");
  const host = add("words", { defaultDir: root }).name;
  put("old/a", "a");
  put("old/b", "b");
  const save = backups.save.bind(backups);
  vi.spyOn(backups, "save").mockImplementation((change) => {
    put("old/upload", "new");
    if (change.file.endsWith("/b")) writeFileSync(path("old/b"), "changed");
    return save(change);
  });
  const answer = await call("delete", { host, path: "old", recursive: true });
  expect(answer).toEqual({ isError: true, text: expect.stringMatching(/was left: old\/(?:b, old\/upload|upload, old\/b)\./) });
  expect(readdirSync(path("old")).sort()).toEqual(["b", "upload"]);
});

test("files that could not be deleted or restored are reported correctly", async () => {
  const { call, add, undo, records, backups } = agentOn(lab);
  const { root, put, folder, path, text } = site("stubborn");
  const host = add("words", { defaultDir: root }).name;
  const told = () => serverActivity(records(), backups.list()).map(describeActivity).reverse();
  put("kept/a", "a");
  chmodSync(path("kept"), 0o500);
  expect((await call("delete", { host, path: "kept", recursive: true })).isError).toBe(true);
  expect([text("kept/a"), told()]).toEqual([
    "a",
    [expect.stringMatching(/^Velmo Code wanted to delete \S+kept on words \(failed: Not all of kept was deleted/)],
  ]);

  put("old/a", "a");
  put("old/b", "b");
  expect((await call("delete", { host, path: "old", recursive: true })).isError).toBeUndefined();
  const id = serverActivity(records(), backups.list()).at(-1)?.backupId;
  const [first] = told();
  // The folder exists again, and the account can't write there.
  folder("old", 0o500);
  expect(await undo(id)).toEqual({
    ok: false,
    error: expect.stringMatching(/^Could not write \S+old\/[ab]: Permission denied\. \(2 of 3 files did not come back\)$/),
  });
  expect(told()[0]).toBe(first);
  chmodSync(path("old"), 0o700);
  expect(await undo(id)).toEqual({ ok: true });
  expect([told()[0], text("old/b")]).toEqual([`You undid Velmo Code’s change to ${path("old")} on words`, "b"]);
});

test.each([
  ["that asks first", { askBeforeChanges: true }],
  ["in production", { role: "production" }],
])("on a server %s nothing is deleted without the person's word, and a rebuilt server keeps its Undo", async (which, more) => {
  const { call, add, person, store, undo, records } = agentOn(lab);
  const { root, put, path, text } = site(which);
  const server = add("words", more);
  const host = server.name;
  store.approveWorkspace(server.id, root);
  put("a/b.txt", "b");
  put("c.txt", "c");
  person.mockResolvedValueOnce("no");
  expect((await call("delete", { host, path: path("a"), recursive: true })).text).toMatch(/did not allow deleting .*a\./);
  person.mockResolvedValueOnce("no");
  expect((await call("delete", { host, path: path("c.txt") })).text).toMatch(/did not allow deleting .*c\.txt\./);
  expect([existsSync(path("a/b.txt")), existsSync(path("c.txt"))]).toEqual([true, true]);
  expect((await call("delete", { host, path: path("c.txt") })).isError).toBeUndefined();
  expect([person.mock.calls.length, existsSync(path("c.txt"))]).toEqual([3, false]);
  const { backupId } = records().at(-1) as { backupId: string };
  store.remove(server.id);
  expect(await undo(backupId)).toEqual({ ok: false, error: "That server is no longer in the list." });
  add("words", { defaultDir: root });
  expect(await undo(backupId)).toEqual({ ok: true });
  expect(text("c.txt")).toBe("c");
});

test("a change is never undone on another machine", async () => {
  const [{ call, add, undo, records, store }, other] = [agentOn(lab), await startServerLab()];
  onTestFinished(() => other.stop());
  const { root, put, path, text } = site("moved");
  const server = add("words", { defaultDir: root });
  put("a.txt", "a");
  expect((await call("delete", { host: server.name, path: "a.txt" })).isError).toBeUndefined();
  const { backupId } = records().at(-1) as { backupId: string };
  for (const moved of [{ port: other.port }, { username: "any" }]) {
    expect(store.upsert(server.id, { ...server, ...moved }).ok).toBe(true);
    const error = `This change was made on words@127.0.0.1:${lab.port}, but words now has another address or user, so nothing was changed. To undo it, add that server again.`;
    expect(await undo(backupId)).toEqual({ ok: false, error });
    expect(existsSync(path("a.txt"))).toBe(false);
  }
  add("words", { name: "the old one", defaultDir: root });
  expect(await undo(backupId)).toEqual({ ok: true });
  expect(text("a.txt")).toBe("a");
});

test("backups are encrypted on disk, and the oldest are deleted to free space", async () => {
  const { folder } = agentOn(lab);
  const host = { id: "1", name: "shop", host: "shop.example", port: 22, username: "me", askBeforeChanges: false };
  const turn = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 85));
  const sealing = createSealing({
    encryptString: (text) => turn(Buffer.from(text)),
    decryptString: (sealed) => turn(sealed).toString(),
  });
  const evicted = vi.fn();
  const sealed = new BackupStore(join(folder, "sealed"), sealing);
  const id = await sealed.save({ host, file: "/a/.env", content: "A=hunter22" });
  const onDisk = () => readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) => join(folder, name));
  const inClear = () => onDisk().filter((path) => statSync(path).isFile() && readFileSync(path).includes("hunter22"));
  expect(inClear()).toEqual([]);
  expect(new BackupStore(join(folder, "sealed"), sealing).get(id)?.bytes?.toString()).toBe("A=hunter22");
  expect(new BackupStore(join(folder, "sealed")).get(id)).toMatchObject({ unreadable: true, bytes: null });

  // Without a keyring, backups are also kept after the run.
  const locked = () => {
    throw new Error("Encryption is not available.");
  };
  const keys = { encryptString: locked, decryptString: locked };
  const open = () => new BackupStore(join(folder, "open"), createSealing(createSealingKeys(keys, join(folder, "open.key"))));
  const secret = await open().save({ host, file: "/a/.env", content: "A=hunter22" });
  expect([open().get(secret)?.bytes?.toString(), inClear()]).toEqual(["A=hunter22", []]);
  const kept = onDisk().filter((path) => path.endsWith(".key") || path.endsWith(".bak"));
  expect(kept.map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o600, 0o600]);

  const full = new BackupStore(join(folder, "sealed"), { onEvict: evicted });
  for (let count = 0; count < 3; count++) await full.save({ host, file: "/a/b", content: Buffer.alloc(101 * 1_024 * 1_024) });
  expect([full.get(id), evicted.mock.calls]).toEqual([null, [[2]]]);
});
