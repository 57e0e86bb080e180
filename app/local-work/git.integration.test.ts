import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { MessageBoxOptions } from "electron";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { freePort } from "../programs/ports.ts";
import { createGit } from "./git.ts";
import { WorkspaceStore } from "./workspace-state.ts";

/**
 * The temporary directory can itself be a symbolic link, as on macOS. Resolving it here makes each
 * path built from `home` a real path.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), "velmo-workspace-git-")));
afterAll(() => rmSync(home, { recursive: true, force: true }));
writeFileSync(join(home, "settings"), "[user]\n\tname = Ada\n\temail = ada@example.com\n");
// Replaces the user's own Git settings, so commits get their name and email from this file on any
// computer.
vi.stubEnv("GIT_CONFIG_GLOBAL", join(home, "settings"));

/** Opens a window on a folder with one commit and an empty bare remote. */
async function open() {
  const remote = mkdtempSync(join(home, "remote-"));
  execFileSync("git", ["init", "-q", "--bare", "-b", "main", remote]);
  const dir = mkdtempSync(join(home, "project-"));
  const working: string[] = [];
  const asked: string[] = [];
  const reports: unknown[] = [];
  const broadcasts: string[] = [];
  const opened: string[] = [];
  const answers: (() => number)[] = [];
  // The path lies beside the project, not in it, so a file there can't count as a change of the
  // repository.
  const store = new WorkspaceStore(join(dir, "..", `${Math.random()}.json`));
  const git = createGit({
    store,
    windows: { broadcast: () => void broadcasts.push(dir), taskFolders: () => [dir] },
    turns: { working: () => working, folders: { folderOf: () => join(dir, "app") } } as never,
    ask: async (_window, { message }: MessageBoxOptions) => {
      asked.push(message);
      // Answers are functions, so a test can change things while the prompt is open. With none
      // queued the result is 1, the index of Cancel in these dialogs.
      return answers.shift()?.() ?? 1;
    },
    openExternal: async (url) => void opened.push(url),
    changes: {
      byPerson: (_dir, _paths, work) =>
        work(
          () => {},
          () => {},
        ),
    },
    onRepo: (state) => reports.push(state),
  });
  const act = (type: keyof typeof git.actions, fields: object = {}, folder = dir) =>
    git.actions[type]({ window: null, state: { folder } } as never, fields as never) as Promise<{
      ok: boolean;
      message?: string;
    }>;
  // Setup uses the actions themselves, since each ends with a status refresh. Tests therefore
  // start with a known status and an already reported repository.
  await act("git:init");
  writeFileSync(join(dir, "a.txt"), "one");
  await act("git:commit", { message: "First" });
  await act("git:remote", { url: `file://${remote}` });
  // Lists the branches that arrived at the remote. Before the first push this is an empty string.
  const pushed = () => execFileSync("git", ["branch", "--format=%(refname:short)"], { cwd: remote, encoding: "utf8" }).trim();
  const run = (...args: string[]) => execFileSync("git", args, { cwd: dir, stdio: "pipe" });
  return { dir, remote, store, git, act, asked, answers, working, reports, broadcasts, opened, pushed, run };
}

let at: Awaited<ReturnType<typeof open>>;
beforeEach(async () => {
  at = await open();
});
const yes = () => 0;

test("a push goes only to the confirmed address, and a folder runs one action at a time", async () => {
  const question = `Push main to file://${at.remote}?`;
  // No answer is queued, so the prompt is cancelled and nothing reaches the remote.
  expect(await at.act("git:push")).toMatchObject({ ok: false, cancelled: true });
  expect([at.asked, at.pushed()]).toEqual([[question], ""]);

  const other = await open();
  let meanwhile: Promise<unknown[]> | undefined;
  at.answers.push(() => {
    // While the prompt is open: the folder is busy, its remote changes, and other folders continue to work.
    meanwhile = Promise.all([at.act("git:commit"), other.act("git:branch-create", { name: "next" })]);
    // After the prompt, `push` reads the address again and finds another one. It asks a second
    // time, and the missing second answer cancels.
    at.run("remote", "set-url", "origin", `file://${other.remote}`);
    return 0;
  });
  expect(await at.act("git:push")).toMatchObject({ ok: false, cancelled: true });
  expect(await meanwhile).toMatchObject([{ ok: false, message: "Git is busy (push)." }, { ok: true }]);
  expect([at.asked.at(-1), other.pushed()]).toEqual([`Push main to file://${other.remote}?`, ""]);

  at.run("remote", "set-url", "origin", `file://${at.remote}`);
  at.answers.push(() => {
    // The address stays the same here, so the push goes on with the branch named in the prompt,
    // although another one is checked out by then.
    at.run("switch", "-qc", "secret-try");
    return 0;
  });
  expect(await at.act("git:push")).toMatchObject({ ok: true, branch: "main" });
  expect(at.pushed()).toBe("main");
  expect(at.git.view(at.dir)).toMatchObject({
    gitBusy: null,
    git: { branch: "secret-try" },
    lastGitOp: { action: "push", ok: true },
  });
});

