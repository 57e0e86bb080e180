/*
 * Tests the tools that add, read and search reference repositories, with real git commands against
 * a test GitHub server. Before each test, `beforeEach` creates an empty cache folder, a new
 * workspace file and a new `call`, which runs a tool and returns its text. The server and its
 * repositories live as long as the file, so each test commits to repositories with names of its
 * own. `answer` decides how the person responds to the next approval, and `asked` records the
 * questions. The last test calls the cache directly, because it checks failure categories and
 * cleanup.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startGitHub } from "../../tests/github-server.ts";
import { originalFs } from "../common/original-fs.ts";
import { WorkspaceStore } from "../local-work/workspace-state.ts";
import type { QuestionOptions } from "../questions/question-relay.ts";
import { createReferenceTools } from "./agent-tools.ts";
import { createReferences } from "./repository-cache.ts";

const github = await startGitHub();
let root = "";
let asked: string[] = [];
/**
 * Index of the button that the person clicks: 0 approves the fetch, 1 refuses it.
 */
let answer = 0;
let run = 0;
let call = async (_tool: string, _args: Record<string, unknown>) => "";

beforeEach(() => {
  vi.stubEnv("GIT_CONFIG_GLOBAL", github.settings);
  github.config();
  // The space in the folder name makes a command fail that doesn't quote its paths.
  root = join(github.home, `cache ${++run}`);
  mkdirSync(root);
  [asked, answer] = [[], 0];
  const tools = createReferenceTools({
    store: new WorkspaceStore(join(github.home, `workspace ${run}.json`)),
    references: createReferences(root),
    // A call with `directory` counts as coming from another project. Calls with neither field
    // belong to `/work/shop`.
    resolveToolDir: async ({ directory, path }) => `${directory ?? path ?? "/work/shop"}`,
    async ask({ message }: QuestionOptions) {
      asked.push(message);
      return { response: answer, checkboxChecked: false };
    },
  });
  call = async (tool, args) => {
    const { text, isError } = await tools(tool, args);
    // The prefix lets one string comparison check both the text and the error flag.
    return `${isError ? "error: " : ""}${text}`;
  };
});
// Needed because the last test replaces PATH and the git settings, which would break later git
// commands.
afterEach(() => vi.unstubAllEnvs());

const numbered = (count: number, line = (at: number) => `line ${at}`) =>
  `${Array.from({ length: count }, (_, at) => line(at + 1)).join("\n")}\n`;

