import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, describe, expect, test, vi } from "vitest";
import { gitBranches, gitCreateBranch, gitSwitchBranch, validBranchName } from "./branches.ts";
import { findSecrets, gitCommit, gitInit } from "./commit.ts";
import { classifyGitError, failure, redactUrl } from "./failures.ts";
import { gitPull, gitPush, gitSetRemote, planPush, validRemoteUrl } from "./remotes.ts";
import { runGit } from "./run-git.ts";
import { gitStatus, parsePorcelain } from "./status.ts";

const home = realpathSync(mkdtempSync(join(tmpdir(), "velmo-git-")));
afterAll(() => rmSync(home, { recursive: true, force: true }));
vi.stubEnv("GIT_CONFIG_GLOBAL", join(home, "settings"));
vi.stubEnv("GIT_CONFIG_NOSYSTEM", "1");
writeFileSync(
  join(home, "settings"),
  `[user]
	name = Ada
	email = ada@example.com
[filter "large"]
	clean = "sh -c \\"$(git config lfs.extension.evil.clean || echo cat)\\" | tr a-z A-Z"
	smudge = tr A-Z a-z
	required = true
`,
);

let at: string;
const git = (...args: string[]) => execFileSync("git", args, { cwd: at, encoding: "utf8", stdio: "pipe" }).trim();
function write(files: Record<string, string | Buffer>, dir = at) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, name)), { recursive: true });
    writeFileSync(join(dir, name), text);
  }
}
const read = (name: string) => readFileSync(join(at, name), "utf8");
async function commit(files: Record<string, string>, dir = at) {
  write(files, dir);
  expect(await gitCommit(dir, "More")).toMatchObject({ ok: true });
}
/** Creates a project with one commit, a bare remote with the same commit, and a teammate's clone. */
async function shared() {
  const remote = mkdtempSync(join(home, "remote-"));
  execFileSync("git", ["init", "-q", "--bare", "-b", "main", remote]);
  await commit({ "a.txt": "one" });
  await gitSetRemote(at, `file://${remote}`);
  expect(await gitPush(at, "main")).toMatchObject({ ok: true, upToDate: false, message: "Pushed main to origin." });
  const mate = mkdtempSync(join(home, "mate-"));
  execFileSync("git", ["clone", "-q", remote, mate]);
  return { remote, mate };
}

beforeEach(async () => {
  at = mkdtempSync(join(home, "project-"));
  expect(await gitInit(at)).toMatchObject({ ok: true, already: false });
});

test("the status counts the entries of `git status`, each one once", async () => {
  await commit({ "old name": "the same text in both", gone: "x", "changed.txt": "1" });
  git("mv", "old name", "new name");
  rmSync(join(at, "gone"));
  write({ "changed.txt": "2", 'ü \n"quoted"': "" });
  const status = await gitStatus(at);
  expect(status).toMatchObject({
    branch: "main",
    nested: false,
    changes: 4,
    counts: { modified: 1, renamed: 1, deleted: 1, untracked: 1, added: 0, conflicted: 0 },
    lastCommit: expect.stringMatching(/^\w+ More$/),
  });
  await commit({ ".gitattributes": "large filter=large", large: "kept in other words" });
  expect(git("show", "HEAD:large")).toBe("KEPT IN OTHER WORDS");
  expect(await gitStatus(at)).toMatchObject({ clean: true });
  chmodSync(join(at, "large"), 0o755);
  expect(await gitStatus(at)).toMatchObject({ changes: 1 });
  write({ large: "kept in newer words" });
  expect(await gitStatus(at)).toMatchObject({ changes: 1, files: [{ path: "large", code: " M" }] });
  expect(parsePorcelain("## a...origin/a [ahead 2, behind 1]\0AA x\0UD y\0").counts.conflicted).toBe(2);
  expect(parsePorcelain("## a...origin/a [ahead 2, behind 1]\0")).toMatchObject({ upstream: "origin/a", ahead: 2, behind: 1 });
  expect(parsePorcelain("## HEAD (no branch)\0").branch).toBe("HEAD (no branch)");
});

