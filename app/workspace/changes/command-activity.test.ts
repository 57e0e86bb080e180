/*
 * Runs real shell commands in a temporary folder and checks which files the tracker puts down to
 * the task and which to somebody else. Each test has two writers at once: a command that carries
 * VELMO_COMMAND in its environment, and a plain shell without it that saves small files meanwhile.
 * The order is the same throughout: begin, toolBegan before the command is spawned, toolEnded once
 * it has exited, finish, and only then list or reject. Where writes cannot be counted for each
 * program, the tests return early and check nothing.
 */
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { countsWrites } from "./command-activity.ts";
import { ChangeTracker } from "./turn-changes.ts";

/**
 * It waits by spinning, not sleeping, so that the command keeps using the processor and does not
 * look idle between its writes. With 80 files it takes at least 200 + 80 * 40 + 200 = 3600 ms.
 */
const FORMATTER = `
  const fs = require("node:fs");
  const wait = (ms) => { for (const end = Date.now() + ms; Date.now() < end; ); };
  wait(200);
  for (const name of fs.readdirSync("src")) {
    const text = fs.readFileSync("src/" + name, "utf8");
    wait(40);
    fs.writeFileSync("src/" + name, text.replaceAll('"', "'"));
    console.log(name, "40ms");
  }
  wait(200);`;

/** Somebody's own program beside the agent's commands. */
function openProgram(dir: string) {
  // One shell stays open and reads its commands from stdin. printf is built into bash, so the
  // shell itself does the writing and no new process appears for a save.
  const shell = spawn("bash", { cwd: dir, stdio: ["pipe", "ignore", "ignore"] });
  return { save: (name: string) => shell.stdin.write(`printf mine > ${name}\n`), close: () => shell.stdin.end() };
}

test("what other programs saved while a formatter ran for some seconds stays, and all that it did can be undone", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-format-"));
  if (!(await countsWrites(base))) return;
  const dir = join(base, "shop");
  for (const folder of ["shop", "shop/src", "trash"]) mkdirSync(join(base, folder));
  // The files grow from 15 bytes (n = 0) to 791 lines or 11865 bytes (n = 79), so both tiny and
  // larger writes have to be recognised.
  for (let n = 0; n < 80; n++) writeFileSync(join(dir, `src/${n}.js`), 'const a = "b";\n'.repeat(1 + n * 10));
  const before = readdirSync(join(dir, "src")).map((name) => readFileSync(join(dir, "src", name), "utf8"));
  const tracker = new ChangeTracker(join(base, "state"), {
    trash: async (item) => renameSync(item, join(base, "trash", basename(item))),
  });
  await tracker.begin("ses_1", dir);
  const command = 'node -e "$FORMATTER"';
  const program = openProgram(dir);
  // The session is the value that VELMO_COMMAND gets below; that is how the processes are matched
  // to this call.
  tracker.toolBegan({ id: "1", task: "ses_1", dir, start: Date.now(), paths: null, command, session: "test" });
  const child = spawn("bash", ["-c", command], { cwd: dir, env: { ...process.env, FORMATTER, VELMO_COMMAND: "test" } });
  // Listened for at once, since an exit during the pauses below would otherwise be missed.
  const ended = new Promise((resolve) => child.once("exit", resolve));
  // The saves come about 400, 1400 and 2400 ms after the start, all while the formatter is still
  // at work.
  for (const name of ["early.txt", "notes.txt", "later.txt"]) {
    await pause(name === "early.txt" ? 400 : 1_000);
    program.save(name);
  }
  await ended;
  program.close();
  await tracker.toolEnded("1", Date.now());
  await tracker.finish("ses_1");

  const left = (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok).map(({ path }) => path);
  expect(left).toEqual(expect.arrayContaining(["early.txt", "notes.txt", "later.txt"]));
  // A formatted file may be left in doubt and refused at first, but must be undone once it is
  // named expressly.
  const own = left.filter((path) => path.startsWith("src/"));
  expect((await tracker.reject("ses_1", dir, own)).filter(({ ok }) => !ok)).toEqual([]);
  const now = readdirSync(join(dir, "src")).map((name) => readFileSync(join(dir, "src", name), "utf8"));
  expect([now, left.length - own.length]).toEqual([before, 3]);
  await tracker.settled();
}, 30_000);

