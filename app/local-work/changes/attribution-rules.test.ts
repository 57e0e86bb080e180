/*
 * Checks the attribution rules on invented changes whose times are plain milliseconds, so that no
 * result depends on real files. Most cases place changes within one command that runs from 1,000
 * to 10,000 and compare the paths left to the person. The tables at the end check how names and
 * patterns are found in command texts.
 */
import { expect, test } from "vitest";
import {
  findSingleSaves,
  findStraySaves,
  isNamed,
  isToChange,
  likelyAuthors,
  possibleAuthors,
  type TimedChange,
  type WritePeriod,
} from "./attribution-rules.ts";

/** Returns a command that runs for nine seconds. */
const command = (more: Partial<WritePeriod> = {}): WritePeriod => ({
  task: "ses_1",
  dir: "/shop",
  start: 1_000,
  end: 10_000,
  paths: null,
  command: "npm run build",
  ...more,
});
/**
 * `since` equals `at`, so each change has an exact time. With the default command, changes up to
 * 1,700 or from 9,300 count as near its start or end.
 */
const change = (path: string, at: number, kind: TimedChange["how"] = "changed", isText = true): TimedChange => ({
  path,
  at,
  since: at,
  how: kind,
  isText,
});
const series = (count: number, each: number, from: number, path: (n: number) => string, kind?: TimedChange["how"]) =>
  Array.from({ length: count }, (_, n) => change(path(n), from + n * each, kind));
/**
 * All are new and not text, which lifts the limit of ten files in a row: these twelve can still be
 * the person's copies.
 */
const photos = series(12, 20, 4_000, (n) => `IMG_${n}.jpg`, "made").map((photo) => ({ ...photo, isText: false }));
const MINE = change("notes.txt", 4_050);

// Series longer than 1,500 ms are left out when bursts are formed. The formatter's files run from
// 2,000 to 6,740, so the one at 4,040 doesn't pull in `notes.txt` at 4,050. For a path that
// changes twice, the last change decides: `README.md` at 1,100 is near the start, but at 5,000 it
// is a separate save.
test.each<[string, TimedChange[], string[], string?]>([
  ["one file is saved in the middle of a command", [MINE], ["notes.txt"]],
  ["a file is saved while a formatter changes others", [...series(80, 60, 2_000, (n) => `src/${n}.js`), MINE], ["notes.txt"]],
  [
    "a file is saved while pages are generated slowly",
    [...series(12, 600, 1_500, (n) => `print/${n}.html`, "made"), MINE],
    ["notes.txt"],
  ],
  ["a file is saved while a log grows", [...series(75, 100, 1_100, () => "server.log"), MINE], ["notes.txt"]],
  [
    "a file that the command wrote first is edited later",
    [change("README.md", 1_100), change("README.md", 5_000)],
    ["README.md"],
  ],
  [
    "a file that the command names is corrected later",
    [change("a.js", 3_000), change("a.js", 5_000)],
    ["a.js"],
    "sleep 2; sed -i s/a/b/ a.js; sleep 5",
  ],
  ["photos are copied", photos, photos.map(({ path }) => path)],
])("%s: only this is attributed to the person", (_, changes, saved, text) => {
  expect([...findSingleSaves(changes, command(text ? { command: text } : {}))]).toEqual(saved);
});

// In the burst case only `app.js` is within 700 ms of the end. `app.css` is 720 ms and `app.map`
// 800 ms before it, but the gaps of 120 and 80 ms are below 150, so they follow `app.js`. The
// `.git` entry claims its two neighbours in the same way.
test.each<[string, TimedChange[], string?]>([
  ["changes at its start and end", [change("a.txt", 1_600), change("b.css", 9_400), change("old.txt", 9_990, "removed")]],
  ["changes in the same burst as those", [change("app.js", 9_400), change("app.css", 9_280), change("app.map", 9_200)]],
  ["changes by Git", [change("a.txt", 5_000), change("b.txt", 5_050, "removed"), change(".git", 5_100)]],
  ["lock files of package managers", [change("package-lock.json", 4_000, "made"), change("site/yarn.lock", 6_000)]],
  ["many files in a row", series(12, 20, 5_000, (n) => `src/${n}.ts`)],
  ["a database that is written repeatedly", [3_000, 4_000, 5_000].map((at) => change("shop.db", at, "changed", false))],
  [
    "files that the command names",
    [change("a.js", 5_000), change("log.txt", 6_000)],
    "sleep 4; prettier --write a.js; sleep 1; date > log.txt; sleep 4",
  ],
])("attributed to the command: %s", (_, changes, text) => {
  expect([...findSingleSaves(changes, command(text ? { command: text } : {}))]).toEqual([]);
});

test("a file that the person saves while a script writes the files that it names is the person's", () => {
  const filled = [3_000, 4_000, 5_000].map((at) => change("shop.db", at, "changed", false));
  // The database write at 4,000 and `notes.txt` at 4,050 form one burst. Repeated writes are
  // marked as the command's only after bursts are joined, so `notes.txt` isn't drawn in.
  expect([...findSingleSaves([...filled, MINE], command(), 'open("shop.db")')]).toEqual(["notes.txt"]);
});

test("a very long command text is processed fast", () => {
  const pages = series(2_000, 4, 2_000, (n) => `site/${n}.html`, "made");
  const began = performance.now();
  expect(findSingleSaves(pages, command(), "print 'say \\\"tea\\\"';\n".repeat(20_000)).size).toBe(0);
  expect(performance.now() - began).toBeLessThan(3_000);
});