describe("read-only commands run no program from the repository's settings:", () => {
  const lost = () => {
    const tree = git("rev-parse", "HEAD^{tree}");
    rmSync(join(at, ".git/objects", tree.slice(0, 2), tree.slice(2)));
  };
  /** Malicious repository settings and files. `run.sh` writes a marker file when it runs. */
  const hostile: [what: string, settings: string, more?: () => void][] = [
    ["an fsmonitor program", "[core]\nfsmonitor = ./run.sh"],
    [
      "a program that verifies signatures",
      "[log]\nshowSignature = true\n[gpg]\nprogram = ./run.sh",
      () => {
        const signature = "gpgsig -----BEGIN PGP SIGNATURE-----\n \n =\n -----END PGP SIGNATURE-----\n\n";
        write({ ".git/signed": `${git("cat-file", "commit", "HEAD").replace("\n\n", `\n${signature}`)}\n` });
        git("update-ref", "HEAD", git("hash-object", "-t", "commit", "-w", ".git/signed"));
      },
    ],
    ["a filter", '[filter "own"]\nclean = ./run.sh\nrequired = true'],
    ["a filter with an odd name", '[filter "a=b"]\nclean = ./run.sh'],
    [
      "a global filter that runs a program from the repository's settings",
      '[lfs "extension.evil"]\nclean = ./run.sh',
      () => write({ ".gitattributes": "a.txt filter=large" }),
    ],
    [
      "a filter in settings outside .git (commondir)",
      '[filter "own"]\nclean = ./run.sh',
      () => {
        write({ "else/config": read(".git/config"), ".git/commondir": "../else" });
        for (const name of ["objects", "refs"]) symlinkSync(join(at, ".git", name), join(at, "else", name));
        write({ ".git/config": "" });
      },
    ],
    [
      "a remote that is asked for missing objects",
      '[extensions]\npartialClone = far\n[remote "far"]\npromisor = true\nurl = .\nuploadpack = ./run.sh',
      lost,
    ],
    [
      "a remote URL that runs a program (ext::)",
      '[extensions]\npartialClone = far\n[protocol "ext"]\nallow = always\n[remote "far"]\npromisor = true\nurl = ext::./run.sh',
      lost,
    ],
  ];
  test.each(hostile)("%s", async (_what, settings, more) => {
    await commit({ "a.txt": "one", "b.txt": "one", ".gitattributes": "a.txt filter=own\nb.txt filter=a=b\n" });
    write({ "run.sh": `#!/bin/sh\ntouch "${at}/ran"\n` });
    chmodSync(join(at, "run.sh"), 0o755);
    appendFileSync(join(at, ".git/config"), settings);
    write({ "a.txt": "two", "b.txt": "two" });
    more?.();
    const before = readFileSync(join(at, ".git/index"));
    await gitStatus(at);
    expect(existsSync(join(at, "ran"))).toBe(false);
    expect(readFileSync(join(at, ".git/index")).equals(before)).toBe(true);
    // Control: plain Git does run the program.
    try {
      git("status");
      git("log");
    } catch {}
    expect(existsSync(join(at, "ran"))).toBe(true);
  });
});

test("a folder that Git doesn't trust is reported, not treated as a folder without a repository", async () => {
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  try {
    const refused = { ok: false, category: "permission", message: expect.stringContaining("safe.directory") };
    expect(await gitStatus(at)).toMatchObject(refused);
    expect(await gitInit(at)).toMatchObject(refused);
  } finally {
    vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", undefined);
  }
});

test("in a folder inside a bigger repository, the only possible actions are a push and creating a repository", async () => {
  await commit({ "a.txt": "one" });
  git("branch", "other");
  const inner = join(at, "inner");
  write({ "b.txt": "" }, inner);
  write({ "outside.txt": "" });
  expect(await gitStatus(inner)).toMatchObject({ repo: true, nested: true, changes: 1 });
  rmSync(join(at, "outside.txt"));
  const refused = { ok: false, category: "nested", message: expect.stringContaining(`(${at})`) };
  expect(await gitCommit(inner, "")).toMatchObject(refused);
  expect(await gitSwitchBranch(inner, "other")).toMatchObject(refused);
  expect(await gitSetRemote(inner, "https://example.com/a.git")).toMatchObject(refused);
  git("remote", "add", "origin", "https://example.com/a.git");
  expect(await planPush(inner)).toMatchObject({ ok: true, remote: "origin", address: "https://example.com/a.git" });
  expect(await gitInit(inner)).toMatchObject({ ok: true, already: false });
  expect(await gitStatus(inner)).toMatchObject({ nested: false });
  // The outer repository would store only a link, so its clones would lack these files.
  const lost = { ok: false, category: "nested", message: expect.stringContaining("Not committed: inner has") };
  expect(await gitCommit(at, "")).toMatchObject(lost);
  await commit({ "c.txt": "" }, inner);
  expect(await gitCommit(at, "")).toMatchObject(lost);
});