/** Serves the folder's remote on this port. Returns a function that stops the server. */
async function serve(port: number) {
  // The daemon refuses pushes unless `receive-pack` is enabled, and repositories without a marker
  // file unless all are exported. The base path lets URLs name just the remote's folder.
  const args = ["--export-all", "--enable=receive-pack", `--base-path=${home}`, "--listen=127.0.0.1", `--port=${port}`];
  // Start the daemon itself: `git daemon` would start it as a child process.
  const daemon = spawn(join(execFileSync("git", ["--exec-path"], { encoding: "utf8" }).trim(), "git-daemon"), args);
  // `ls-remote` throws until the daemon accepts connections, and `waitFor` repeats it until it
  // succeeds.
  await vi.waitFor(() => execFileSync("git", ["ls-remote", `git://127.0.0.1:${port}/${basename(at.remote)}`], { stdio: "pipe" }));
  // The listener is registered before the kill, so the exit can't be missed.
  return () => new Promise((ended) => daemon.once("exit", ended) && daemon.kill());
}

test("a push that failed without network is retried as confirmed, at most three times", async () => {
  // Nothing listens on this port yet, so pushes to it fail as network errors.
  const port = await freePort();
  at.run("remote", "set-url", "origin", `git://127.0.0.1:${port}/${basename(at.remote)}`);
  at.answers.push(yes);
  const broken = { ok: false, category: "network", message: expect.stringContaining("retried automatically") };
  expect(await at.act("git:push")).toMatchObject(broken);
  const attempts = () => at.git.view(at.dir).pending?.attempts;
  expect(attempts()).toBe(1);

  // A successful push of another folder must not end the waiting, and another branch must not be pushed.
  const other = await open();
  other.answers.push(yes);
  expect(await other.act("git:push")).toMatchObject({ ok: true });
  at.run("switch", "-qc", "other");
  // The retry sees that `other` is checked out and returns before it pushes, so the count stays at
  // 1.
  await at.git.networkReached(true);
  expect(attempts()).toBe(1);
  at.run("switch", "-q", "main");
  expect(at.git.view(at.dir).lastGitOp).not.toHaveProperty("retried");
  // Kept with its count of 1, to put the push back after the retries have used it up.
  const waiting = at.store.pendingPush(at.dir)!;
  const pushes: (number | undefined)[] = [];
  for (let tries = 0; tries < 5; tries++) {
    await at.git.networkReached(true);
    pushes.push(attempts());
  }
  // The confirmed push counted as 1. Two failed retries make 2 and 3; the third makes 4, which is
  // above `MAX_TRIES`, so the entry is removed and the last two rounds find nothing to do.
  expect(pushes).toEqual([2, 3, undefined, undefined, undefined]);
  const given = { ok: false, retried: true, message: expect.stringContaining("not tried again") };
  expect(at.git.view(at.dir).lastGitOp).toMatchObject(given);

  const stop = await serve(port);
  try {
    await at.git.networkReached(true);
    expect(at.pushed()).toBe("");
    at.store.setPendingPush(at.dir, waiting);
    // Without an outage, a push with a count of 1 is due at once. A higher count would have to
    // wait for `PAUSE`.
    await at.git.networkReached(false);
    const outcome = { ok: true, retried: true, message: "Pushed main to origin. (retried after reconnect)" };
    expect(at.git.view(at.dir)).toMatchObject({ pending: null, lastGitOp: outcome });
    // The single prompt shows that retries don't ask again.
    expect([at.pushed(), at.asked]).toEqual(["main", [expect.stringContaining("Push main to git://")]]);
  } finally {
    await stop();
  }
});