test("what one of a command's programs does between the others is the task's, and what somebody saves then is not", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-between-"));
  if (!(await countsWrites(base))) return;
  const dir = join(base, "shop");
  for (const folder of ["shop", "shop/old"]) mkdirSync(join(base, folder));
  for (const name of ["a.js", "b.css", "c.md", "old/d.txt", "e.csv"]) writeFileSync(join(dir, name), "mine\n".repeat(500));
  await pause(100);
  const tracker = new ChangeTracker(join(base, "state"));
  await tracker.begin("ses_1", dir);
  // The shell fills in $1, the milliseconds to spin. The steps change three files, remove one,
  // rename one and make one.
  const command = `work() { node -e "for (const end = Date.now() + $1; Date.now() < end; );"; }
    work 1200 && sed -i s/m/n/ *.js *.css *.md && work 1200 && rm -r o* && mv e.* f.csv && echo new > page.html && work 2000`;
  const program = openProgram(dir);
  tracker.toolBegan({ id: "1", task: "ses_1", dir, start: Date.now(), paths: null, command, session: "test" });
  const child = spawn("bash", ["-c", command], { cwd: dir, env: { ...process.env, VELMO_COMMAND: "test" } });
  const ended = new Promise((resolve) => child.once("exit", resolve));
  // Once the page is there only the last 2000 ms of spinning remain, so the letter is saved while
  // the command is busy but writes nothing.
  while (!readdirSync(dir).includes("page.html")) await pause(50);
  await pause(700);
  program.save("letter.txt");
  await ended;
  program.close();
  await tracker.toolEnded("1", Date.now());
  await tracker.finish("ses_1");
  const { changes } = await tracker.list("ses_1", dir);
  const shared = changes.filter((change) => change.shared).map(({ path }) => path);
  expect(shared).toContain("letter.txt");
  // What other programs on this computer write at the same moments leaves files in doubt, but not what was removed and renamed.
  expect(shared).not.toEqual(expect.arrayContaining([expect.stringMatching(/^old|^f\.csv/)]));
  // Three edited files, old/d.txt, the renamed f.csv as a single change, page.html and letter.txt.
  expect(changes).toHaveLength(7);
  await tracker.settled();
}, 30_000);

test("what other programs save while a command writes elsewhere is not its work", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-elsewhere-"));
  if (!(await countsWrites(base))) return;
  const dir = join(base, "shop");
  mkdirSync(dir);
  const tracker = new ChangeTracker(join(base, "state"));
  await tracker.begin("ses_1", dir);
  // Writes to the parent of the watched folder for at least 40 * 0.1 = 4 seconds, so both saves,
  // at about 1.5 and 3 seconds, fall among its writes.
  const command = "for n in $(seq 40); do head -c 300000 /dev/zero > ../big; sleep 0.1; done";
  const program = openProgram(dir);
  tracker.toolBegan({ id: "1", task: "ses_1", dir, start: Date.now(), paths: null, command, session: "test" });
  const child = spawn("bash", ["-c", command], { cwd: dir, env: { ...process.env, VELMO_COMMAND: "test" } });
  const ended = new Promise((resolve) => child.once("exit", resolve));
  for (const name of ["letter.txt", "recipe.txt"]) {
    await pause(1_500);
    program.save(name);
  }
  await ended;
  program.close();
  await tracker.toolEnded("1", Date.now());
  await tracker.finish("ses_1");
  const { changes } = await tracker.list("ses_1", dir);
  expect(changes.filter(({ shared }) => !shared)).toEqual([]);
  await tracker.settled();
}, 30_000);