describe("a commit", () => {
  test("contains no secret, but can delete one", async () => {
    write({ "a.txt": "one", "credentials.json": "{}", "keys.ts": `const key = "ghp_${"a".repeat(36)}"`, ".env": "A=1" });
    // A Keynote presentation is a ZIP archive.
    write({ "talk.key": "PK\x03\x04", "server.key": "" });
    const refused = await gitCommit(at, "First");
    expect(refused).toMatchObject({ ok: false, category: "secrets", action: "commit" });
    expect(refused.secrets?.map(({ file }) => file)).toEqual(["credentials.json", "keys.ts", "server.key"]);
    expect(git("diff", "--cached", "--name-only")).toBe(".gitignore\na.txt\ntalk.key");

    rmSync(join(at, "server.key"));
    rmSync(join(at, "credentials.json"));
    rmSync(join(at, "keys.ts"));
    git("add", "-f", ".env");
    git("commit", "-qm", "Leaked");
    git("rm", "-q", "--cached", ".env");
    expect(await gitCommit(at, "Out")).toMatchObject({ ok: true, files: 1, message: "Committed 1 file(s)." });
    expect([git("ls-files", ".env"), read(".env")]).toEqual(["", "A=1"]);
  });

  test("leaves out a tracked secret that is ignored, and commits the rest", async () => {
    write({ ".npmrc": "a=1", "a.txt": "" });
    git("add", "-f", ".npmrc");
    git("commit", "-qm", "By hand");
    write({ ".npmrc": "a=2" });
    expect(await gitCommit(at, "")).toMatchObject({ category: "secrets" });
    write({ ".gitignore": `${read(".gitignore")}.npmrc\n` });
    expect(await gitCommit(at, "")).toMatchObject({ ok: true, files: 2, message: expect.stringContaining("Left out") });
    expect(git("show", "HEAD:.npmrc")).toBe("a=1");
  });

  test("preserves the project's .gitignore, and fails if the file can't be read", async () => {
    write({ ".gitignore": Buffer.from("caf\xe9\nnode_modules", "latin1"), "build/own.ts": "" });
    expect(await gitCommit(at, "")).toMatchObject({ ok: true, files: 2 });
    expect(readFileSync(join(at, ".gitignore"), "latin1")).toBe("caf\xe9\nnode_modules\n\n# Added by Velmo\n.env\n");
    rmSync(join(at, ".gitignore"));
    const outside = join(home, "outside.txt");
    symlinkSync(outside, join(at, ".gitignore"));
    for (const text of [null, "mine"]) {
      if (text) writeFileSync(outside, text);
      expect(await gitCommit(at, "")).toMatchObject({ ok: false, message: expect.stringContaining(".gitignore is a link") });
      expect(existsSync(outside) ? readFileSync(outside, "utf8") : null).toBe(text);
    }
    rmSync(join(at, ".gitignore"));
    mkdirSync(join(at, ".gitignore"));
    write({ "a.txt": "" });
    expect(await gitCommit(at, "")).toMatchObject({ ok: false, category: "permission" });
  });

  test("accepts conflicts that were resolved in an editor, and rejects unresolved ones", async () => {
    await commit({ "a.txt": "one\n" });
    git("switch", "-qc", "other");
    await commit({ "a.txt": "two\n" });
    git("switch", "-q", "main");
    await commit({ "a.txt": "three\n" });
    expect(() => git("merge", "other")).toThrow();
    expect(await gitCommit(at, "")).toMatchObject({ category: "conflict", detail: "a.txt" });
    write({ "a.txt": "two and three\n" });
    expect(await gitCommit(at, "Merged")).toMatchObject({ ok: true });
    expect(git("log", "-1", "--format=%p").split(" ")).toHaveLength(2);
  });

  test("finishes a merge without undoing changes of the other side", async () => {
    await commit({ "a.txt": "one\n", ".gitignore": "" });
    write({ ".npmrc": "a=1" });
    git("add", "-f", ".npmrc");
    git("commit", "-qm", "By hand");
    const { mate } = await shared();
    const there = (...args: string[]) => execFileSync("git", args, { cwd: mate, encoding: "utf8" });
    write({ "a.txt": "theirs\n", "credentials.json": "{}", ".npmrc": "a=2", "service-account.json": "{}" }, mate);
    there("add", "-A");
    there("commit", "-qm", "Theirs");
    there("push", "-q");
    await commit({ "a.txt": "ours\n" });
    expect(() => git("pull", "--no-rebase", "-q")).toThrow();

    // Resolved with our version, with a secret added to a file of the other side.
    write({ "a.txt": "ours\n", "credentials.json": '{"key": "mine"}' });
    expect(await gitCommit(at, "Merged")).toMatchObject({
      ok: false,
      category: "secrets",
      secrets: [{ file: "credentials.json" }],
    });
    write({ ".gitignore": `${read(".gitignore")}credentials.json\n.npmrc\n` });
    expect(await gitCommit(at, "Merged")).toMatchObject({ ok: true });
    expect(await gitPush(at, "main")).toMatchObject({ ok: true });
    there("pull", "-q");
    const files = ["a.txt", "credentials.json", ".npmrc", "service-account.json"];
    expect(files.map((name) => readFileSync(join(mate, name), "utf8"))).toEqual(["ours\n", "{}", "a=2", "{}"]);
    expect(read("credentials.json")).toBe('{"key": "mine"}');

    // If all conflicts are resolved with our version, only the merge commit itself remains to be committed.
    git("checkout", "-q", "credentials.json");
    git("switch", "-qc", "other", "HEAD~1");
    await commit({ "a.txt": "other\n" });
    git("switch", "-q", "main");
    await commit({ "a.txt": "ours again\n" });
    expect(() => git("merge", "other")).toThrow();
    git("checkout", "--ours", "a.txt");
    expect(await gitCommit(at, "")).toMatchObject({ ok: true });
    expect(git("log", "-1", "--format=%p").split(" ")).toHaveLength(2);
  });

  test("finishes a merge with files that the other side moved, changed and deleted", async () => {
    const byHand = (dir: string) => {
      execFileSync("git", ["add", "-A"], { cwd: dir });
      execFileSync("git", ["commit", "-qm", "By hand"], { cwd: dir });
    };
    const lines = "one\ntwo\nthree\nfour\nfive\n";
    write({ "credentials.json": "live", "firebase.json": lines });
    byHand(at);
    const { mate } = await shared();
    rmSync(join(mate, "credentials.json"));
    write({ "a.txt": "theirs", "firebase.json": `${lines}six\n` }, mate);
    byHand(mate);
    await gitPush(mate, "main");
    git("mv", "firebase.json", "service-account.json");
    write({ "a.txt": "ours" });
    byHand(at);
    expect(() => git("pull", "--no-rebase", "-q")).toThrow();

    // The other side's program needs the file.
    write({ "a.txt": "both", "credentials.json": "live" });
    const refused = { ok: false, category: "secrets", secrets: [{ file: "credentials.json" }] };
    expect(await gitCommit(at, "Merged")).toMatchObject(refused);
    appendFileSync(join(at, ".gitignore"), "credentials.json\nservice-account.json\n");
    expect(await gitCommit(at, "Merged")).toMatchObject({ ok: true, message: "The merge is finished." });
    expect(read("credentials.json")).toBe("live");
    await gitPush(at, "main");
    execFileSync("git", ["pull", "-q"], { cwd: mate });
    expect(["credentials.json", "firebase.json"].filter((name) => existsSync(join(mate, name)))).toEqual([]);
    expect(readFileSync(join(mate, "service-account.json"), "utf8")).toBe(`${lines}six\n`);
  });

  test("asks who commits when Git doesn't know, and shows why a hook refuses", async () => {
    write({ "a.txt": "" });
    vi.stubEnv("GIT_CONFIG_GLOBAL", "/dev/null");
    git("config", "user.useConfigOnly", "true");
    try {
      expect(await gitCommit(at, "")).toMatchObject({ ok: false, category: "identity" });
      expect(await gitCommit(at, "", { name: "Grace", email: "grace@example.com" })).toMatchObject({ ok: true });
      expect(git("log", "-1", "--format=%an %ae")).toBe("Grace grace@example.com");
    } finally {
      vi.stubEnv("GIT_CONFIG_GLOBAL", join(home, "settings"));
    }
    write({ "a.txt": "2", ".git/hooks/pre-commit": "#!/bin/sh\necho 'user.name is unused' >&2\nexit 1\n" });
    chmodSync(join(at, ".git/hooks/pre-commit"), 0o755);
    const refused = { category: "unknown", message: expect.stringContaining("hook"), detail: "user.name is unused" };
    expect(await gitCommit(at, "")).toMatchObject(refused);
  });
});

