import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { addFile } from "./add-file.ts";
import { badFileName } from "./file-operations.ts";
import {
  deletePath,
  FileBatch,
  locatePath,
  readPreviewFile,
  readTextFile,
  renamePath,
  searchFiles,
  writeTextFile,
} from "./local-files.ts";
import { MAX_FILE_BYTES } from "./text-file.ts";

let outside: string;
let dir: string;
let trashed: string[];
const trash = async (abs: string) => {
  trashed.push(abs);
  rmSync(abs, { recursive: true });
};
const put = (path: string, content: string | Uint8Array = "") => {
  mkdirSync(dirname(join(dir, path)), { recursive: true });
  writeFileSync(join(dir, path), content);
};
const text = (path: string) => readFileSync(join(dir, path), "utf8");

beforeEach(() => {
  outside = mkdtempSync(join(tmpdir(), "velmo-files-"));
  dir = join(outside, "project");
  trashed = [];
  put("a.txt", "one");
  put("src/b.txt", "two");
  put(".git/config", "[core]");
  writeFileSync(join(outside, "private.txt"), "private");
});

const NOT_INSIDE = "That is not a file inside the project folder.";
const OUTSIDE = "That file is outside the project folder.";
const ITSELF = (done: string) => `The project folder itself is not ${done} from here.`;

test("an added file never replaces another one, and gets a name that every system allows", async () => {
  const add = async (name: string, content = "mine") => {
    const answer = await addFile(dir, name, { bytes: Buffer.from(content) });
    return answer.ok ? answer.path : answer.error;
  };
  expect([await add("a.txt"), await add("a.txt"), await add("a.txt", "one")]).toEqual(["a 2.txt", "a 2.txt", "a.txt"]);
  expect([text("a.txt"), text("a 2.txt")]).toEqual(["one", "mine"]);
  const long = "ä".repeat(127);
  const names = ["Who is this?.pdf", "Trip 2024/Day: 1/IMG 1.jpg", "../a.txt", ".git/config", "con.txt", `${long}.txt`];
  expect([await Promise.all(names.map((name) => add(name))), text("Trip 2024/Day_ 1/IMG 1.jpg")]).toEqual([
    ["Who is this_.pdf", "Trip 2024/Day_ 1/IMG 1.jpg", "_/a.txt", "_.git/config", "_con.txt", `${"ä".repeat(113)}.txt`],
    "mine",
  ]);
  expect(await add("")).toBe("Give it a name.");
});

test("a file that is copied from the disk is identical and has the same date, and private keys are refused", async () => {
  const photo = join(outside, "IMG_1.jpg");
  const content = Buffer.alloc(3_000_000, "photo\0");
  const taken = new Date("2019-07-14T10:20:30Z");
  writeFileSync(photo, content);
  utimesSync(photo, taken, taken);
  for (let time = 0; time < 2; time++)
    expect(await addFile(dir, "Trip/IMG_1.jpg", { path: photo })).toEqual({ ok: true, path: "Trip/IMG_1.jpg" });
  expect(readFileSync(join(dir, "Trip/IMG_1.jpg")).equals(content)).toBe(true);
  expect([statSync(join(dir, "Trip/IMG_1.jpg")).mtime, readdirSync(join(dir, "Trip"))]).toEqual([taken, ["IMG_1.jpg"]]);
  writeFileSync(photo, "-----BEGIN PRIVATE KEY-----\nAAAA");
  const answers = [
    addFile(dir, "k.jpg", { path: photo }),
    addFile(dir, "o", { path: outside }),
    addFile(dir, "g", { path: `${photo}x` }),
  ];
  expect(await Promise.all(answers)).toEqual(
    ["k.jpg holds a private key, so it was not attached.", "That is not a file.", "g could not be copied (ENOENT)."].map(
      (error) => ({ ok: false, error }),
    ),
  );
  expect(readdirSync(dir).toSorted()).toEqual([".git", "Trip", "a.txt", "src"]);
});