test("fetches a repository with the person's approval, runs nothing in it, and reads nothing outside it", async () => {
  // The script below appends to this file whenever it runs, so the file exists if git ran any of
  // the programs set up here. `cat` passes the input on, so that the script also works as a filter
  // and git has no reason to fail.
  const witness = join(github.home, "ran");
  const script = join(github.home, "witness.sh");
  writeFileSync(script, `#!/bin/sh\necho "$0 $*" >> "${witness}"\ncat\n`, { mode: 0o755 });
  // The hooks are offered in two ways: directly through `core.hooksPath`, and through
  // `init.templateDir`, from which git copies hooks into new repositories.
  const hooks = join(github.home, "template/hooks");
  mkdirSync(hooks, { recursive: true });
  for (const name of ["post-checkout", "reference-transaction"]) {
    writeFileSync(join(hooks, name), readFileSync(script), { mode: 0o755 });
  }
  // Settings of the person that a repository could use to run programs.
  github.config(
    `[filter "own"]\n\tsmudge = ${script}\n\trequired = true\n[core]\n\tfsmonitor = ${script}\n\thooksPath = ${hooks}\n\tautocrlf = true\n[init]\n\ttemplateDir = ${join(github.home, "template")}\n[submodule]\n\trecurse = true\n`,
  );
  // Returns the commit's hash, which becomes the submodule entry of `acme/web` below.
  const other = github.commit("acme/part", { "part.txt": "A part\n" });
  // Each file tests one rule or limit. For example, `big.csv` has 600,000 lines of 4 bytes, which
  // is 2,400,000 bytes or 2344 KB, and the zero byte makes `picture.png` binary. `app/i` is there
  // because `[id]`, read as a glob pattern, would match it.
  const files = {
    ".gitattributes": "*.txt filter=own text eol=crlf\n",
    ".gitmodules": '[submodule "part"]\n\tpath = part\n\turl = https://github.com/acme/part.git\n',
    "notes.txt": "One\nTwo\n",
    "app/[id]/page.tsx": "export const id = 1;\n",
    "app/i/page.tsx": "export const id = 2;\n",
    "long.md": numbered(3_000),
    "many.md": numbered(250, () => "a Match"),
    "wide.js": "x".repeat(5_000),
    "picture.png": Buffer.from([1, 0, 2]),
    "big.csv": "1,2\n".repeat(600_000),
    ...Object.fromEntries(Array.from({ length: 600 }, (_, at) => [`icons/${at}.svg`, "<svg/>"])),
    "icons/z/last.svg": "<svg/>",
  };
  // Mode 160000 marks a submodule entry, which git can store without having that commit. The link
  // to `/etc` is committed as a link, so its content is just the target path.
  const sha = github.commit("acme/web", files, (git, dir) => {
    git("update-index", "--add", "--cacheinfo", `160000,${other},part`);
    symlinkSync("/etc", join(dir, "etc"));
    git("add", "etc");
  });

  expect(await call("add", { repo: "https://github.com/Acme/Web" })).toBe(
    [
      `Fetched and attached Acme/Web (commit ${sha.slice(0, 7)}) as a read-only reference.`,
      'Read it with velmo_reference_read and velmo_reference_search, `repo: "Acme/Web"`.',
      "",
      "Top level:",
      ...["app/", "icons/", "part/", ".gitattributes", ".gitmodules", "big.csv", "etc", "long.md", "many.md"],
      ...["notes.txt", "picture.png", "wide.js"],
    ].join("\n"),
  );
  expect(asked).toEqual(["Fetch Acme/Web from GitHub as a reference?"]);
  expect(existsSync(witness)).toBe(false);
  // The folder name is in lower case although the repository was added as `Acme/Web`, so other
  // spellings find the same copy.
  const copy = join(root, "acme__web/_default");
  // The line ends stay as committed, despite `eol=crlf` in the repository and `autocrlf` in the
  // person's settings.
  expect(readFileSync(join(copy, "notes.txt"), "utf8")).toBe("One\nTwo\n");
  // The submodule's folder is empty: its repository isn't fetched, even with `submodule.recurse`
  // set.
  expect(readdirSync(join(copy, "part"))).toEqual([]);

  const outside = "error: That path is outside the reference (or inside its .git folder).";
  const link = join(copy, "app/out");
  // The path `app/out/gitconfig` looks as if it were inside the copy. Only resolving the link
  // shows that it leads outside.
  symlinkSync(github.home, link);
  const read = (path: string, more = {}) => call("read", { repo: "acme/web", path, ...more });
  // `_default2` begins with the name of the copy's folder, so a plain prefix check would accept
  // it. `.GIT` matters on file systems that ignore case. The committed link `etc` may be read, but
  // returns its target instead of following it.
  for (const [path, expected] of [
    ["../../", outside],
    ["app/../../_default2", outside],
    [".git/config", outside],
    ["app/../.GIT/nothing", outside],
    ["app/out/gitconfig", outside],
    ["etc", "Acme/Web: etc\n1: /etc"],
    ["/app/../notes.txt", "Acme/Web: notes.txt\n1: One\n2: Two"],
    ["app\\i", "Acme/Web: app/i\npage.tsx"],
    ["none.md", "error: There is no none.md in the reference."],
    ["picture.png", "error: picture.png is a binary file."],
    ["big.csv", "error: big.csv is 2344 KB, too large to read; search it instead."],
    ["wide.js", `Acme/Web: wide.js\n1: ${"x".repeat(2_000)}…`],
  ]) {
    expect(await read(path!), path).toBe(expected);
  }
  rmSync(link);
  expect(await read("long.md")).toMatch(/^400: line 400\n\(lines 1–400 of 3000; read on with offset 401\)$/m);
  // Only 11 lines are left from 2990 on, so the result ends with the last line and has no note
  // about reading on.
  expect(await read("long.md", { offset: 2_990, limit: 50 })).toMatch(
    /^Acme\/Web: long.md\n2990: line 2990\n[\s\S]*\n3000: line 3000$/,
  );
  // The folder has 601 entries: 600 icons and `z/`. The 502 lines are the heading, 500 entries and
  // the note about the other 101. Folders come first, or `z/` would be among the missing ones.
  const icons = (await read("icons")).split("\n");
  expect([icons.length, icons[1], icons.at(-1)]).toEqual([502, "z/", "… and 101 more"]);

  const search = (pattern: string, more = {}) => call("search", { repo: "acme/web", pattern, ...more });
  // The `+` must work as a repetition, as in extended regular expressions. Of 250 matches, 200 are
  // shown, plus one line for the other 50.
  const matches = (await search("a +match", { ignore_case: true })).split("\n");
  expect([matches.length, matches[199], matches[200]]).toEqual([
    201,
    "many.md:200:a Match",
    "… and 50 more matches; narrow the search with `path`.",
  ]);
  expect(await search("a +match")).toBe("No matches in Acme/Web.");
  expect(await search("const id", { path: "app/[id]" })).toBe("app/[id]/page.tsx:1:export const id = 1;");
  // `git grep` has an option of this name that starts a program. The pattern must be searched for
  // as text.
  expect(await search("--open-files-in-pager=touch")).toBe("No matches in Acme/Web.");
  expect(await search("x", { path: "../" })).toBe(outside);
  expect(await search("a(")).toMatch(/^error: The search failed: .*\(/);
  // Checked again, because git may also call `core.fsmonitor` when it merely reads a repository.
  expect(existsSync(witness)).toBe(false);
});

test("each project asks once, and its references survive a deleted cache", async () => {
  const first = github.commit("acme/theme", { "a.css": "a{}" }, (git) => void git("checkout", "-q", "-B", "main"));
  const repo = "acme/theme";
  answer = 1;
  expect(await call("add", { repo })).toMatch(/^error: The user did not approve fetching this repository/);
  expect(await call("read", {})).toMatch(/^No reference repositories are attached/);
  expect(await call("add", { repo: "https://gitlab.com/acme/theme" })).toMatch(/^error: Give the repository as/);
  expect(await call("add", { repo, ref: "--all" })).toBe('error: "--all" is not a branch, tag or commit name git accepts.');
  // The one question is from the refused fetch. A wrong address or ref must be rejected before the
  // person is asked.
  expect(asked).toHaveLength(1);
  // No request may reach the server before the approval.
  expect(github.requests.filter((line) => line.includes(repo))).toEqual([]);

  answer = 0;
  await call("add", { repo });
  // The callback runs before the new commit is made, so `next` points to the first commit while
  // `main` moves on to the second.
  const second = github.commit(repo, { "b.css": "b{}" }, (git) => void git("branch", "-f", "next"));
  // Without `refresh`, the project keeps the first commit although the server has a newer one, and
  // no question is asked.
  expect(await call("add", { repo })).toContain(`Attached the cached copy of acme/theme (commit ${first.slice(0, 7)})`);
  expect(asked).toHaveLength(2);
  // The cached files are shared between projects, but the approval isn't.
  expect(await call("add", { repo, directory: "/work/other" })).toContain("Attached the cached copy of");
  expect(asked).toHaveLength(3);
  expect(await call("add", { repo, refresh: true })).toContain(`Fetched and attached acme/theme (commit ${second.slice(0, 7)})`);
  expect(asked).toHaveLength(4);

  // The list of attached references is in the workspace file, outside this folder. The next read
  // can therefore fetch the repository again under the earlier approval.
  rmSync(root, { recursive: true });
  expect(await call("read", { repo, path: "b.css" })).toBe("acme/theme: b.css\n1: b{}");
  // Git must not take a damaged copy for a part of a surrounding repository.
  const kept = join(root, "acme__theme/_default/.git");
  // Puts a valid repository above the copy. Once HEAD is gone, git no longer recognizes the copy's
  // own `.git` and would continue its search in the parent folders, where it finds this one.
  cpSync(kept, join(root, ".git"), { recursive: true });
  rmSync(join(kept, "HEAD"));
  expect(await call("search", { repo, pattern: "b" })).toBe("b.css:1:b{}");
  expect(asked).toHaveLength(4);

  // A name without a branch means the reference without a branch, or else the only one of that repository.
  await call("add", { repo, ref: "next", directory: "/work/new" });
  // `next` is the only reference to this repository in the project, so the bare name is enough.
  expect(await call("read", { repo, directory: "/work/new" })).toMatch(/^acme\/theme@next: \./);
  await call("add", { repo, ref: second, directory: "/work/new" });
  // Now two references match the bare name and neither is without a ref, so the tool lists both
  // instead of choosing one.
  expect(await call("read", { repo, directory: "/work/new" })).toBe(
    [
      "error: acme/theme is not attached to this project.",
      "References attached to this project (read-only):",
      `- acme/theme@next (commit ${first.slice(0, 7)})`,
      `- acme/theme@${second} (commit ${second.slice(0, 7)})`,
    ].join("\n"),
  );
});

test("a failed fetch returns the reason, keeps the old copy and leaves no files behind", async () => {
  github.commit("acme/area-403", { "a.txt": "old" });
  // Makes a repository that is small to download but has 2,200 files of 1 MB, so about 2.2 GB,
  // when checked out.
  const large = (git: (...args: string[]) => string, dir: string) => {
    // One small file under thousands of names.
    writeFileSync(join(dir, "zeros"), Buffer.alloc(1_000_000));
    const blob = git("hash-object", "-w", "zeros");
    rmSync(join(dir, "zeros"));
    // The input format of `git update-index --index-info`: mode, hash, a tab and the path.
    const index = Array.from({ length: 2_200 }, (_, at) => `100644 ${blob}\tzeros/${at}\n`).join("");
    writeFileSync(join(dir, "../index"), index);
    // `git` takes arguments but no input here. An alias that starts with `!` runs in a shell,
    // which can redirect the list from a file.
    git("config", "alias.many", `!git update-index --index-info < "${join(dir, "../index")}"`);
    git("many");
  };
  github.commit("acme/large", {}, large);
  const { fetchReference, removeUnused } = createReferences(root);
  const reference = (name: string, ref: string | null = null) => ({ owner: "acme", repo: name, ref });
  const fetched = await fetchReference(reference("area-403"));

  const access = /^GitHub did not give access to that repository/;
  // A missing and a private repository give the same message. The branch `fix-403` must give
  // `ref`: its name contains an HTTP status, which a search for 403 in git's output would mistake
  // for denied access.
  for (const [what, options, category, message] of [
    [reference("nothing"), {}, "auth", access],
    [reference("private"), {}, "auth", access],
    [reference("area-403", "fix-403"), {}, "ref", "The repository has no branch, tag or commit by that name."],
    [reference("large"), {}, "too-large", /too large/],
    [reference("endless"), { timeoutMs: 2_000 }, "timeout", /^Fetching acme\/endless took longer than/],
  ] as const) {
    expect(await fetchReference(what, options), what.repo).toEqual({
      ok: false,
      category,
      message: expect.stringMatching(message),
    });
  }
  // Taken before the spy replaces it, so that the mock can pass other renames on to the real
  // function.
  const { rename } = originalFs.promises;
  const move = vi.spyOn(originalFs.promises, "rename").mockImplementation(async (from, to) => {
    // Fails just the move of the newly fetched folder, the moment when the old copy could get
    // lost.
    if (/fetching-\d+-\d+$/.test(String(from))) throw new Error("The new copy can't be moved.");
    await rename(from, to);
  });
  expect(await fetchReference(reference("area-403"), { refresh: true })).toMatchObject({ ok: false });
  move.mockRestore();
  // The same commit with `reused` set shows that the old copy is still in place and usable.
  expect(await fetchReference(reference("area-403"))).toEqual({ ...fetched, reused: true });
  // Redirects GitHub to a local port on which no server is expected, so that the connection fails.
  vi.stubEnv("GIT_CONFIG_GLOBAL", join(github.home, "unreachable"));
  writeFileSync(join(github.home, "unreachable"), '[url "http://127.0.0.1:9/"]\n\tinsteadOf = https://github.com/\n');
  expect(await fetchReference(reference("area-403"), { refresh: true })).toMatchObject({ category: "network" });
  expect(await fetchReference(reference("area-403"))).toEqual({ ...fetched, reused: true });
  const copies = () => readdirSync(root).flatMap((name) => readdirSync(join(root, name)));
  // Neither the failed fetches nor the failed move may leave a folder behind.
  expect(copies()).toEqual(["_default"]);
  // Passes a later time as the present instead of waiting. The copy must survive 89 days without
  // use and be gone after 91.
  const inDays = (days: number) => removeUnused(Date.now() + days * 24 * 60 * 60_000);
  await inDays(89);
  expect(copies()).toEqual(["_default"]);
  // Git can't be found in this folder, so the fetch fails before it starts.
  vi.stubEnv("PATH", github.home);
  expect(await fetchReference(reference("area-403"), { refresh: true })).toMatchObject({ category: "git-missing" });
  // Three bytes are the content `old`, so the copy also survives this failure.
  expect(statSync(join(root, "acme__area-403/_default/a.txt")).size).toBe(3);
  // PATH still lacks git here, so the cleanup has to work without it.
  await inDays(91);
  expect(copies()).toEqual([]);
});