test("a push that waits is dropped with another address, and waits for its branch without being tried", async () => {
  const address = `file://${at.remote}`;
  at.run("branch", "other");
  const wait = () => at.store.setPendingPush(at.dir, { attempts: 1, branch: "main", address });
  wait();
  // Switching through the action also refreshes the stored status, which `networkReached` uses to
  // see that another branch is checked out.
  expect(await at.act("git:switch", { name: "other" })).toMatchObject({ ok: true });
  const before = at.broadcasts.length;
  for (let checks = 0; checks < 3; checks++) await at.git.networkReached(false);
  // No broadcast means that no retry was even started: one would end with a status refresh, which
  // broadcasts.
  expect([at.pushed(), at.broadcasts.length - before, at.git.view(at.dir).pending?.branch]).toEqual(["", 0, "main"]);
  expect(await at.act("git:switch", { name: "main" })).toMatchObject({ ok: true });
  await at.git.networkReached(false);
  expect([at.pushed(), at.git.view(at.dir).pending]).toEqual(["main", null]);

  // Both a different address and a missing remote end the waiting.
  for (const change of [
    ["set-url", "origin", "file:///elsewhere"],
    ["remove", "origin"],
  ]) {
    wait();
    at.run("remote", ...change);
    await at.git.networkReached(false);
    expect(at.git.view(at.dir).pending).toBeNull();
  }
});

test("pulling and switching are blocked while a task works in the folder, and changes of the repository are reported", async () => {
  const before = at.reports.length;
  at.git.lookAround();
  await at.act("git:refresh");
  // A state is reported only if its JSON text differs from the last one, and `open()` has already
  // caused this report.
  expect(at.reports).toHaveLength(before);
  expect(at.reports.at(-1)).toMatchObject({ directory: at.dir, branch: "main", changes: 0, remote: `file://${at.remote}` });
  // The task's folder is `app` inside the project. Overlapping is enough to block, the folders
  // needn't be equal.
  at.working.push("ses_1");
  const refused = { ok: false, message: expect.stringContaining("A task is working") };
  expect(await at.act("git:pull")).toMatchObject(refused);
  expect(await at.act("git:switch", { name: "main" })).toMatchObject(refused);
});

test("filter programs of a repository run only after the person has allowed them, and changed programs cause another prompt", async () => {
  writeFileSync(join(at.dir, ".gitattributes"), "a.txt filter=own");
  await at.act("git:commit");
  at.run("switch", "-qc", "other");
  // The file must differ between the branches, otherwise switching wouldn't rewrite it and the
  // filter wouldn't run.
  writeFileSync(join(at.dir, "a.txt"), "two");
  await at.act("git:commit");
  const ran = join(at.dir, ".git/ran");
  // The program leaves a marker file and passes the content on unchanged. The marker is inside
  // `.git`, so it doesn't show up as a change.
  at.run("config", "filter.own.smudge", `touch '${ran}'; cat`);
  expect(await at.act("git:switch", { name: "main" })).toMatchObject({ ok: false, cancelled: true });
  expect(existsSync(ran)).toBe(false);
  at.answers.push(yes);
  for (const name of ["main", "other"]) expect(await at.act("git:switch", { name })).toMatchObject({ ok: true });
  // Two prompts for three switches: one cancelled, one allowed. The last switch finds the same
  // programs already allowed.
  expect([existsSync(ran), at.asked.length]).toEqual([true, 2]);
  at.run("config", "lfs.extension.more.smudge", "more");
  expect(await at.act("git:switch", { name: "main" })).toMatchObject({ cancelled: true });
});

test("without gh, the person creates the repository in the browser", async () => {
  const programs = mkdtempSync(join(home, "programs-"));
  symlinkSync(execFileSync("which", ["git"], { encoding: "utf8" }).trim(), join(programs, "git"));
  // Only `git` can be found on this path, so `gh` counts as not installed.
  vi.stubEnv("PATH", programs);
  const answer = { ok: false, category: "gh-missing", manual: true, message: expect.stringContaining("paste its URL below") };
  expect(await at.act("git:create-github", { name: " Tea & cake!" })).toMatchObject(answer);
  expect(at.opened).toEqual(["https://github.com/new?name=Tea-cake"]);
});