test("a cancelled batch deletes what it created, also a copy that is still running, and leaves other files", async () => {
  const film = join(outside, "film.mp4");
  writeFileSync(film, "film");
  truncateSync(film, 2_000_000_000);
  mkdirSync(join(dir, "Trip"));
  const changed: string[][] = [];
  const batch = new FileBatch(dir, (paths, work) => {
    changed.push(paths);
    return work();
  });
  const add = (name: string, content: string) => batch.add(name, { bytes: Buffer.from(content) }, false);
  expect(await add("a.txt", "one")).toEqual({ ok: true, path: "a.txt" });
  expect(await add("a.txt", "mine")).toEqual({ ok: true, path: "a 2.txt" });
  expect(await add("Trip/day 1/who?.txt", "mine")).toEqual({ ok: true, path: "Trip/day 1/who_.txt" });
  expect(changed).toEqual([["a 2.txt"], ["Trip/day 1/who_.txt"]]);
  const running = batch.add("film/film.mp4", { path: film }, false);
  await vi.waitFor(() => expect(readdirSync(join(dir, "film"))).toHaveLength(1), { interval: 1 });
  await Promise.all([batch.cancel(), batch.cancel()]);
  expect([await running, await add("late.txt", "mine")]).toMatchObject([{ ok: false }, { ok: false }]);
  expect(readdirSync(dir, { recursive: true }).toSorted()).toEqual(
    [".git", ".git/config", "Trip", "a.txt", "src", "src/b.txt"].toSorted(),
  );
});

test("a file for a running task is copied into a folder that Git ignores, and never outside the project", async () => {
  const attach = () => addFile(dir, "shop.png", { bytes: Buffer.from("AA") }, { isAttached: true });
  expect(await attach()).toEqual({ ok: true, path: ".velmo/attached/shop.png" });
  expect([text(".velmo/attached/shop.png"), text(".velmo/attached/.gitignore")]).toEqual(["AA", "*\n"]);
  // A folder from elsewhere may contain a link.
  rmSync(join(dir, ".velmo"), { recursive: true });
  mkdirSync(join(outside, "other"));
  symlinkSync(join(outside, "other"), join(dir, ".velmo"));
  expect([await attach(), readdirSync(join(outside, "other"))]).toEqual([expect.objectContaining({ ok: false }), []]);
  rmSync(join(dir, ".velmo"));
  mkdirSync(join(dir, ".velmo/attached"), { recursive: true });
  symlinkSync(join(outside, "private.txt"), join(dir, ".velmo/attached/.gitignore"));
  expect(await attach()).toMatchObject({ ok: true });
  expect([text(".velmo/attached/.gitignore"), readFileSync(join(outside, "private.txt"), "utf8")]).toEqual(["*\n", "private"]);
});

test("no path leads out of the folder", async () => {
  symlinkSync(outside, join(dir, "out"));
  symlinkSync(join(outside, "private.txt"), join(dir, "private.txt"));
  const refusals: [string, string][] = [
    ["../private.txt", NOT_INSIDE],
    ["src\\..\\..\\private.txt", NOT_INSIDE],
    [join(outside, "private.txt"), NOT_INSIDE],
    ["C:private.txt", NOT_INSIDE],
    ["a.txt\0", NOT_INSIDE],
    ["out/private.txt", OUTSIDE],
    ["out/new.txt", OUTSIDE],
    ["private.txt", OUTSIDE],
  ];
  for (const [path, error] of refusals) {
    expect(await readTextFile(dir, path)).toEqual({ ok: false, error });
    expect(await writeTextFile(dir, path, "x", null)).toEqual({ ok: false, error });
    expect(await locatePath(dir, path)).toEqual({ ok: false, error });
    if (path === "private.txt") continue;
    expect(await renamePath(dir, path, "c.txt")).toEqual({ ok: false, error });
    expect(await deletePath(dir, path, { trash })).toEqual({ ok: false, error });
  }
  expect([readdirSync(outside).sort(), trashed]).toEqual([["private.txt", "project"], []]);
});

