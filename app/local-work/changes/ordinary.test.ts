/** Everyday work of agents. One click must undo each, while the person and other programs continue to save files. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { base, tracker } from "./fixture.ts";

/**
 * A shell command that stands for a task's work, and what happens around it. Without `branch` or
 * `commits`, one reject has to take back the command's changes to the compared files, while the
 * saves in `mine` stay.
 */
type Situation = {
  /**
   * Run by `bash -c` in the situation's own folder, and also given to the tracker as text before
   * it starts.
   */
  command: string;
  /** Files that the person saves, with the delay in ms after the command's start. */
  mine?: Record<string, number>;
  /** The task switches to this branch, which stays with its files. */
  branch?: string;
  /** The task's commit stays, too. */
  commits?: boolean;
};
/**
 * The shell leaves code in single quotes alone, so the code itself must not contain any.
 */
const node = (code: string) => `node -e '${code}'`;
/**
 * Nothing ever wakes this fresh buffer, so the wait ends by its timeout. It blocks the script,
 * which therefore needs no promises between its writes.
 */
const wait = "const wait = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);";
/**
 * `node -e` offers `fs` without a `require`. The names are read once at the start, and `work` can
 * use both `name` and `file`.
 */
const eachFile = (work: string) =>
  node(`${wait} for (const name of fs.readdirSync("src")) { const file = "src/" + name; ${work} }`);
/** A script in each folder, which needs some time for each file that it creates. */
const REPORT = `const fs = require("node:fs");
${wait}
const home = fs.readFileSync("pages/home.js");
wait(900);
fs.mkdirSync("charts");
for (let n = 0; n < 3; n++) {
  fs.writeFileSync("charts/" + n + ".png", Buffer.alloc(500));
  wait(900);
}
fs.writeFileSync("shop.db", Buffer.alloc(500));
wait(900);
for (const name of ["prices"]) fs.writeFileSync("data/" + name + ".csv", "clean");
wait(900);
fs.writeFileSync("report.html", "new");
wait(900);
`;

/**
 * The delays put the saves in the midst of the work. `REPORT`, for example, writes at about 900,
 * 1800, 2700 and 3600 ms after its start, and the saves at 1300, 2200 and 3100 ms fall between
 * these.
 */
const SITUATIONS: Record<string, Situation> = {
  "a script cleans data, draws charts and writes a report": {
    command: "node report.js",
    mine: { "pages/home.js": 1_300, "letter.txt": 2_200, "report.js": 3_100 },
  },
  "a script is removed after its work": { command: "node once.js && rm once.js", mine: { "letter.txt": 2_200 } },
  "a script of the project runs": { command: "npm run report", mine: { "letter.txt": 2_200 } },
  "the same, by make": { command: "make report", mine: { "letter.txt": 2_200 } },
  "a formatter works for seconds": {
    command: eachFile(`wait(100); fs.appendFileSync(file, ";\\n");`),
    mine: { "notes.md": 1_500, "pages/home.js": 2_000 },
  },
  "a formatter goes through all folders": {
    command: node(`${wait} const files = fs.readdirSync("src").map((name) => "src/" + name);
      for (const file of ["index.js", "bin/cli.js", ...files, "tests/a.js", "vite.config.js", "web/a.js", "web/b.js"]) {
        wait(80);
        fs.writeFileSync(file, "formatted");
      }`),
    mine: { "pages/home.js": 2_000 },
  },
  "a generator makes pages": {
    command: `sleep 1; ${node(`fs.mkdirSync("site"); for (let n = 0; n < 61; n++) fs.writeFileSync("site/" + n + ".html", "new");`)}; sleep 1`,
  },
  "a site is built twice": {
    command:
      "mkdir -p public; for n in 1 2; do date > public/index.html; date > public/app.css; date > public/app.js; sleep 0.3; done",
  },
  "a database is filled": {
    command: node(`${wait} for (let n = 0; n < 6; n++) { wait(500); fs.appendFileSync("shop.db", Buffer.alloc(500)); }`),
    mine: { "notes.md": 1_600 },
  },
  "the branch is switched between two waits": {
    command: "sleep 1; git checkout -q work && sleep 1",
    branch: "work",
  },
  "the work is committed": {
    command: "echo new > src/1.js && git -c user.name=a -c user.email=a@b.c commit -qam mine",
    commits: true,
  },
  "something is installed": {
    command: `npm pkg set dependencies.left-pad=1 && mkdir -p node_modules/left-pad && echo {} > package-lock.json`,
  },
  "a picture is replaced": { command: "sleep 1; head -c 999 /dev/zero > photo.png; sleep 0.5" },
  "a folder is renamed, and worked in": { command: "mv src source && echo new > source/1.js && mv source/2.js source/two.js" },
  "files are deleted, with their secrets": { command: "rm -r .env notes.md photo.png src" },
  "a linter mends twelve files between two waits": {
    command: `sleep 2; ${eachFile(`if (name.length === 4) fs.writeFileSync(file, "mended");`)}; sleep 4`,
    mine: { "src/cart.test.js": 1_000, "letter.txt": 4_500 },
  },
};

