/*
 * Checks how a changed file is traced to a running command. authorOf narrows the candidates by
 * time, folder and idleness, while the other functions judge only the text of a path and a
 * command. Nothing here touches a disk or starts a process, so times and idleness are passed in as
 * plain values.
 */
import { expect, test } from "vitest";
import { authorOf, isNamed, isToChange, mayRemove, printsInto, type Writing } from "./writing.ts";

/**
 * With `paths` null no writing owns a file outright, and the `session` is what lets an idle answer
 * rule it out.
 */
const command = (more: Partial<Writing> = {}): Writing => ({
  task: "ses_1",
  dir: "/shop",
  start: 1_000,
  end: 9_000,
  paths: null,
  command: "npm run build",
  session: "test",
  ...more,
});

// An idle answer of null excludes nobody, so the name in the command then makes it sure.
test("what changes while a command only waits is not its work, even a file that it names", () => {
  const change = { path: "notes.txt", since: 5_000, at: 5_000, unseenAt: 4_000, seenBy: 9_100 };
  const writer = command({ command: "touch notes.txt; sleep 5" });
  expect(authorOf("/shop", change, [writer], () => true)).toBe(null);
  expect(authorOf("/shop", change, [writer], () => null)).toEqual({ writers: [writer], sure: true });
  // A command in a folder that has nothing to do with this one is nobody's author here.
  expect(authorOf("/shop", change, [command({ dir: "/shop-2" })], () => null)).toBe(null);
});

// Two different tasks alone make `sure` false.
test("while two tasks' commands are at work, what changes may be either's, whatever they name", () => {
  const change = { path: "src/app.js", since: 5_000, at: 5_000, unseenAt: 4_000, seenBy: 9_100 };
  const writers = [command({ command: "node src/app.js" }), command({ task: "ses_2", command: "./format.sh" })];
  expect(authorOf("/shop", change, writers, () => null)).toEqual({ writers, sure: false });
});

// Only the last part of the path counts, as a whole word: "a.txt" inside "data.txt" follows a "t".
test.each([
  ["src/app.js", "cd src && npm test", false],
  ["src/app.js", "sed -i s/a/b/ src/app.js", true],
  [".env", "mv .env settings.txt", true],
  ["IMG 1.jpg", "rm IMG\\ 1.jpg", true],
  ["a.txt", "cat data.txt", false],
  ["notes.txt", "npm test", false],
])("%s in %j", (path, text, named) => expect(isNamed(path, text)).toBe(named));

// `2>&1` yields no target, since "&" can't begin one.
test.each([
  ["test.log", "npm test > test.log 2>&1", true],
  ["out/test.log", "npm test | tee -a out/test.log && ls", true],
  ["README.md", "cat README.md > copy.md", false],
])("what is printed goes into %s: %j", (path, text, goes) => expect(printsInto(path, text)).toBe(goes));

test.each([
  ["dist/a.js", "rm -rf dist; sh build.sh", true],
  ["src/a.js", "rm -rf dist; sh build.sh", false],
  ["pics/a.png", 'for f in pics/*.png; do mv "$f" out; done', true],
  ["notes/a.md", 'for f in pics/*.png; do mv "$f" out; done', false],
  ["old/d.txt", "rm -r ./o*", true],
  ["src/a.js", "rm -f src/*.tmp; sh build.sh", false],
  ["src/a.js", "cd shop && git stash", true],
  ["src/a.js", "git stash; npm test; git stash pop", false],
])("%s may be removed by %j", (path, text, may) => expect(mayRemove(path, text)).toBe(may));

// Each part of a command is judged alone, so the `rm` in the last row says nothing of menu.csv.
test.each([
  ["src/app.js", "sed -i s/a/b/ src/app.js", true],
  ["src/app.js", "npx prettier --write src/app.js && npm test", true],
  ["package.json", "npm install left-pad", true],
  ["prices.txt", "printf tea > prices.txt", true],
  ["menu.csv", "cp old.csv menu.csv", true],
  ["menu.csv", "npm run build && cp menu.csv dist/", false],
  ["menu.csv", "python3 gen.py -i menu.csv", false],
  ["cart.test.js", "node --test cart.test.js", false],
  ["menu.csv", "rm -rf out && python3 gen.py menu.csv 2>&1 | tail -20", false],
])("%s is changed by %j", (path, text, isChanged) => expect(isToChange(path, text)).toBe(isChanged));