test("nothing inside .git changes, by its name or through a link", async () => {
  symlinkSync(".git", join(dir, "settings"));
  symlinkSync(".git/config", join(dir, "config"));
  const inGit = (done: string) => ({
    ok: false,
    error: `Files inside .git are not ${done} from here: Git runs what is in them.`,
  });
  const { version } = (await readTextFile(dir, "config")) as { version: string };
  for (const path of [".git/config", ".GIT/config", "settings/config", "settings/hooks"]) {
    expect(await writeTextFile(dir, path, "x", path.endsWith("hooks") ? null : version)).toEqual(inGit("saved"));
    expect(await renamePath(dir, path, "c")).toEqual(inGit("renamed"));
    expect(await deletePath(dir, path, { trash })).toEqual(inGit("deleted"));
  }
  expect(await writeTextFile(dir, "config", "x", version)).toEqual(inGit("saved"));
  expect([readdirSync(join(dir, ".git")), text(".git/config")]).toEqual([["config"], "[core]"]);
});

test("a save replaces only the version that was edited, otherwise it returns the reason", async () => {
  const read = (await readTextFile(dir, "a.txt")) as { version: string };
  const save = (path: string, base: string | null) => writeTextFile(dir, path, "mine", base);
  put("a.txt", "the agent's");
  const conflict = (error: string) => ({ ok: false, error, conflict: true });
  expect(await save("a.txt", read.version)).toEqual(conflict("This file changed on disk since you opened it."));
  expect(await save("a.txt", null)).toEqual(conflict("A file with that name appeared in the meantime."));
  expect(await save("gone.txt", read.version)).toEqual(conflict("This file was removed while you were editing it."));
  expect(await save("gone/new.txt", read.version)).toEqual(conflict("This file was removed while you were editing it."));
  expect(await save("src", read.version)).toEqual(conflict("That is a folder, not a file."));
  expect([text("a.txt"), readdirSync(dir).sort()]).toEqual(["the agent's", [".git", "a.txt", "src"]]);
});

