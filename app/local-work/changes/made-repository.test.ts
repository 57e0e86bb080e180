/*
 * Runs real Git in the fixture's folder and checks when `.git` leaves together with a task's
 * undone work and when it stays. The tests let a task work, in a turn or step by step, then reject
 * everything by passing `null` as the paths, and look at what lies on the disk. A restore has
 * something to bring back only after such a reject.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { dir, everything, put, restart, text, tool, tracker, trashed, turn } from "./fixture.ts";

/**
 * Name and email come with the call, so a commit needs no identity in the machine's settings. A
 * failing command throws, which fails the test.
 */
const git = (...words: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", ...words], { cwd: dir, encoding: "utf8" });
/**
 * The file's name is also its content and the commit's message, so the same word is expected from
 * `text` and from `git log`.
 */
const commit = (file: string) => {
  put(file, file);
  git("add", ".");
  git("commit", "-qm", file);
};

test("a repository that a task made goes and comes back with its work, and stays once somebody else commits there", async () => {
  await turn(() => {
    git("init", "-qb", "main");
    commit("task.txt");
  });
  expect((await tracker.list("ses_1", dir)).committed).toBeUndefined();
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toEqual({});
  restart();
  await tracker.restore("ses_1", dir);
  expect([text("task.txt"), git("log", "--format=%s")]).toEqual(["task.txt", "task.txt\n"]);

  // This commit moves the branch past the one noted for the task, so `putAway` returns before its
  // rename: `task.txt` goes, but both commits stay in the history.
  commit("mine.txt");
  await tracker.reject("ses_1", dir, null);
  expect([existsSync(join(dir, "task.txt")), git("log", "--format=%s")]).toEqual([false, "mine.txt\ntask.txt\n"]);
});

test("a repository that was there before stays, also where a task found it on no branch", async () => {
  git("init", "-qb", "main");
  commit("mine.txt");
  // HEAD now names no branch, so the switch to `main` within the turn must not pass for a new
  // repository.
  git("checkout", "-q", "--detach");
  await turn(() => {
    git("checkout", "-q", "main");
    put("task.txt", "new");
  });
  await tracker.reject("ses_1", dir, null);
  expect([existsSync(join(dir, "task.txt")), existsSync(join(dir, ".git"))]).toEqual([false, true]);
});

test("a repository that the person makes while a task's command works is the person's", async () => {
  await tracker.begin("ses_1", dir);
  await tool(
    async () => {
      put("task.txt", "new");
      // The command is still at work here; `byPerson` is what makes the new `.git` the person's,
      // while `task.txt` is undone as the task's.
      await tracker.byPerson(dir, [".git"], async () => git("init", "-q"));
    },
    { command: "npm run build" },
  );
  await tracker.finish("ses_1");
  await tracker.reject("ses_1", dir, null);
  expect([existsSync(join(dir, "task.txt")), existsSync(join(dir, ".git"))]).toEqual([false, true]);
});

test("a repository whose first work was accepted stays when later work is undone", async () => {
  await turn(() => {
    git("init", "-qb", "main");
    commit("task.txt");
  });
  // With accepted work, `goesAlong` is false, so the later reject only turns `new` back into
  // `task.txt`.
  await tracker.accept("ses_1", dir, null);
  await turn(() => put("task.txt", "new"));
  await tracker.reject("ses_1", dir, null);
  expect([text("task.txt"), existsSync(join(dir, ".git"))]).toEqual(["task.txt", true]);
});

test("what nobody brings back of it is in the trash once the task is deleted", async () => {
  await turn(() => {
    git("init", "-q");
    put("task.txt", "new");
  });
  await tracker.reject("ses_1", dir, null);
  // A restore could still have fetched the repository until now, so forgetting the task has to
  // hand it to the trash.
  await tracker.forget("ses_1");
  expect([everything(), trashed()]).toEqual([{}, expect.arrayContaining(["repository.git"])]);
});
