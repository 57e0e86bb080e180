/*
 * Runs real Git commands as a task's tool calls and checks which changes are attributed to the
 * task and what an undo leaves in place. The project, a colleague's clone `theirs` and the bare
 * `hub.git` lie side by side in the temporary folder, and the project hasn't fetched the
 * colleague's commit when a test starts. Most tests pass their commands to `undoAfter`, which runs
 * them as one turn, and compare the folder with the expected state, often through `expectTheirs`.
 * Steps of the person go through `run` outside a tool call, so the tracker isn't told about them.
 */
import { execFile, execFileSync } from "node:child_process";
import { existsSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { beforeEach, expect, test } from "vitest";
import { base, dir, listed, put, restart, text, tool, tracker } from "./fixture.ts";

/**
 * The zero byte makes Git treat the file as binary, so it is replaced as a whole and never merged
 * line by line.
 */
const LOGO = Buffer.from("logo\0");
const who = { GIT_AUTHOR_NAME: "a", GIT_AUTHOR_EMAIL: "a@b.c", GIT_COMMITTER_NAME: "a", GIT_COMMITTER_EMAIL: "a@b.c" };
/**
 * Passes the identity to every command, so that commits work on a computer where Git has no user
 * configured.
 */
const env = { ...process.env, ...who };
/**
 * Blocks until the command ends, and throws if it fails. `work` rejects in the same case, so
 * commands that are expected to end in a conflict need `|| true`.
 */
const run = (command: string, cwd = dir) => execFileSync("bash", ["-c", command], { cwd, encoding: "utf8", env });
/** Runs a command in the background, so that the tracker can scan the folder meanwhile. */
const work = (command: string) => promisify(execFile)("bash", ["-c", command], { cwd: dir, env });
const status = () => run("git status --porcelain");
const numbered = (words: Record<number, string> = {}) =>
  Array.from({ length: 9 }, (_, line) => `${words[line] ?? `line ${line}`}\n`).join("");

/** A colleague has pushed a new page, an image and a changed style sheet, and has removed an old page. */
beforeEach(() => {
  put("index.html", "<h1>Old</h1>\n");
  put("site.css", numbered());
  put("old/page.html", "old");
  put("logo.png", LOGO);
  // The upstream branch lets a plain `git pull` work. The conflict style is fixed because some
  // tests resolve conflicts by deleting the marker lines: another style would add the common
  // ancestor's lines, which would then stay in the file.
  run(`git init -qb main && git add . && git commit -qm begun && git clone -q . ../theirs && git clone -q --bare . ../hub.git
    git remote add origin "$PWD/../hub.git" && git fetch -q && git branch -qu origin/main && git config merge.conflictStyle merge`);
  // Like Git LFS: the repository contains a short pointer in place of a large file.
  writeFileSync(join(base, "pointer"), "version https://git-lfs.github.com/spec/v1\noid sha256:0\nsize 1000\n");
  // Checking out film.mp4 yields 1,000 zero bytes whatever Git has stored, and adding it yields
  // the pointer again. So the file on disk differs from the stored one, and `git status` still
  // reports no change.
  run(`git config filter.lfs.smudge 'cat > /dev/null; head -c 1000 /dev/zero'
    git config filter.lfs.clean 'cat > /dev/null; cat "${base}/pointer"'`);
  const theirs = join(base, "theirs");
  writeFileSync(join(theirs, "site.css"), numbered({ 1: "theirs" }));
  writeFileSync(join(theirs, "logo.png"), Buffer.from("another logo\0"));
  // The pointer itself is committed here, since the filter commands are configured in the project
  // and not in this clone.
  run(
    `cp ../pointer film.mp4 && echo '*.mp4 filter=lfs' > .gitattributes
    mkdir new && echo team > new/team.html && git rm -q old/page.html && git add . && git commit -qm theirs
    git push -q ../hub.git main`,
    theirs,
  );
});

/**
 * Runs each command as a separate tool call of one turn, then undoes everything. The returned
 * paths are listed before the undo, so they also include files that the undo decides to preserve.
 */
async function undoAfter(...commands: string[]) {
  await tracker.begin("ses_1", dir);
  for (const command of commands) await tool(() => work(command), { command });
  await tracker.finish("ses_1");
  const { changes } = await tracker.list("ses_1", dir);
  await tracker.reject("ses_1", dir, null);
  return changes.map(({ path }) => path);
}
const EDIT = "sed -i s/Old/New/ index.html";

/**
 * Each row has a name, the commands, and the paths that must be attributed to the task. In the row
 * with the discarded edit the list is empty, because nothing of the task is left when the turn
 * ends.
 */
const PULLS: [string, string[], string[]][] = [
  ["a pull, then an edit", ["git pull -q --ff-only", EDIT], ["index.html"]],
  ["both in one command", [`git pull -q --ff-only && ${EDIT}`], ["index.html"]],
  ["an edit of what was pulled", ["git pull -q --ff-only && sed -i s/theirs/mine/ site.css"], ["site.css"]],
  ["a reset to their commit", ["git fetch -q && git reset -q --hard origin/main", EDIT], ["index.html"]],
  ["another branch", ["git fetch -q && git checkout -q -b work origin/main", EDIT], ["index.html"]],
  ["a rebase", ["git commit -q --allow-empty -m mine && git pull -q --rebase", EDIT], ["index.html"]],
  ["an edit that was discarded for the pull", ["echo x > site.css", "git checkout -q . && git pull -q"], []],
  ["work stashed for the pull", ["sed -i '8s/.*/mine/' site.css", "git stash -q; git pull -q; git stash pop -q"], ["site.css"]],
];
/**
 * The empty status shows that the undo left no change of the task behind and took away nothing
 * that is committed. `at` is empty or ends with a slash. The length of 1,000 tells the video from
 * its much shorter pointer.
 */
function expectTheirs(at = "", css = numbered({ 1: "theirs" })) {
  const old = existsSync(join(dir, at, "old"));
  expect([text(`${at}new/team.html`), text(`${at}logo.png`), old]).toEqual(["team\n", "another logo\0", false]);
  expect(text(`${at}film.mp4`)).toHaveLength(1_000);
  expect([text(`${at}site.css`), run("git status --porcelain", join(dir, at))]).toEqual([css, ""]);
}

test.each(PULLS)("an undo preserves what Git brought from others: %s", async (_, commands, own) => {
  expect(await undoAfter(...commands)).toEqual(own);
  expectTheirs();
});

test.each(PULLS)("the same in a subfolder, while Git prunes its log: %s", async (_, commands, own) => {
  // A folder can't be moved into itself, so the project takes a detour through a sibling folder.
  renameSync(dir, join(base, "shop"));
  mkdirSync(dir);
  renameSync(join(base, "shop"), join(dir, "shop"));
  // Backdates the entries in the log of HEAD, so that the `git gc` before each command drops them
  // as expired. A repository in the reftable format has no such text file to edit.
  run("test -e shop/.git/reftable || sed -i 's/> [0-9]* +0000/> 1600000000 +0000/' shop/.git/logs/HEAD");
  // Every command starts in a new shell in the outer folder, so each one has to change the folder
  // again.
  const tidied = commands.map((command) => `cd shop; git gc -q; ${command}`);
  expect(await undoAfter(...tidied)).toEqual(own.map((path) => `shop/${path}`));
  expectTheirs("shop/");
});

/**
 * With `-c`, the settings apply before the files are checked out, so the clone writes the large
 * video at once and not the pointer.
 */
const CLONE = (at: string) =>
  `git clone -q ../hub.git ./${at} -c filter.lfs.smudge='cat > /dev/null; head -c 1000 /dev/zero' -c filter.lfs.clean='cat > /dev/null; cat "${base}/pointer"'`;
test.each([
  ["a clone", "", CLONE],
  ["a clone in a folder", "other/", CLONE],
  ["a second work tree", "other/", () => "git fetch -q && git worktree add -q other origin/main"],
])("an undo preserves what %s brought, and affects only later work", async (_, at, command) => {
  // Git clones only into an empty folder. The files are removed before the turn begins, so their
  // removal isn't the task's.
  if (at === "") run("rm -rf * .git*");
  expect(await undoAfter(command(at), `cd ./${at}; ${EDIT}`)).toEqual([`${at}index.html`]);
  expectTheirs(at);
});

test.each(["git pull -q --no-rebase --no-edit", "git fetch -q && git rebase -q --exec 'sleep 1.5' origin/main"])(
  "changes that Git makes slowly to the person's own commits belong to no task either: %s",
  async (slowly) => {
    // The merge waits three seconds in this hook. The rebase pauses through `--exec` instead,
    // after each of the two commits that it replays.
    run("printf '#!/bin/sh\\nsleep 3' > .git/hooks/pre-merge-commit; chmod +x .git/hooks/*");
    run("sed -i '8s/.*/ours/' site.css && git commit -qam ours && echo ours > ours.txt && git add . && git commit -qm more");
    expect(await undoAfter(`${slowly} && ${EDIT}`)).toEqual(["index.html"]);
    expectTheirs("", numbered({ 1: "theirs", 7: "ours" }));
  },
);

test("pulled files that the same command moved or removed stay in the project", async () => {
  await undoAfter("git pull -q && mv new fresh && rm site.css && mv film.mp4 movie.mp4");
  expect([text("new/team.html"), text("site.css")]).toEqual(["team\n", numbered({ 1: "theirs" })]);
  // Git has only this version of the video, under either name.
  expect([run("cat *.mp4 | wc -c").trim(), existsSync(join(dir, "fresh"))]).toEqual(["1000", false]);
});

test("an undo preserves a merge that the task resolves, reports it, and the next commit loses nothing of the other side", async () => {
  run("sed -i '2s/.*/ours/' site.css && git commit -qam ours");
  const merge = "git pull -q --no-rebase || true";
  const settle = "sed -i '/^[<=>]\\{7\\}/d' site.css && git add site.css";
  expect(await undoAfter(merge, EDIT, settle)).toEqual(["index.html", "site.css"]);
  expect([text("new/team.html"), text("index.html"), existsSync(join(dir, "old"))]).toEqual(["team\n", "<h1>Old</h1>\n", false]);
  expect(text("site.css")).toBe(numbered({ 1: "ours\ntheirs" }));
  const { changes } = await tracker.list("ses_1", dir);
  expect(changes).toMatchObject([{ path: "site.css", kept: true, brought: true, additions: 1, deletions: 0 }]);

  // After the merge is committed, an undo affects only later changes.
  const later = "sed -i '9s/.*/mine/' site.css";
  expect(await undoAfter("git commit -qm merged", later)).toEqual(["site.css"]);
  expect([text("site.css"), status()]).toEqual([numbered({ 1: "ours\ntheirs" }), ""]);
});

test("pulled files are recognised after a crash, too", async () => {
  await tracker.begin("ses_1", dir);
  await new Promise<void>((begin) => {
    // Signals that the tool call has begun, then never finishes, so `toolEnded` isn't called, as
    // in a crash. For the same reason the call below must not be awaited.
    const untilCrash = () => {
      begin();
      return new Promise(() => {});
    };
    void tool(untilCrash, { command: "git pull -q" });
  });
  await tracker.settled();
  await work(`git pull -q; ${EDIT}`);
  // The new tracker uses the same backup folder, so it has to tell the pulled files from the edit
  // by what was stored there and by the project itself.
  restart();
  expect(await listed()).toEqual(["modified index.html"]);
});

test("an aborted merge leaves nothing to undo", async () => {
  run("sed -i '2s/.*/ours/' site.css && git commit -qam ours");
  expect(await undoAfter("git pull -q --no-rebase || true", "git merge --abort")).toEqual([]);
  expect([existsSync(join(dir, "new/team.html")), status()]).toEqual([false, ""]);
});

test("only what a command itself commits before and after a pull is attributed to the task", async () => {
  const commit = "git commit -qam mine";
  const command = `${EDIT} && ${commit} && git pull -q --rebase && sed -i s/theirs/mine/ site.css && ${commit}`;
  expect(await undoAfter(command)).toEqual(["index.html", "site.css"]);
  expect([text("index.html"), text("new/team.html")]).toEqual(["<h1>Old</h1>\n", "team\n"]);
  expect(text("site.css")).toBe(numbered({ 1: "theirs" }));
});

test("files that a task committed on a branch and merged are attributed to the task", async () => {
  // The commit of more.txt on `main` makes the two branches diverge. Without it, the merge would
  // only move `main` forward and create no merge commit.
  const onBranch = `git checkout -qb work && ${EDIT} && git commit -qam mine && git checkout -q main`;
  expect(
    await undoAfter(`${onBranch} && echo x > more.txt && git add . && git commit -qm more && git merge -q --no-edit work`),
  ).toEqual(["index.html", "more.txt"]);
  expect([text("index.html"), existsSync(join(dir, "more.txt"))]).toEqual(["<h1>Old</h1>\n", false]);
});

test.each(["HEAD~1", "origin/main"])("an undo restores earlier commits that a reset to %s removed", async (commit) => {
  run("echo ours > index.html && echo ours > more.txt && git add . && git commit -qm ours");
  expect(await undoAfter(`git fetch -q && git reset -q --hard ${commit}`)).toEqual(["index.html", "more.txt"]);
  expect([text("index.html"), text("more.txt")]).toEqual(["ours\n", "ours\n"]);
});

const MINE = "sed -i '8s/.*/mine/' site.css";
const COMMIT = "git commit -qam mine";
test.each([
  ["in one command, with a rebase", [`${MINE} && ${COMMIT} && git pull -q --rebase && git push -q`]],
  ["in one command, with a merge", [`${MINE} && ${COMMIT} && git pull -q --no-rebase --no-edit && git push -q`]],
  ["step by step", [MINE, COMMIT, "git pull -q --rebase"]],
  [
    "from a branch",
    ["git checkout -qb work", MINE, COMMIT, "git checkout -q main", "git pull -q", "git merge -q --no-edit work"],
  ],
])("if Git merged others' work with the task's, an undo removes only the task's: %s", async (_, commands) => {
  expect(await undoAfter(...commands)).toEqual(["site.css"]);
  expect(text("site.css")).toBe(numbered({ 1: "theirs" }));
});

test("while Git slowly replaces a file, the file doesn't count as deleted by the task", async () => {
  // Both the checkout of `main` and the merge rewrite site.css through this filter, which leaves
  // 1.5 seconds in which a scan can find the file missing. The attributes are in `.git`, so the
  // project gets no extra file.
  run(`git config filter.slow.smudge 'sleep 1.5; cat' && git config filter.slow.clean cat
    echo 'site.css filter=slow' > .git/info/attributes`);
  const commands = ["git checkout -qb work", MINE, COMMIT, "git checkout -q main", "git merge -q --no-edit work"];
  expect(await undoAfter(...commands)).toEqual(["site.css"]);
  expect(text("site.css")).toBe(numbered());
});

test.each([
  ["a command that uses Git", `${COMMIT} && sleep 5`],
  ["a slow commit hook", `printf '#!/bin/sh\nsleep 5' > .git/hooks/pre-commit; chmod +x .git/hooks/*; ${COMMIT}`],
])("an undo preserves what the person saves during %s", async (_, slowly) => {
  // Not awaited yet, because the person's saves below have to happen while the command is still in
  // its five seconds of sleep.
  const undone = undoAfter(`${MINE}; ${slowly}; echo new > index.html`);
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  put("site.css", text("site.css").replace("line 1", "ours"));
  put("index.html", "ours");
  expect(await undone).toEqual(["index.html", "site.css"]);
  expect(text("site.css")).toBe(numbered({ 1: "ours", 7: "mine" }));
  // The command overwrote this file.
  expect(run("cat ../trash/*/index.html")).toBe("ours");
});

// A row is spread over the parameters, so the second one arrives as three commands and becomes
// three tool calls.
test.each([["git pull -q --rebase --autostash 2>&1"], ["git stash -q", "git pull -q", "git stash pop -q"]])(
  "an undo preserves the person's uncommitted work after others' work was merged into it: %s",
  async (...commands) => {
    put("site.css", numbered({ 7: "ours" }));
    expect(await undoAfter(...commands)).toEqual([]);
    expect(text("site.css")).toBe(numbered({ 1: "theirs", 7: "ours" }));
  },
);

test("if the two can't be separated, “undo all” preserves the file and gives the reason", async () => {
  put("site.css", numbered({ 1: "ours" }));
  // A stash that conflicts isn't dropped by `pop`, and the file stays marked as unmerged, so both
  // are cleaned up here. The pulled side comes first in such a conflict, hence `theirs` before
  // `ours`.
  const settle = "sed -i '/^[<=>]\\{7\\}/d' site.css && git reset -q && git stash drop -q";
  expect(await undoAfter("git stash -q", "git pull -q", "git stash pop -q || true", settle)).toEqual(["site.css"]);
  expect(text("site.css")).toBe(numbered({ 1: "theirs\nours" }));
  restart();
  const { changes } = await tracker.list("ses_1", dir);
  expect(changes).toMatchObject([{ path: "site.css", kept: true, brought: true }]);

  // Naming the file and passing `true` undoes it nevertheless. That restores the person's text
  // from before the task, without the pulled line.
  await tracker.reject("ses_1", dir, ["site.css"], true);
  expect(text("site.css")).toBe(numbered({ 1: "ours" }));
});

test("after an undo, a file that the task or a colleague renamed exists once, with the colleague's work", async () => {
  run(
    "git pull -q && git mv index.html start.html && git commit -qm renamed && git push -q ../hub.git HEAD:main",
    join(base, "theirs"),
  );
  const rename = "git mv site.css main.css && git commit -qm renamed && git pull -q --rebase && git push -q";
  // The rebase carries the edit of index.html over to start.html. It stays there after the undo,
  // which must not bring back index.html beside the renamed file.
  expect(await undoAfter(EDIT, COMMIT, rename)).toEqual(["index.html", "main.css"]);
  expect([text("start.html"), existsSync(join(dir, "index.html"))]).toEqual(["<h1>New</h1>\n", false]);
  // Under its original name, if that could be determined from the pull.
  expect(run("cat site.css main.css 2> /dev/null || true")).toBe(numbered({ 1: "theirs" }));
});

test("an undo restores uncommitted work that Git overwrote", async () => {
  // This text is in no commit, so Git couldn't bring it back after the reset.
  put("site.css", "mine");
  expect(await undoAfter("git fetch -q && git reset -q --hard origin/main")).toEqual(["site.css"]);
  expect([text("site.css"), text("new/team.html")]).toEqual(["mine", "team\n"]);
});

test("listing changes on another branch, where a colleague's work was merged, doesn't affect the undo on the first branch", async () => {
  await tracker.begin("ses_1", dir);
  for (const command of ["git checkout -qb work", MINE, COMMIT]) await tool(() => work(command), { command });
  await tracker.finish("ses_1");
  run("git checkout -q main && git pull -q && git merge -q --no-edit work");
  expect(await listed()).toEqual(["modified site.css"]);
  run("git checkout -q work");
  expect(await listed()).toEqual(["modified site.css"]);
  // The branch `work` never contained the colleague's line, so anything taken over from the
  // listing on `main` would show up in the text.
  await tracker.reject("ses_1", dir, null);
  expect(text("site.css")).toBe(numbered());
});

test("undoing a task's lines preserves the executable bit that a colleague set", async () => {
  await tracker.begin("ses_1", dir);
  await tool(() => work(MINE), { command: MINE });
  await tracker.finish("ses_1");
  run("chmod +x site.css");
  await tracker.reject("ses_1", dir, null);
  expect([text("site.css"), statSync(join(dir, "site.css")).mode & 0o777]).toEqual([numbered(), 0o755]);
});

const RENAMES = "git mv logo.png sign.png && git mv old aged";
// `:` does nothing. In the last case, the chain fails, and the test with it, unless REBASE_HEAD
// still exists after the rebase. That case also creates old/page.html again, since the colleague's
// commit removed it and `RENAMES` needs the folder.
test.each([
  ["in a project", ":"],
  ["in a new project without a commit", "rm -rf .git && git init -qb main && git add ."],
  [
    "after a rebase that had a conflict",
    `sed -i '2s/.*/ours/' site.css && ${COMMIT}
    git pull -q --rebase || git checkout -q --theirs site.css && git add . && GIT_EDITOR=true git rebase --continue
    git rev-parse -q --verify REBASE_HEAD && mkdir old && echo old > old/page.html && git add . && git commit -qm page`,
  ],
])("the next commit contains what the person staged, and nothing that was undone: %s", async (_, before) => {
  run(before);
  put("mine.txt", "mine");
  run(`sed -i '6s/.*/ours/' site.css && git add . && sed -i '3s/.*/later/' site.css`);
  // Without the files that the task staged and that are new in Git.
  const others = "cp .git/index .git/other && export GIT_INDEX_FILE=.git/other && git reset -q -- index.html logo.png old";
  // Works on a copy of the index, so the real one stays as the person left it. `git write-tree`
  // returns an id that depends on exactly what is staged, so comparing two ids compares
  // everything.
  const ready = run(`${others} && git write-tree`);
  await undoAfter(`${RENAMES} && echo x > more.txt && sed -i s/Old/New/ index.html && git add more.txt index.html`, MINE);
  expect(run("git write-tree")).toBe(ready);
});