test("saving a file whose folder is missing creates the folder, unless another item has its name", async () => {
  symlinkSync(".git", join(dir, "settings"));
  expect(await writeTextFile(dir, "gone/deep\\new.txt", "mine", null)).toMatchObject({ ok: true });
  expect(text("gone/deep/new.txt")).toBe("mine");
  for (const path of ["a.txt/new.txt", "settings/hooks/new.txt"]) {
    expect(await writeTextFile(dir, path, "mine", null)).toMatchObject({
      ok: false,
      error: expect.stringMatching(/can't be made/),
    });
  }
  expect([text("a.txt"), readdirSync(join(dir, ".git"))]).toEqual(["one", ["config"]]);
});

test("a save preserves symbolic links, permissions and the byte order mark", async () => {
  put("run.sh", "\uFEFFecho");
  chmodSync(join(dir, "run.sh"), 0o775);
  symlinkSync("../run.sh", join(dir, "src/run"));
  const read = await readTextFile(dir, "src/run");
  expect(read).toMatchObject({ ok: true, content: "echo", bom: true });
  const { version } = read as { version: string };
  expect(await writeTextFile(dir, "src/run", "echo", version, { bom: true })).toEqual({ ok: true, version });
  expect(await writeTextFile(dir, "src/run", "echo hello", version)).toMatchObject({ ok: true });
  expect(text("run.sh")).toBe("echo hello");
  expect(statSync(join(dir, "run.sh")).mode & 0o777).toBe(0o775);
  expect(lstatSync(join(dir, "src/run")).isSymbolicLink()).toBe(true);
  expect(readdirSync(dir).sort()).toEqual([".git", "a.txt", "run.sh", "src"]);
});

test("the editor opens text up to its limit", async () => {
  const late = Buffer.from(`${"x".repeat(8_000)}\0`);
  const files: [string | Uint8Array, object][] = [
    ["", { ok: true, content: "" }],
    [late, { ok: true }],
    [late.subarray(1), { binary: true }],
    [Buffer.from([0x61, 0x1, 0xff]), { binary: true }],
    [Buffer.from([0xff, 0xfe, 0x0, 0xd8]), { binary: true }],
    ["x".repeat(MAX_FILE_BYTES), { ok: true }],
    ["x".repeat(MAX_FILE_BYTES + 1), { tooLarge: true }],
  ];
  for (const [content, answer] of files) {
    put("c.txt", content);
    expect(await readTextFile(dir, "c.txt")).toMatchObject(answer);
  }
  expect(await readTextFile(dir, "gone.txt")).toMatchObject({ missing: true });
  expect(await readTextFile(dir, "gone/c.txt")).toEqual({ ok: false, error: "Its folder is not there.", missing: true });
});

test("files in windows-1252 and UTF-16 are read, searched and saved in their encoding", async () => {
  const lines = "Empfänger;€\r\nMüller;1,50";
  const wide = Buffer.from(`\uFEFF${lines}`, "utf16le");
  const files = {
    "old.csv": Buffer.from(lines.replace("€", "\x80"), "latin1"),
    "wide.csv": wide,
    "turned.csv": Buffer.from(wide).swap16(),
  };
  for (const [path, bytes] of Object.entries(files)) {
    put(path, bytes);
    const read = await readTextFile(dir, path);
    expect(read).toMatchObject({ ok: true, content: lines, bom: path !== "old.csv" });
    if (!read.ok) continue;
    const { version, bom } = read;
    const saved = await writeTextFile(dir, path, lines.replace("1,50", "1,60"), version, { bom });
    expect(saved).toMatchObject({ ok: true });
    expect(await readTextFile(dir, path)).toMatchObject({ content: lines.replace("1,50", "1,60") });
    expect(await writeTextFile(dir, path, lines, (saved as typeof read).version, { bom })).toEqual({ ok: true, version });
  }
  const found = Object.keys(files).map((path) => ({ path, line: 2, text: "Müller;1,50" }));
  expect(await searchFiles(dir, "MÜLLER")).toMatchObject({ matches: expect.arrayContaining(found) });
  const { version } = (await readTextFile(dir, "old.csv")) as { version: string };
  expect(await writeTextFile(dir, "old.csv", "Łódź", version)).toMatchObject({
    ok: false,
    error: expect.stringContaining("lacks a character"),
  });
  expect(readFileSync(join(dir, "old.csv"))).toEqual(files["old.csv"]);
});

test("a CSV file in Shift JIS, as Excel writes it in Japan, is read and saved in this encoding", async () => {
  const bytes = Buffer.from("8fa495692c925089bf0d0a82e882f182b22c8740fbfc817e5c", "hex");
  put("old.csv", bytes);
  const { content, version } = (await readTextFile(dir, "old.csv")) as { content: string; version: string };
  expect(content).toBe("商品,単価\r\nりんご,①髙×\\");
  const saved = await writeTextFile(dir, "old.csv", `${content}です`, version);
  expect(saved).toMatchObject({ ok: true });
  expect(readFileSync(join(dir, "old.csv"))).toEqual(Buffer.concat([bytes, Buffer.from("82c582b7", "hex")]));
  expect(await writeTextFile(dir, "old.csv", `${content}é`, (saved as { version: string }).version)).toMatchObject({
    ok: false,
    error: expect.stringContaining("lacks a character"),
  });
});

test("renaming or deleting a link doesn't affect its target", async () => {
  symlinkSync("src", join(dir, "link"));
  expect(await renamePath(dir, "link", "other")).toEqual({ ok: true, path: "other" });
  expect(await renamePath(dir, "other/b.txt", "c.txt")).toEqual({ ok: true, path: "src/c.txt" });
  expect(await deletePath(dir, "other", { trash })).toEqual({ ok: true });
  expect([trashed, text("src/c.txt")]).toEqual([[join(dir, "other")], "two"]);
  symlinkSync(".", join(dir, "self"));
  for (const path of ["", ".", "/", "./", "self"]) {
    expect(await deletePath(dir, path, { trash })).toEqual({ ok: false, error: ITSELF("deleted") });
  }
  expect(await renamePath(dir, "", "x")).toEqual({ ok: false, error: ITSELF("renamed") });
});

test("a rename never replaces another item, and a failed deletion is reported", async () => {
  put("c.txt", "three");
  expect(await renamePath(dir, "a.txt", "c.txt")).toEqual({ ok: false, error: "c.txt is already there." });
  expect(await renamePath(dir, "a.txt", "a.txt")).toEqual({ ok: true, path: "a.txt" });
  expect(await renamePath(dir, "gone.txt", "d.txt")).toMatchObject({ ok: false, missing: true });
  const broken = () => Promise.reject(new Error("no room"));
  expect(await deletePath(dir, "a.txt", { trash: broken })).toEqual({
    ok: false,
    error: "It could not be moved to the Trash (no room).",
  });
  expect([text("a.txt"), text("c.txt")]).toEqual(["one", "three"]);
});

test.each([
  [" ", "Give it a name."],
  [" a", "A name cannot start or end with a space."],
  ["..", "That name is taken by the folder itself."],
  ["a:b", 'A name cannot hold any of these: < > : " / \\ | ? *'],
  ["a\u0007", 'A name cannot hold any of these: < > : " / \\ | ? *'],
  ["a.", "A name cannot end with a dot or a space."],
  ["Com1.txt", "Com1.txt is a name Windows keeps for itself."],
  [".GIT", "That name is Git's own."],
  ["é".repeat(128), "That name is too long."],
  ["console.log", null],
  [".gitignore", null],
])("the name %j: %s", (name, answer) => expect(badFileName(name)).toBe(answer));

test("a search finds names and lines, and skips generated files", async () => {
  put("node_modules/pkg/needle.js", "needle");
  put("src/Needle.txt", "nothing\r\n  a NEEDLE here  \r\n");
  put("z.txt", "needle\n".repeat(5));
  put("picture.png", Buffer.from("needle\0"));
  symlinkSync(dir, join(dir, "loop"));
  expect(await searchFiles(dir, " needle ")).toEqual({
    ok: true,
    names: ["src/Needle.txt"],
    matches: [
      ...[1, 2, 3].map((line) => ({ path: "z.txt", line, text: "needle" })),
      { path: "src/Needle.txt", line: 2, text: "a NEEDLE here" },
    ],
    truncated: true,
    leftOut: true,
  });
  const decomposed = "Müller.txt".normalize("NFD");
  put(decomposed, `Dear ${decomposed}`);
  expect(await searchFiles(dir, "müller")).toMatchObject({ names: [decomposed], matches: [{ text: "Dear Müller.txt" }] });
  expect(await searchFiles(dir, "n")).toEqual({ ok: false, error: "Type at least two characters." });
});

test("a search stops at each of its limits and says so", async () => {
  for (let n = 0; n < 100; n++) put(`z/${n}.txt`, "needle\n".repeat(3));
  const search = async (limits: object) => {
    const found = await searchFiles(dir, "needle", limits);
    return found.ok && [found.matches.length, found.truncated];
  };
  expect(await search({ limit: 301 })).toEqual([300, false]);
  expect(await search({})).toEqual([200, true]);
  expect(await search({ limit: 299 })).toEqual([299, true]);
  expect(await search({ limit: 300, maxFiles: 70 })).toEqual([204, true]);
  expect(await search({ ms: 0 })).toEqual([0, true]);
});

test("a long text is searched, and a search says that it left out names, lines or larger texts", async () => {
  put("diary.txt", `${"Rain again.\n".repeat(65_000)}We saw a heron.`);
  put("film.mp4", Buffer.alloc(MAX_FILE_BYTES + 1));
  const search = async (text: string) => {
    const found = await searchFiles(dir, text);
    return found.ok && [found.names.length, found.matches.length, found.leftOut, found.hasLargeTexts === true];
  };
  expect([await search("heron"), await search("rain")]).toEqual([
    [0, 1, false, false],
    [0, 3, true, false],
  ]);
  for (let n = 0; n < 101; n++) put(`photos/IMG_${n}.jpg`);
  expect(await search("img_")).toEqual([100, 0, true, false]);
  put("log.txt", "é".repeat(MAX_FILE_BYTES));
  expect(await search("heron")).toEqual([0, 1, false, true]);
});

test("a preview returns images and the beginning of tables, and nothing else", async () => {
  put("photo.JPG", "abc");
  expect(await readPreviewFile(dir, "photo.JPG")).toEqual({ ok: true, base64: "YWJj", mime: "image/jpeg", bytes: 3 });
  const rows = Buffer.from("tea;2\n".repeat(4_000_000));
  put("sales.csv", rows);
  const start = rows.subarray(0, 1024 * 1024).toString("base64");
  expect(await readPreviewFile(dir, "sales.csv")).toMatchObject({ ok: true, base64: start, bytes: 24_000_000 });
  expect(await readPreviewFile(dir, "a.txt")).toEqual({ ok: false, error: "This kind of file is not previewed here." });
});
