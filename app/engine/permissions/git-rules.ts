/** Rules for read-only Git commands, and for what they may show. */
import { execFile } from "node:child_process";
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { devNull } from "node:os";
import { isAbsolute, join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { isSecretFile } from "../../common/looks-secret.ts";
import { followPath, type Places } from "./path-access.ts";
import { commandsIn } from "./shell-parser.ts";

const COMMON = "--oneline --graph --stat --shortstat --numstat --name-only --name-status --no-color --decorate --cached --staged";
const READ_ONLY_OPTIONS: Readonly<Record<string, string>> = {
  status: "-s --short -b -sb --branch --porcelain --porcelain=v1 --porcelain=v2 -u -uno -uall",
  log: `${COMMON} --all --merges --no-merges --reverse --first-parent --follow`,
  diff: `${COMMON} -w --ignore-all-space --word-diff`,
  show: COMMON,
  branch: "-a -r -v -vv --all --list --show-current --remotes",
  tag: "-l --list",
  // The value of `-L` may be the next word.
  blame: "-w -L",
  "ls-files": "-m -o -d --others --modified --deleted --exclude-standard",
  "rev-parse": "--show-toplevel --abbrev-ref --short --git-dir --is-inside-work-tree",
};
/** `%G` or `%+G` in a format starts the program that checks signatures. */
const WITH_VALUE =
  /^(?:-\d+|-n\d*|-U\d+|-L\d+,\d+|--(?:max-count|unified|since|until|after|before|author|format|pretty|date|grep)=(?!.*%[-+ ]?G).*)$/s;
/**
 * Options that override the settings of the repository, with which Git would enter submodules, and then run the programs that their own
 * settings name.
 */
const LIMITS: Readonly<Record<string, string[]>> = {
  status: ["--ignore-submodules=dirty"],
  diff: ["--ignore-submodules=dirty", "--submodule=short"],
  show: ["--ignore-submodules=dirty", "--submodule=short"],
};

/** Options with which `git log` prints the changed lines of files. */
const PATCH = /^(?:-U|--unified)/;
/** Matches `HEAD:path`, a file in a commit. Searches such as `:/text` or `HEAD^{/a:b}` find a commit instead. */
const FILE_OF_PAST = /^([\w./~^@-]+):(.+)$/s;
/** Matches a path outside the repository's folder. A manipulated index may contain such paths. */
const OUTSIDE = /^(?:[/\\]|[a-z]:)|(?:^|[/\\])\.\.(?:[/\\]|$)/i;
/** Matches a word that Git may take for an object id, even if a file has that name. */
const HASH = /(?:^|-g)[\da-f]{4,}$/i;

/** Matches the folder of a repository. Its objects contain committed secrets, and its settings may contain passwords. */
export const GIT_FOLDER = /(?:^|[/\\])\.git(?:[/\\]|$)/i;
/** Matches ".." behind the name of a folder. If it is a link, Git takes this path for another one than the system does. */
const LEADS_BACK = /(?:^|[/\\])(?!\.\.?[/\\])[^/\\]+(?:[/\\]+\.)*[/\\]+\.\.(?:[/\\]|$)/;

/** Sections of a repository's configuration that can't run programs or include other files. */
const PLAIN_SECTIONS = /^\[(?:core|remote "[^"]*"|branch "[^"]*"|user|pull|push|init|submodule "[^"]*"|gc|merge|rebase|lfs)\]$/;
const PROGRAM_KEYS =
  /^(?:fsmonitor|sshcommand|gitproxy|editor|pager|askpass|attributesfile|excludesfile|worktree|uploadpack|receivepack|vcs|tool|guitool|alternaterefscommand|recentobjectshook|storage)$/;
/** Matches the settings with which Git enters submodules to find changes or to push, and then runs the programs that their settings name. */
const ENTERS_SUBMODULE = /^(?:ignore\b(?!\s*=\s*(?:all|dirty)$)|recurseSubmodules\b)/i;

/** Options and refspecs with which `git push` deletes commits or branches on the server. */
const TAKES_AWAY = /^(?:--(?:force|mirror|delete|prune)|-[a-z]*[fd]|\+.|:[^:])/;
/** Whether a command line contains a `git push` that may delete commits on the server, also those of collaborators. */
export const isDestructivePush = (text: string) =>
  commandsIn(text).some((command) => {
    const given = command.words.map((word) => word.text);
    // Another program, such as `sh -c`, may get the whole command as one word.
    const words = given[0] === "git" ? given : given.flatMap((word) => word.split(/\s+/));
    const [git, push] = [words.indexOf("git"), words.indexOf("push")];
    return git >= 0 && push > git && words.slice(push).some((word) => TAKES_AWAY.test(word));
  });

/** Environment for every command of the agent. It prevents Git from running programs that nested repositories configure. */
export const GIT_LIMITS = {
  GIT_CONFIG_COUNT: "3",
  GIT_CONFIG_KEY_0: "diff.ignoreSubmodules",
  GIT_CONFIG_VALUE_0: "dirty",
  GIT_CONFIG_KEY_1: "safe.bareRepository",
  GIT_CONFIG_VALUE_1: "explicit",
  GIT_CONFIG_KEY_2: "status.submoduleSummary",
  GIT_CONFIG_VALUE_2: "false",
  GIT_TERMINAL_PROMPT: "0",
};
/**
 * Environment for commands that run without the person's permission. Git then runs no hooks, such as `post-index-change` after `git
 * status`, and fetches no missing objects of a partial clone, because the repository names the program that fetches them.
 */
export const READ_ONLY_GIT_LIMITS = {
  ...GIT_LIMITS,
  GIT_CONFIG_COUNT: "4",
  GIT_CONFIG_KEY_3: "core.hooksPath",
  GIT_CONFIG_VALUE_3: devNull,
  GIT_OPTIONAL_LOCKS: "0",
  GIT_NO_LAZY_FETCH: "1",
  GIT_ALLOW_PROTOCOL: "none",
};

/** `run`: the words to run. `operands`: commits, branches and paths. */
type GitLook = { run: string[]; operands: string[] };
/** Returns null if a Git command isn't read-only. */
export function readOnlyGit(words: readonly string[]): GitLook | null {
  const [verb = "", ...rest] = words[1] === "--no-pager" ? words.slice(2) : words.slice(1);
  // `git stash list` takes the options of `git log`.
  if (verb === "stash" && rest[0] === "list") {
    const look = readOnlyGit(["git", "log", ...rest.slice(1)]);
    return look && { ...look, run: ["git", verb, ...rest] };
  }
  const options = Object.hasOwn(READ_ONLY_OPTIONS, verb) ? READ_ONLY_OPTIONS[verb]!.split(" ") : null;
  const operands = rest.filter((word) => !word.startsWith("-"));
  const known = (word: string) => word === "--" || !word.startsWith("-") || options?.includes(word) || WITH_VALUE.test(word);
  if (!options || !rest.every(known) || (verb === "log" && rest.some((word) => PATCH.test(word)))) return null;
  // With operands, these commands create a branch or a tag.
  if ((verb === "branch" || verb === "tag") && operands.length) return null;
  // `showsSecrets` checks words such as `HEAD:path`, but not after "--", where the ":" is part of a path.
  const end = rest.indexOf("--");
  const paths = verb === "diff" || verb === "show" ? (end < 0 ? [] : rest.slice(end)) : operands;
  if (paths.some((word) => word.includes(":")) || operands.some((word) => LEADS_BACK.test(word))) return null;
  return { run: ["git", verb, ...(LIMITS[verb] ?? []), ...rest], operands };
}

/**
 * Returns a function that returns the words to run for a Git command, or null if it isn't read-only or may show what the agent must not see.
 * For all commands of a line, the repository is scanned once.
 */
export function createGitCheck(cwd: string, places: Places) {
  const repository = { exists: (path: string) => existsSync(join(cwd, path)), git: (args: string[]) => askGit(args, cwd) };
  let isPlain: Promise<boolean> | undefined;

  return async (words: readonly string[]): Promise<string[] | null> => {
    const look = readOnlyGit(words);
    if (!look) return null;
    isPlain ??= isPlainRepository(cwd, places.root);
    if (!(await isPlain)) return null;
    for (const word of look.operands) {
      // `HEAD:path` names a file in a commit.
      const path = word.replace(/^[^:]*:/, "");
      if (places.placeOf(path, cwd) !== "open" || GIT_FOLDER.test(followPath(path, cwd)!)) return null;
    }
    return (await showsSecrets(look.run, repository)) ? null : look.run;
  };
}

type Repository = {
  /** Whether a path exists, relative to the command's working folder. */
  exists: (path: string) => boolean | Promise<boolean>;
  /** Runs Git there and returns its output. Rejects if Git fails. */
  git: (args: string[]) => Promise<string>;
};

/**
 * Whether a read-only Git command would show files with secrets, or files outside the repository. Git itself lists the files that the output
 * would contain. Returns true if Git fails. `words` begin like those of `readOnlyGit`.
 */
export async function showsSecrets([, verb = "", ...rest]: readonly string[], { exists, git }: Repository): Promise<boolean> {
  if (verb !== "diff" && verb !== "show") return false;
  const isHidden = (name: string) => isSecretFile(name) || OUTSIDE.test(name);
  /** Whether the word is a plain file of a commit, and no object id or folder. The listing names the file with its whole path. */
  async function isOpenFile(word: string, [, commit = "", path = ""]: string[]): Promise<boolean> {
    const from = /^\.\.?\//.test(path) ? "--full-name" : "--full-tree";
    const [, id, name = ""] = /^\d+ blob (\w+)\t([^\0]+)\0$/.exec(await git(["ls-tree", "-z", from, commit, "--", path])) ?? [];
    return (await git(["rev-parse", "--verify", "--quiet", word])).trim() === id && !isHidden(name);
  }
  const end = rest.indexOf("--");
  const named = (end < 0 ? rest : rest.slice(0, end)).filter((word) => !word.startsWith("-"));
  const files: string[] = [];
  try {
    // Allow only commits, their files, and paths. The object id of a file's content doesn't reveal the file's name.
    for (const word of named) {
      const file = FILE_OF_PAST.exec(word);
      if (file) {
        if (!(await isOpenFile(word, file))) return true;
        files.push(word);
        continue;
      }
      if (end < 0 && !HASH.test(word) && (await exists(word))) continue;
      for (const commit of word.split(/\.{2,3}/).filter(Boolean))
        await git(["rev-parse", "--verify", "--quiet", `${commit}^{commit}`]);
    }
    if (verb === "show" && named.length && files.length === named.length) return false;
    // Leave out `HEAD:path`: Git would print the whole file, and its last line would run into the first file name.
    const words = rest.filter(
      (word) =>
        !(verb === "show" && files.includes(word)) &&
        !/^--(?:stat|shortstat|numstat|name-\w+|format|pretty|graph|oneline)/.test(word),
    );
    const asked = [verb, "--name-only", "-z", "--no-renames", ...(verb === "show" ? ["--format="] : []), ...words];
    return (await git(asked)).split(/[\0\n]/).some(isHidden);
  } catch {
    return true;
  }
}

async function askGit(words: string[], cwd: string): Promise<string> {
  const { stdout } = await promisify(execFile)("git", words, {
    cwd,
    env: { ...process.env, ...READ_ONLY_GIT_LIMITS },
    timeout: 3_000,
    maxBuffer: 8 * 1024 * 1024,
    windowsHide: true,
  });
  return stdout;
}

/** Whether the repository that Git uses for a folder is inside the task's folder, with all its settings, and configures no programs. */
async function isPlainRepository(cwd: string, root: string): Promise<boolean> {
  try {
    // Ask Git for the repository: it skips folders that only look like one, and may read the settings of another one.
    const [git = "", shared = "", ...more] = (await askGit(["rev-parse", "--absolute-git-dir", "--git-common-dir"], cwd)).split(
      "\n",
    );
    // A path may contain a line break.
    if (more.length !== 1) return false;
    const inside = relative(realpathSync(root), git);
    return (
      // Only a folder with this name is protected from the commands that run before Git.
      /^(?!\.\.[\\/])(?:.*[\\/])?\.git$/s.test(inside) &&
      !isAbsolute(inside) &&
      relative(realpathSync(resolve(cwd, shared)), git) === "" &&
      !existsSync(join(git, "config.worktree")) &&
      (await isSelfContained(git)) &&
      isPlainConfig(readFileSync(join(git, "config"), "utf8"))
    );
  } catch {
    return false;
  }
}

/** Whether a repository contains all its files and objects. Links and alternates could lead to those of other projects. */
async function isSelfContained(git: string): Promise<boolean> {
  const entries = await readdir(git, { withFileTypes: true, recursive: true });
  return !entries.some((entry) => entry.isSymbolicLink()) && !existsSync(join(git, "objects/info/alternates"));
}

/** Whether a repository's configuration file names no programs and includes no other files. */
export function isPlainConfig(config: string): boolean {
  return config.split(/\r?\n/).every((line) => {
    const text = line.trim();
    if (!text || /^[#;]/.test(text)) return true;
    if (text.startsWith("[")) return PLAIN_SECTIONS.test(text);
    const key = /^([\w-]+)\s*(?:=|$)/.exec(text)?.[1];
    return key !== undefined && !PROGRAM_KEYS.test(key.toLowerCase()) && !ENTERS_SUBMODULE.test(text) && !text.endsWith("\\");
  });
}
