/*
 * Checks the wording and order of the staging prompts with plain objects, so no server, window or
 * dialog is involved. The functions join their paragraphs with a blank line, and tests split the
 * text there again: the index of a part then shows where a person meets it while reading.
 * Paragraphs without content are dropped, so those indexes depend on which lists a test fills in.
 */
import { expect, test } from "vitest";
import { deployPromptText, splitChanges, stopPromptText, undoPromptText, writtenByPages } from "./staging-actions.ts";

/**
 * Base for the tests that need a set of changes. With its empty lists, no warning appears unless a
 * test overrides the list behind it.
 */
const none = {
  files: [],
  sums: new Map<string, string>(),
  deleted: [],
  left: [],
  kept: [],
  written: [],
  taken: [],
  closed: [],
  lost: [],
  working: false,
  stats: {},
};

test("the deploy prompt lists the files first, deleted ones on top, and is truncated", () => {
  const stats = { "a.php": { added: 3, removed: 1 }, "b.php": { new: true as const } };
  const parts = deployPromptText({ ...none, files: ["a.php", "b.php"], deleted: ["c.php"], stats }, "/shop").split("\n\n");
  expect(parts.slice(0, 2)).toEqual(["1 file will be deleted.", "c.php  (deleted)\na.php  (+3 −1)\nb.php  (new)"]);
  // 44 files and one deletion make 45 entries. 40 are listed and a last line gives the total,
  // hence 41 lines. The line break in the deleted name becomes a space, or it would count as an
  // entry of its own.
  const files = Array.from({ length: 44 }, (_, at) => `${at}.txt`);
  const lines = deployPromptText({ ...none, files, deleted: ["two\nlines"] }, "/shop")
    .split("\n\n")[1]!
    .split("\n");
  expect([lines[0], lines.length, lines.at(-1)]).toEqual(["two lines  (deleted)", 41, "… and more (45 files)"]);
});

test("the deploy prompt mentions omitted changes first, and lists them after the files", () => {
  // More than ten names, but without a folder to group them by: ten are written out and two are
  // counted. The 13 changes in the first paragraph are these twelve and the kept one.
  const left = Array.from({ length: 12 }, (_, at) => `${at}.php`);
  const parts = deployPromptText({ ...none, files: ["a.php"], left, kept: ["inc.php"] }, "/shop").split("\n\n");
  expect(parts.slice(0, 2)).toEqual(["13 changes stay behind (see below).", "a.php"]);
  expect(parts[2]).toMatch(/left as they are there: 0\.php, .*9\.php, 2 more\.\n.*kept on the live site, .*: inc\.php\.$/m);
});

test("the deploy prompt warns about files that the web server couldn't read", () => {
  const parts = deployPromptText(
    { ...none, files: ["db.php"], deleted: ["a.php"], closed: ["db.php"], lost: ["a.php"] },
    "/shop",
  ).split("\n\n");
  expect(parts[0]).toBe("1 file will be deleted.\n1 new file may not work on the live site (see below).");
  expect(parts.slice(2, 4)).toEqual([
    expect.stringMatching(/^New, .*: db\.php\./),
    expect.stringMatching(/^Deleted, .*: a\.php\.$/),
  ]);
});

test("files written by the copy's pages are deployed only if nothing else is, or on request", () => {
  const written = ["orders.csv", "orders/1.json", "shop.db", "visits.txt"];
  const stats = { "index.php": { new: true as const }, "orders.csv": { new: true as const } };
  // The four written names take different ways: one would be deployed, one deleted, one is left
  // anyway, and `shop.db` is in no list of changes.
  const listed = {
    ...none,
    files: ["index.php", "orders.csv"],
    deleted: ["orders/1.json"],
    left: ["visits.txt"],
    written,
    stats,
  };
  const { changes, tried } = splitChanges(listed);
  expect([changes, tried]).toMatchObject([{ files: ["index.php"], deleted: [], left: [] }, ["orders.csv", "orders/1.json"]]);
  expect(writtenByPages(changes, listed)).toMatch(
    /so left out: orders\.csv, orders\/1\.json, visits\.txt\.\nThe live site has no orders\.csv yet\..*\nThe live site keeps .*: shop\.db\.$/,
  );
  // These 20 files lie in three subfolders, but grouping stops at the second level, so they become
  // one entry. The page is alone in its folder and keeps its full path.
  const cached = Array.from({ length: 20 }, (_, at) => `data/cache/${at % 3}/${at}.html`);
  const wiki = { ...none, files: ["data/pages/news.txt", ...cached], written: ["data/pages/news.txt", ...cached] };
  expect(writtenByPages(wiki, wiki)).toMatch(/go live: data\/pages\/news\.txt, data\/cache \(20 files\)\.$/);
  // Two files in each of 12 folders. Ten folders are named, and the rest is counted in files, not
  // folders: 4, not 2.
  const spread = Array.from({ length: 24 }, (_, at) => `cache/${Math.floor(at / 2)}/${at}.html`);
  expect(writtenByPages({ ...none, files: spread }, { ...none, files: spread, written: spread })).toMatch(
    /cache\/9 \(2 files\), 4 more\.$/,
  );
  // Without `index.php`, just the pages' own changes remain, so they are no longer split off.
  const only = { ...listed, files: ["orders.csv"] };
  expect(splitChanges(only)).toMatchObject({ changes: { files: ["orders.csv"], deleted: ["orders/1.json"] }, tried: [] });
  expect(writtenByPages(splitChanges(only).changes, only)).toMatch(/and would go live: orders\.csv, orders\/1\.json\.\n/);
});

test("the undo prompt lists what changed on the live site since the deploy", () => {
  expect(undoPromptText({ ok: true, files: [], entries: [], left: [] }, "/shop")).toMatch(
    /^The live files it replaced.* in \/shop\.$/,
  );
  const since = { ok: true as const, files: ["index.php"], entries: ["orders.json", "book.txt"], left: ["hits.log"] };
  expect(undoPromptText(since, "/shop")).toMatch(
    /^Changed .* taken back as well: index\.php\.[\s\S]*\n\nChanged .* left as they are there: orders\.json, book\.txt\.[\s\S]*\n\nWritten .* left as they are there: hits\.log\./,
  );
  expect(undoPromptText({ ok: false, error: "Could not reach shop." }, "/shop")).toContain("Could not reach shop.");
});

test("stopping staging needs no prompt if nothing would be lost", () => {
  const changes = { ok: true as const, ...none };
  const site = { liveDir: "/shop", realDir: "/shop", siteUrl: null };
  const lastDeploy = { site, backup: "/b/1", files: 1, at: "" };
  expect(stopPromptText({ lastDeploy: null }, changes)).toBe("");
  expect(stopPromptText({ lastDeploy: null }, { ...changes, files: ["a"], left: ["b"] })).toMatch(
    /^2 changed files in .* are not live/,
  );
  // `backup` is stored without its ending. The prompt adds `.tar`.
  expect(stopPromptText({ lastDeploy }, changes)).toMatch(/^“Undo deploy” ends with it.* in \/b\/1\.tar/);
  expect(stopPromptText({ lastDeploy: null }, { ok: false, error: "Could not reach shop." })).toContain("Could not reach shop.");
});
