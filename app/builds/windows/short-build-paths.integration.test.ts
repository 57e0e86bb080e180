/*
 * Tests that builds use short folders only if nobody else can change or already uses them. The
 * table passes access lists straight to `whyNotPrivate`. The other tests go through
 * `createShortFolders` with a temporary root, a fixed access list and a plain copy, so the checks
 * need neither a Windows drive nor its programs. One runs a whole `ProjectBuild` in a mirror, the
 * other covers the cases that keep the long path.
 */
import { cpSync, existsSync, readdirSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { androidFiles, gradleHomes, servicesForTest } from "../fixture.ts";
import { ProjectBuild } from "../project-build.ts";
import { type AccessList, whyNotPrivate } from "./private-folder.ts";
import { createShortFolders } from "./short-build-paths.ts";

const ME = "S-1-5-21-1-2-1001";
const ADMINS = "S-1-5-32-544";
const EVERYBODY = "S-1-5-11";
/**
 * `whyNotPrivate` compares these masks with WRITE_RIGHTS (0x500d0156): MODIFY shares the bits
 * 0x10116 with it, READ shares none, so only MODIFY counts as a way to change the folder.
 */
const MODIFY = 0x1301bf;
const READ = 0x1200a9;
/**
 * `rules` is a single object here, not a list, so the table covers that form too.
 */
const mine: AccessList = { user: ME, owner: ME, rules: { sid: ME, allow: true, rights: 0x1f01ff } };

test.each<[what: string, list: AccessList, reason: string | null]>([
  ["one of mine", mine, null],
  ["one that others may read", { ...mine, owner: ADMINS, rules: [{ sid: EVERYBODY, allow: true, rights: READ }] }, null],
  [
    "one that others may change",
    { ...mine, rules: [{ sid: EVERYBODY, allow: true, rights: MODIFY }] },
    `${EVERYBODY} can change it`,
  ],
  [
    "one with GENERIC_ALL for others",
    { ...mine, rules: [{ sid: EVERYBODY, allow: true, rights: 0x10000000 }] },
    `${EVERYBODY} can change it`,
  ],
  ["one with a deny rule", { ...mine, rules: [{ sid: EVERYBODY, allow: false, rights: MODIFY }] }, null],
  ["one owned by another account", { ...mine, owner: EVERYBODY }, `it is owned by ${EVERYBODY}, not by this user`],
  ["one without a known owner", { user: ME }, "it is owned by an unknown account, not by this user"],
])("a folder's privacy: %s", (_what, list, reason) => expect(whyNotPrivate(list)).toBe(reason));

/** Simulates the short folders on this system, with a copy function in place of robocopy. */
function shortFolders(root: string, list: AccessList) {
  return createShortFolders({
    rootOf: () => root,
    privacy: { restrict: async () => {}, read: async () => list },
    async copy(from, to, without) {
      // The path relative to `from` must equal an entry of `without`; a folder refused here is
      // skipped with its contents. Unlike robocopy's mirror mode, this copy deletes nothing in the
      // target.
      cpSync(from, to, { recursive: true, filter: (path) => !without.includes(relative(from, path)) });
    },
  });
}

const { signal } = new AbortController();

test("builds a project with a long path in a short copy, and copies the artifacts back", async () => {
  // Both folders check the pruning: `old` was last used more than 30 days ago and goes, while
  // `notes` has no marker, so its date is NaN, the comparison is false and it stays.
  const root = folderWith({
    "old/.velmo-mirror.json": { source: "C:\\gone", usedAt: "2020-01-01T00:00:00Z" },
    "notes/a.txt": "",
  });
  const files = { ...androidFiles("android/"), "node_modules/x/index.js": "", "android/app/build/old.txt": "" };
  const named = Object.entries(files).map(([name, text]) => [`habit tracker/${name}`, text]);
  const dir = join(folderWith(Object.fromEntries(named)), "habit tracker");
  const services = { ...servicesForTest(), shortFolders: shortFolders(root, mine) };
  gradleHomes.push(join(root, "g"));
  const build = new ProjectBuild(dir, services);
  const made = await build.start({ formats: ["apk"] });
  expect(made).toMatchObject({ status: "succeeded", artifacts: [{ file: join(dir, "dist/habit-tracker-1.0.0.apk") }] });
  const [mirror] = readdirSync(root).filter((name) => /^[0-9a-f]{8}$/.test(name));
  expect(made.buildDir).toBe(join(root, mirror!));
  expect(readdirSync(root).sort()).toEqual([mirror, "g", "notes"].sort());
  expect(readdirSync(join(root, mirror!)).sort()).toEqual([".gitignore", ".velmo-mirror.json", "android"]);
  expect(existsSync(join(root, "g/gradle.properties"))).toBe(true);

  // A folder that belongs to another project is never changed.
  writeFileSync(join(root, mirror!, ".velmo-mirror.json"), JSON.stringify({ source: "C:\\other" }));
  // `buildFolder` throws before it writes the marker or copies anything, and the build reports
  // that as its error summary.
  expect(await build.start({ formats: ["apk"] })).toMatchObject({
    error: { summary: expect.stringMatching(/exists and is not Velmo's build folder for this project; move it away/) },
  });
}, 120_000);

test("doesn't use short folders that other accounts can change, and logs why", async () => {
  const root = folderWith({});
  const open = shortFolders(root, { ...mine, rules: [{ sid: EVERYBODY, allow: true, rights: MODIFY }] });
  const long = join(root, "C/Users/ada/toolchains/gradle-home");
  expect(await open.gradleHome(long)).toEqual({
    home: long,
    note: `${root}/g is not private to this user: ${EVERYBODY} can change it, so the long Gradle home is used; native builds may hit Windows' 260-character limit.`,
  });
  expect(await open.buildFolder(long, { always: false, without: [], signal })).toEqual({
    dir: long,
    note: expect.stringMatching(/is not private to this user: .*, so the project is built in its own folder/),
  });
  // These 8 characters are within the limit of 40, so the path comes back before any access check
  // and without a note.
  expect(await open.buildFolder("C:\\notes", { always: false, without: [], signal })).toEqual({ dir: "C:\\notes", note: null });

  // The access list is private here, but `g` holds a file and no marker, so it is refused before
  // `claimFolder` is called.
  const closed = shortFolders(folderWith({ "g/theirs.txt": "" }), mine);
  expect(await closed.gradleHome(long)).toMatchObject({ home: long, note: expect.stringContaining("exists and is not Velmo's") });
});