test("one click undoes everything of the task and preserves everything of the person", async () => {
  // Maps relative paths to contents, without what lies in `.git` or `node_modules`; the `\b` still
  // lets a folder like `.github` through. Folders have no entry of their own. As `latin1`, each
  // byte becomes one character, so binary files compare exactly too.
  const contents = (dir: string) =>
    Object.fromEntries(
      readdirSync(dir, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !/\/(?:\.git|node_modules)\b/.test(`${entry.parentPath}/`))
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((file) => [relative(dir, file), readFileSync(file, "latin1")]),
    );
  // Asynchronous, because the other situations and the timed saves have to go on while a command
  // works.
  const run = async (dir: string, command: string) => once(spawn("bash", ["-c", command], { cwd: dir, stdio: "ignore" }), "exit");

  // Lives through one situation from its first files to the undo. Session and folder are numbered
  // by `at`, which keeps the situations apart although they run at the same time with one tracker.
  async function live([name, { command, mine = {}, branch, commits }]: [string, Situation], at: number) {
    const [task, dir] = [`ses_${at}`, join(base, `${at}`)];
    const write = (path: string, content: string | Buffer) => {
      mkdirSync(dirname(join(dir, path)), { recursive: true });
      writeFileSync(join(dir, path), content);
    };
    // `once.js` and `report.js` hold the same script; one is deleted after its run, the other is
    // also reached through npm and make. The tab in the Makefile is needed, as make takes only
    // such a line for a recipe.
    const files = {
      ".env": "KEY=1",
      "notes.md": "old",
      Makefile: "report:\n\tnode report.js",
      "package.json": JSON.stringify({ scripts: { report: "node report.js" } }),
      "data/prices.csv": "tea;2",
      "once.js": REPORT,
      "report.js": REPORT,
      "src/cart.test.js": "old",
    };
    const others = ["index.js", "bin/cli.js", "pages/home.js", "tests/a.js", "vite.config.js", "web/a.js", "web/b.js"];
    for (const path of others) write(path, "old");
    for (const [path, content] of Object.entries(files)) write(path, content);
    // The zero byte makes these binary, unlike the texts above.
    for (const path of ["photo.png", "shop.db"]) write(path, Buffer.from(`${path}\0`));
    for (let n = 0; n < 40; n++) write(`src/${n}.js`, `const a${n} = 1`);
    let before = contents(dir);
    // `work` differs from `main` by a changed `src/1.js` and a missing `src/2.js`, so switching to
    // it changes files that the undo must leave as the branch has them.
    if (branch || commits) {
      const git = "git -c user.name=a -c user.email=a@b.c";
      const commit = `${git} add . && ${git} commit -qm`;
      await run(
        dir,
        `git init -qb main && ${commit} a && git checkout -qb work && echo new > src/1.js && rm src/2.js && ${commit} b`,
      );
      // The switch outlasts the undo, so the expected state is read while `work` is still checked
      // out. The task itself starts on `main`.
      if (branch) before = contents(dir);
      await run(dir, "git checkout -q main");
    }

    await tracker.begin(task, dir);
    // Has to be done before the command runs, which may delete or overwrite the only copy of a
    // file.
    await tracker.keepFirst(task, { command });
    // Each task makes a single call here, so the task's id also serves as the call's, and
    // `toolEnded` gets the same one.
    tracker.toolBegan({ id: task, task, dir, start: Date.now(), paths: null, command });
    // Not awaited yet, so the delays in `mine` count from about the command's start.
    const over = run(dir, command);
    // Builds on the content from before the task, not on what the file holds by now:
    // `pages/home.js` becomes `old\nmine`, and the new `letter.txt` becomes `\nmine`.
    const saved = (path: string) => `${before[path] ?? ""}\nmine`;
    const saves = Object.entries(mine).map(async ([path, after]) => {
      await pause(after);
      write(path, saved(path));
    });
    await Promise.all([over, ...saves]);
    await tracker.toolEnded(task, Date.now());
    await tracker.finish(task);
    // Read before the reject, because the test also checks what was listed while the work was
    // still there.
    const { changes, branch: switched, committed } = await tracker.list(task, dir);
    await tracker.reject(task, dir, null);
    // The saves come last in the spread, so they take the place of the old contents under the same
    // path.
    const expected: Record<string, string> = {
      ...before,
      ...Object.fromEntries(Object.keys(mine).map((path) => [path, saved(path)])),
    };
    const left = contents(dir);
    // Goes through the paths of both sides, so it finds a file that is missing as well as one that
    // was left over: either is `undefined` on one side.
    const wrong = [...new Set([...Object.keys(expected), ...Object.keys(left)])].filter((path) => left[path] !== expected[path]);
    return { name, wrong, isListed: changes.length > 0, branch: switched?.to, committed };
  }
  // All situations run side by side, so the test takes about as long as the slowest one, not as
  // long as their sum.
  const lived = await Promise.all(Object.entries(SITUATIONS).map(live));
  // A mere switch of branch must list no changes. `toEqual` treats an undefined property like a
  // missing one, so situations without `branch` or `commits` need no values for them.
  expect(lived).toEqual(
    Object.entries(SITUATIONS).map(([name, { branch, commits: committed }]) => ({
      name,
      wrong: [],
      isListed: !branch,
      branch,
      committed,
    })),
  );
}, 60_000);