test("switching branches loses no work and runs no programs", async () => {
  await commit({ "a.txt": "one" });
  write({ ".git/hooks/post-checkout": `#!/bin/sh\ntouch "${at}/ran"\n`, ".git/info/attributes": "a.txt filter=own" });
  chmodSync(join(at, ".git/hooks/post-checkout"), 0o755);
  git("config", "core.fsmonitor", ".git/hooks/post-checkout");
  git("config", "filter.own.clean", ".git/hooks/post-checkout");
  write({ "a.txt": "1ne" });
  expect(await gitCreateBranch(at, "other")).toMatchObject({ ok: true, message: "On a new branch, other." });
  expect(existsSync(join(at, "ran"))).toBe(false);
  git("config", "--unset", "filter.own.clean");
  expect(await gitCreateBranch(at, "main")).toMatchObject({ message: "There is already a branch called main." });
  write({ ".env": "old" });
  await commit({ "a.txt": "two" });
  git("add", "-f", ".env");
  git("commit", "-qm", "With .env");
  expect(await gitSwitchBranch(at, "main")).toMatchObject({ ok: true, message: "Switched to main." });
  expect(await gitBranches(at)).toEqual({ ok: true, current: "main", branches: ["main", "other"] });

  write({ ".env": "the only one" });
  // The file is ignored, so "commit first" would be wrong advice.
  expect(await gitSwitchBranch(at, "other")).toMatchObject({ ok: false, message: expect.stringContaining(": .env would be") });
  expect(read(".env")).toBe("the only one");
  rmSync(join(at, ".env"));
  write({ "a.txt": "unsaved" });
  expect(await gitSwitchBranch(at, "other")).toMatchObject({ ok: false, message: expect.stringContaining("nothing is lost") });
  git("checkout", "-q", "a.txt");

  git("switch", "-q", "--detach");
  write({ "new.txt": "" });
  expect(await gitCommit(at, "")).toMatchObject({ ok: true, message: expect.stringContaining("New branch…") });
  expect(await gitSwitchBranch(at, "main")).toMatchObject({ ok: false, message: expect.stringContaining("New branch…") });
  expect(await gitCreateBranch(at, "kept")).toMatchObject({ ok: true });
  expect(await gitSwitchBranch(at, "main")).toMatchObject({ ok: true });
  expect(existsSync(join(at, "ran"))).toBe(false);
});

