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
/** A project with one commit, a bare remote that has it, and a teammate's clone. */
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

test("the status counts what `git status` lists, and takes each entry once", async () => {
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

describe("reading starts no program that a folder brings along:", () => {
  const lost = () => {
    const tree = git("rev-parse", "HEAD^{tree}");
    rmSync(join(at, ".git/objects", tree.slice(0, 2), tree.slice(2)));
  };
  /** Settings of the folder, in which `run.sh` leaves its mark, and what else lies there. */
  const hostile: [what: string, settings: string, more?: () => void][] = [
    ["a watcher", "[core]\nfsmonitor = ./run.sh"],
    [
      "a check of signatures",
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
      "a filter of the person's own that starts what the folder names",
      '[lfs "extension.evil"]\nclean = ./run.sh',
      () => write({ ".gitattributes": "a.txt filter=large" }),
    ],
    [
      "a filter in settings that lie elsewhere",
      '[filter "own"]\nclean = ./run.sh',
      () => {
        write({ "else/config": read(".git/config"), ".git/commondir": "../else" });
        for (const name of ["objects", "refs"]) symlinkSync(join(at, ".git", name), join(at, "else", name));
        write({ ".git/config": "" });
      },
    ],
    [
      "a remote for what is missing",
      '[extensions]\npartialClone = far\n[remote "far"]\npromisor = true\nurl = .\nuploadpack = ./run.sh',
      lost,
    ],
    [
      "an address that is a program",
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
    // Git itself would have run it.
    try {
      git("status");
      git("log");
    } catch {}
    expect(existsSync(join(at, "ran"))).toBe(true);
  });
});

test("a folder that Git doesn't trust is not taken for one without a repository", async () => {
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  try {
    const refused = { ok: false, category: "permission", message: expect.stringContaining("safe.directory") };
    expect(await gitStatus(at)).toMatchObject(refused);
    expect(await gitInit(at)).toMatchObject(refused);
  } finally {
    vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", undefined);
  }
});

test("inside a bigger repository only a new one can be made", async () => {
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
  expect(await gitInit(inner)).toMatchObject({ ok: true, already: false });
  expect(await gitStatus(inner)).toMatchObject({ nested: false });
  // Its files would be missing in every copy of the outer one.
  const lost = { ok: false, category: "nested", message: expect.stringContaining("Not committed: inner has") };
  expect(await gitCommit(at, "")).toMatchObject(lost);
  await commit({ "c.txt": "" }, inner);
  expect(await gitCommit(at, "")).toMatchObject(lost);
});

describe("a commit", () => {
  test("holds no secret, but can take one out", async () => {
    write({ "a.txt": "one", "credentials.json": "{}", "keys.ts": `const key = "ghp_${"a".repeat(36)}"`, ".env": "A=1" });
    const refused = await gitCommit(at, "First");
    expect(refused).toMatchObject({ ok: false, category: "secrets", action: "commit" });
    expect(refused.secrets?.map(({ file }) => file)).toEqual(["credentials.json", "keys.ts"]);
    expect(git("diff", "--cached", "--name-only")).toBe(".gitignore\na.txt");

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

  test("keeps the project's own list of ignored files whole, and ends where it can't be read", async () => {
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

  test("takes conflicts that were settled in an editor, and no others", async () => {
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

  test("finishes a merge and takes nothing of the other side's with it", async () => {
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

    // Resolved to what stands here already, with a secret written into a file of theirs.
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

    // One side's own version all through leaves nothing to commit but the merge itself.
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

  test("finishes a merge with what the other side moved, changed and took out", async () => {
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

    // Their program needs it.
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

test("a change of branch loses nothing and runs nothing", async () => {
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
  // It is ignored, so no commit would help.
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

test("what was begun by hand is finished first, and every branch can be reached", async () => {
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
  // Work that was set aside may come back in a conflict, too.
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
  test("what others did comes in without a merge, and over nothing of the person's", async () => {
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

  test("a branch that tracks nothing gets the one of the same name; a start of its own there needs a merge", async () => {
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

  test("the branch that was asked about is pushed, whichever is checked out; a server's reasons are shown", async () => {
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

  test("addresses are shown without what is secret in them", async () => {
    await commit({ "a.txt": "" });
    git("remote", "add", "origin", "https://me:token@example.com/a.git");
    const shown = "https://example.com/a.git";
    expect(await gitStatus(at)).toMatchObject({ remotes: [{ name: "origin", url: shown }] });
    expect(await planPush(at)).toMatchObject({ address: shown });
    expect(await gitSetRemote(at, "https://example.com/b.git")).toMatchObject({ category: "remote-exists", current: shown });
    expect(await gitSetRemote(at, "https://example.com/b.git", { replace: true })).toEqual({ ok: true, replaced: true });
  });
});

test("names, addresses and files that look like credentials are told from others", async () => {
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

test("neither the connection nor a missing Git is blamed for what is slow or gone on this computer", async () => {
  expect(await runGit(join(at, "gone"), ["version"])).toMatchObject({ code: -1, missing: false });
  const ended = await runGit(at, ["-c", "alias.wait=!sleep 30", "wait"], { timeoutMs: 200 });
  expect(failure("status", ended)).toMatchObject({ category: "unknown", message: expect.stringContaining("took too long") });
});

test("of what a server says, its reason is shown", () => {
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