test.each([
  ["a folder beside the one that it formats", "src/pages/mine.js", ["src/pages/mine.js"]],
  ["a folder inside the one that it formats", "src/parts/icons/star.js", []],
])("a file that changes in %s while a formatter runs", (_, path, found) => {
  // The extra file at 4,150 falls between the formatted files at 4,100 and 4,210, so both
  // neighbours are in `src/parts/`. A path that begins with that folder isn't aside, which rules
  // out `icons/star.js`.
  const formatted = series(20, 110, 3_000, (n) => `src/parts/${n}.js`);
  expect([...findStraySaves([...formatted, change(path, 4_150)], command())]).toEqual(found);
});

test("a change that a quick computer finds in the same millisecond in which the command started is the command's", () => {
  // `seenBy` equals the command's start, so that comparison must include equality. Otherwise the
  // list would be empty, which means the person.
  const found = { path: "notes.txt", since: 1_000, at: 1_000, unseenAt: 900, seenBy: 1_000 };
  expect(possibleAuthors("/shop", found, [command()])).toHaveLength(1);
});

test("while commands of two tasks are running, a change is attributed to the one that made similar changes", () => {
  const [first, second] = [command(), command({ task: "ses_2", start: 4_000, end: 20_000 })];
  const alone = new Map([[first, series(5, 100, 2_000, (n) => `src/${n}.ts`)]]);
  const whose = (path: string, at: number) =>
    likelyAuthors(change(path, at), [first, second], (writing) => alone.get(writing) ?? []).map(({ task }) => task);
  // Five similar `.ts` changes weigh 10,000 for the first task, while being 100 ms after its start
  // weighs only 1 for the second. For `menu.csv` that 1 decides.
  expect(whose("src/cart.ts", 4_100)).toEqual(["ses_1"]);
  expect(whose("menu.csv", 4_100)).toEqual(["ses_2"]);
  // Nothing decides between the two.
  expect(whose("menu.csv", 7_000)).toEqual(["ses_1", "ses_2"]);
});

// Only the last part of the path is searched, as a whole word: `data.txt` doesn't name `a.txt`,
// and `cd src` doesn't name a file in `src`.
test.each([
  ["src/app.js", "cd src && npm test", false],
  ["src/app.js", "sed -i s/a/b/ src/app.js", true],
  [".env", "mv .env settings.txt", true],
  ["IMG 1.jpg", "rm IMG\\ 1.jpg", true],
  ["a.txt", "cat data.txt", false],
])("%s in %j", (path, text, named) => expect(isNamed(path, text)).toBe(named));

// A name counts only in a step that writes: for `cp`, just the last word is the target. Patterns
// are compared from the end of the path, so `c?.txt` after `cd src` fits `src/c1.txt`. Loop
// variables are replaced first: `page$n.html` becomes `page*.html`, and a lone `$f` becomes the
// loop's list. A variable that no loop sets stays as it is and matches nothing.
test.each([
  ["src/app.js", "npx prettier --write src/app.js && npm test", true],
  ["prices.txt", "printf tea > prices.txt", true],
  ["out/test.log", "npm test | tee -a out/test.log && ls", true],
  ["README.md", "cat README.md > copy.md", false],
  ["menu.csv", "cp old.csv menu.csv", true],
  ["menu.csv", "npm run build && cp menu.csv dist/", false],
  ["menu.csv", "python3 gen.py -i menu.csv", false],
  ["cart.test.js", "node --test cart.test.js", false],
  ["a.txt", "git -C shop checkout -- a.txt", true],
  ["a.txt", "git diff -- '*.txt'; git add *.txt", false],
  ["a.txt", "name=new; touch $name.txt", false],
  // Patterns. In a shell, `*` matches no slash.
  ["c1.txt", "sed -i s/a/b/ ./c*.txt", true],
  ["src/c1.txt", "cd src && rm c?.txt", true],
  ["cats/notes.txt", "sed -i s/a/b/ c*.txt", false],
  ["lib/a.js", "sed -i s/a/b/ src/*.js", false],
  ["a.js", "sed -i s/a/b/ src/*.js", false],
  ["src/a.js", "sed -i s/a/b/ /home/ada/shop/src/*.js", true],
  ["src/parts/menu.ts", 'npx prettier --write "src/**/*.{js,ts}"', true],
  ["src/notes.md", 'npx prettier --write "src/**/*.{js,ts}"', false],
  ["notes.txt", "sed -i s/a/b/ *", false],
  ["c1.txt", "cat c*.txt", false],
  ["lib/a.txt", "find . -name '*.txt' | xargs sed -i s/a/b/", true],
  // Loops.
  ["c1.txt", 'sed -i s/a/b/ run.sh; for f in c*.txt; do sed -i s/a/b/ "$f"; done', true],
  ["notes.txt", 'for f in c*.txt; do sed -i s/a/b/ "$f"; done', false],
  ["c1.txt", 'for f in c*.txt; do cat "$f"; done', false],
  ["b.txt", "for f in a.txt b.txt\ndo\n  date > $f\ndone", true],
  ["my list.txt", 'for file in "my list.txt" b.txt; do rm "$file"; done', true],
  ["page3.html", "for n in $(seq 1 5); do touch page$n.html; done", true],
  ["a.jpg", `for f in *.jpeg; do mv "$f" "\${f%.jpeg}.jpg"; done`, true],
  ["lib/a.js", `for d in src lib; do for f in $d/*.js; do sed -i s/a/b/ \${f}; done; done`, true],
])("%s is changed by %j", (path, text, isChanged) => expect(isToChange(path, text)).toBe(isChanged));