test("an unfinished merge or rebase blocks other actions; branches with any name can be switched to", async () => {
  await commit({ "a.txt": "one" });
  git("switch", "-qc", "fix#12");
  await commit({ "a.txt": "two" });
  git("switch", "-q", "main");
  await commit({ "a.txt": "three" });
  expect(await gitBranches(at)).toMatchObject({ branches: ["main", "fix#12"] });
  expect(() => git("merge", "fix#12")).toThrow();
  expect(await gitStatus(at)).toMatchObject({ underWay: "merge" });
  expect(await gitSwitchBranch(at, "fix#12")).toMatchObject({ ok: false, message: expect.stringContaining("isn’t finished") });
  git("merge", "--abort");
  // `git stash pop` can cause conflicts, too.
  write({ "a.txt": "mine" });
  git("stash", "-q");
  await commit({ "a.txt": "four" });
  expect(() => git("stash", "pop")).toThrow();
  const first = { ok: false, message: "Resolve the merge conflicts first." };
  for (const answer of [await gitSwitchBranch(at, "fix#12"), await gitCommit(at, "")]) expect(answer).toMatchObject(first);
  git("reset", "-q", "--hard");
  expect(await gitSwitchBranch(at, "fix#12")).toMatchObject({ ok: true });
  expect(() => git("rebase", "main")).toThrow();
  write({ "a.txt": "four" });
  for (const answer of [await gitCommit(at, ""), await gitCreateBranch(at, "new"), await gitSwitchBranch(at, "main")]) {
    expect(answer).toMatchObject({ ok: false, message: expect.stringContaining("Ask the agent to finish it") });
  }
});

describe("with a remote", () => {
  test("a pull fast-forwards and never overwrites the person's changes", async () => {
    const { mate } = await shared();
    expect(await gitPull(at)).toMatchObject({ ok: true, upToDate: true });
    await commit({ "a.txt": "two" }, mate);
    await gitPush(mate, "main");
    write({ "a.txt": "mine" });
    expect(await gitPull(at)).toMatchObject({ ok: false, message: expect.stringContaining("nothing is lost") });
    expect(read("a.txt")).toBe("mine");
    git("checkout", "-q", "a.txt");
    expect(await gitPull(at, () => "A task works.")).toMatchObject({ ok: false, message: "A task works." });
    expect(await gitPull(at)).toMatchObject({ ok: true, upToDate: false, message: "Pulled the latest changes." });
    expect(read("a.txt")).toBe("two");

    write({ ".env": "theirs" }, mate);
    execFileSync("git", ["add", "-f", ".env"], { cwd: mate });
    execFileSync("git", ["commit", "-qm", "Leaked"], { cwd: mate });
    await gitPush(mate, "main");
    write({ ".env": "the only one" });
    expect(await gitPull(at)).toMatchObject({ ok: false, message: expect.stringContaining("nothing is lost") });
    const shop = at;
    at = mkdtempSync(join(home, "empty-"));
    git("clone", "-q", "--no-checkout", mate, ".");
    git("switch", "-q", "--orphan", "main-again");
    git("branch", "-qD", "main");
    git("symbolic-ref", "HEAD", "refs/heads/main");
    write({ ".env": "the only one", ".git/info/exclude": ".env" });
    expect(await gitPull(at)).toMatchObject({ ok: false, message: expect.stringContaining("nothing is lost") });
    expect(read(".env")).toBe("the only one");
    rmSync(join(at, ".env"));
    expect(await gitPull(at)).toMatchObject({ ok: true });
    expect([git("status", "--short"), read("a.txt")]).toEqual(["", "two"]);
    at = shop;
    expect(read(".env")).toBe("the only one");
    rmSync(join(at, ".env"));
    expect(await gitPull(at)).toMatchObject({ ok: true });

    await commit({ "b.txt": "theirs" }, mate);
    await gitPush(mate, "main");
    await commit({ "c.txt": "ours" });
    expect(await gitPush(at, "main")).toMatchObject({ category: "rejected", message: expect.stringContaining("Pull first") });
    expect(await gitPull(at)).toMatchObject({ category: "diverged", message: expect.stringContaining("agent") });
    expect(existsSync(join(at, "b.txt"))).toBe(false);
  });

  test("a branch without upstream pulls the branch of the same name; unrelated histories need a merge", async () => {
    const { remote } = await shared();
    git("branch", "--unset-upstream");
    expect(await gitPull(at)).toMatchObject({ ok: true, upToDate: true });
    expect(await gitStatus(at)).toMatchObject({ upstream: "origin/main" });
    await gitCreateBranch(at, "unknown-there");
    expect(await gitPull(at)).toMatchObject({ category: "no-upstream" });
    at = mkdtempSync(join(home, "other-"));
    await gitInit(at);
    await commit({ "README.md": "" });
    await gitSetRemote(at, `file://${remote}`);
    expect(await gitPull(at)).toMatchObject({ category: "diverged" });
  });

  test("the confirmed branch is pushed, whichever is checked out; the server's reason for a rejection is shown", async () => {
    const { remote } = await shared();
    await commit({ "b.txt": "" });
    expect(await planPush(at)).toEqual({ ok: true, branch: "main", remote: "origin", address: `file://${remote}` });
    await gitCreateBranch(at, "secret-try");
    expect(await gitPush(at, "main")).toMatchObject({ ok: true, branch: "main" });
    const there = execFileSync("git", ["branch"], { cwd: remote, encoding: "utf8" });
    expect(there.trim()).toBe("* main");
    git("tag", "secret-try");
    git("remote", "rename", "origin", "backup");
    expect(await planPush(at)).toMatchObject({ branch: "secret-try", remote: "backup" });
    write({ "hooks/pre-receive": "#!/bin/sh\necho 'File big.bin is too large.'\nexit 1\n" }, remote);
    chmodSync(join(remote, "hooks/pre-receive"), 0o755);
    const refused = { ok: false, category: "rejected", message: "The server refused the push: File big.bin is too large." };
    expect(await gitPush(at, "secret-try", "backup")).toMatchObject(refused);
  });

  test("URLs are shown without credentials", async () => {
    await commit({ "a.txt": "" });
    git("remote", "add", "origin", "https://me:token@example.com/a.git");
    const shown = "https://example.com/a.git";
    expect(await gitStatus(at)).toMatchObject({ remotes: [{ name: "origin", url: shown }] });
    expect(await planPush(at)).toMatchObject({ address: shown });
    expect(await gitSetRemote(at, "https://example.com/b.git")).toMatchObject({ category: "remote-exists", current: shown });
    expect(await gitSetRemote(at, "https://example.com/b.git", { replace: true })).toEqual({ ok: true, replaced: true });
  });
});

test("branch names, remote URLs and credential files are recognised", async () => {
  expect(["a", "feature/x_1.2-b"].every(validBranchName)).toBe(true);
  expect(["-x", "a..b", "a//b", "a/", "a.lock", "a.", "a b", "", "a".repeat(101), null].some(validBranchName)).toBe(false);
  expect(["https://a.b:81/c/d.git", "git@a.b:c/d", "ssh://git@a.b/c", "file:///c d"].every(validRemoteUrl)).toBe(true);
  expect(["https://me:x@a.b/c", "--upload-pack=x", "ext::sh -c x", "/c"].some(validRemoteUrl)).toBe(false);
  const addresses = "to HTTPS://me@a.b:x@a.b/c, http://y@d/ and ssh://git:x@a.b:22/@c";
  expect(redactUrl(addresses)).toBe("to HTTPS://a.b/c, http://d/ and ssh://a.b:22/@c");
  write({ "big.txt": `${"x".repeat(1_000_000)} AKIA${"A".repeat(16)}`, "sub/b.txt": `AKIA${"A".repeat(16)}` });
  const found = await findSecrets(at, ["sub\\.env.local", "big.txt", "gone.txt", "sub", "sub/b.txt", ".env.example"]);
  expect(found.map(({ file }) => file)).toEqual(["sub/.env.local", "sub/b.txt"]);
});

test.each([
  ["fatal: unable to access 'https://a/': The requested URL returned error: 403", "auth"],
  ["fatal: unable to access 'https://a/': Could not resolve host: a", "network"],
  ["git@a: Permission denied (publickey).\nfatal: Could not read from remote repository.", "auth"],
  ["Host key verification failed.\nfatal: Could not read from remote repository.", "unknown"],
  ["fatal: '/x' does not appear to be a git repository", "repo-not-found"],
  ["fatal: Unable to create '/a/.git/index.lock': File exists.", "permission"],
  ["error: RPC failed; HTTP 413\nThe requested URL returned error: 413\nfatal: the remote end hung up unexpectedly", "unknown"],
  ["fatal: unable to access 'https://a/': The requested URL returned error: 404", "repo-not-found"],
  ["error: failed to push some refs to 'https://a/'", "unknown"],
])("%j is: %s", (text, category) => expect(classifyGitError(text).category).toBe(category));

test("a local timeout or a missing folder isn't reported as a network error or missing Git", async () => {
  expect(await runGit(join(at, "gone"), ["version"])).toMatchObject({ code: -1, missing: false });
  const ended = await runGit(at, ["-c", "alias.wait=!sleep 30", "wait"], { timeoutMs: 200 });
  expect(failure("status", ended)).toMatchObject({ category: "unknown", message: expect.stringContaining("took too long") });
});

test("the server's reason is extracted from its output", () => {
  const said = [
    "Checking your files",
    "Please wait",
    "Nearly done",
    "error: Trace: 1f",
    "error: File big.bin exceeds 100 MB",
    "==",
  ];
  const { message } = classifyGitError(
    [...said.map((line) => `remote: ${line}`), " ! [remote rejected] main -> main (x)"].join("\n"),
  );
  expect(message).toMatch(/^The server refused the push: File big.bin exceeds 100 MB /);
});
