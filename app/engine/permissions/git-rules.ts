/** Rules for read-only Git commands, and for what they may show. */
import { execFile } from "node:child_process";
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { devNull } from "node:os";
import { isAbsolute, join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { isSecretFile } from "../../common/looks-secret.ts";
import type { Places } from "./path-access.ts";
import { commandsIn } from "./shell-parser.ts";

const COMMON = "--oneline --graph --stat --shortstat --numstat --name-only --name-status --no-color --decorate --cached --staged";
const READ_ONLY_OPTIONS: Readonly<Record<string, string>> = {
  status: "-s --short -b --branch --porcelain --porcelain=v1 --porcelain=v2 -u -uno -uall",
  log: `${COMMON} --all --merges --no-merges --reverse --first-parent --follow`,
  diff: `${COMMON} -w --ignore-all-space --word-diff`,
  show: COMMON,
  branch: "-a -r -v -vv --all --list --show-current --remotes",
  blame: "-w",
  "ls-files": "-m -o -d --others --modified --deleted --exclude-standard",
  "rev-parse": "--show-toplevel --abbrev-ref --short --git-dir --is-inside-work-tree",
};
const WITH_VALUE =
  /^(?:-\d+|-n\d*|-U\d+|-L\d+,\d+|--(?:max-count|unified|since|until|after|before|author|format|pretty|date|grep)=.*)$/s;

/** Options with which `git log` prints the changed lines of files. */
const PATCH = /^(?:-U|--unified)/;
/**
 * Matches `HEAD:path`, a file in a commit, whose path was already checked. Searches such as `:/text` or `HEAD^{/a:b}` find a commit
 * instead.
 */
const FILE_OF_PAST = /^(?!.*\.\.)[\w./~^@-]+:/;
/** Matches a word that Git may take for an object id, even if a file has that name. */
const HASH = /(?:^|-g)[\da-f]{4,}$/i;

/** Sections of a repository's configuration that can't run programs or include other files. */
const PLAIN_SECTIONS = /^\[(?:core|remote "[^"]*"|branch "[^"]*"|user|pull|push|init|submodule "[^"]*"|gc|merge|rebase)\]$/;
const PROGRAM_KEYS =
  /^(?:fsmonitor|hookspath|sshcommand|gitproxy|editor|pager|askpass|attributesfile|excludesfile|worktree|uploadpack|receivepack|vcs|tool|guitool|alternaterefscommand|recentobjectshook)$/;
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
  GIT_CONFIG_COUNT: "2",
  GIT_CONFIG_KEY_0: "diff.ignoreSubmodules",
  GIT_CONFIG_VALUE_0: "dirty",
  GIT_CONFIG_KEY_1: "safe.bareRepository",
  GIT_CONFIG_VALUE_1: "explicit",
  GIT_TERMINAL_PROMPT: "0",
};
/**
 * Environment for commands that run without the person's permission. Git then runs no hooks, such as `post-index-change` after `git
 * status`, and fetches no missing objects of a partial clone, because the repository names the program that fetches them.
 */
export const READ_ONLY_GIT_LIMITS = {
  ...GIT_LIMITS,
  GIT_CONFIG_COUNT: "3",
  GIT_CONFIG_KEY_2: "core.hooksPath",
  GIT_CONFIG_VALUE_2: devNull,
  GIT_OPTIONAL_LOCKS: "0",
  GIT_NO_LAZY_FETCH: "1",
  GIT_ALLOW_PROTOCOL: "none",
};

/** Returns the operands of a read-only Git command: commits, branches and paths. Returns null for every other command. */
export function readOnlyGitOperands([, verb = "", ...rest]: readonly string[]): string[] | null {
  // `git stash list` takes the options of `git log`.
  if (verb === "stash" && rest[0] === "list") return readOnlyGitOperands(["git", "log", ...rest.slice(1)]);
  const options = Object.hasOwn(READ_ONLY_OPTIONS, verb) ? READ_ONLY_OPTIONS[verb]!.split(" ") : null;
  const operands = rest.filter((word) => !word.startsWith("-"));
  const known = (word: string) => word === "--" || !word.startsWith("-") || options?.includes(word) || WITH_VALUE.test(word);
  if (verb === "log" && rest.some((word) => PATCH.test(word))) return null;
  return options && rest.every(known) && !(verb === "branch" && operands.length) ? operands : null;
}

/**
 * Returns a function that tells whether a Git command is read-only and shows only what the agent may see. For all commands of a line, the
 * repository is scanned once.
 */
export function createGitCheck(cwd: string, places: Places) {
  const repository = { exists: (path: string) => existsSync(join(cwd, path)), git: (args: string[]) => askGit(args, cwd) };
  let isPlain: Promise<boolean> | undefined;

  return async (words: readonly string[]): Promise<boolean> => {
    const operands = readOnlyGitOperands(words);
    if (!operands) return false;
    isPlain ??= isPlainRepository(cwd, places.root);
    if (!(await isPlain)) return false;
    for (const word of operands) {
      // `HEAD:path` names a file in a commit.
      const path = word.replace(/^[^:]*:/, "");
      if (isSecretFile(path)) return false;
      if (/^[/~]|(?:^|\/)\.\.(?:\/|$)/.test(path) || repository.exists(path)) {
        if (places.placeOf(path, cwd) !== "open") return false;
      }
    }
    return !(await showsSecrets(words, repository));
  };
}

type Repository = {
  /** Whether a path exists, relative to the command's working folder. */
  exists: (path: string) => boolean | Promise<boolean>;
  /** Runs Git there and returns its output. Rejects if Git fails. */
  git: (args: string[]) => Promise<string>;
};

/**
 * Whether a read-only Git command would show files with secrets. Git itself lists the files that the output would contain. Returns true if
 * Git fails.
 */
export async function showsSecrets([, verb = "", ...rest]: readonly string[], { exists, git }: Repository): Promise<boolean> {
  if (verb !== "diff" && verb !== "show") return false;
  const end = rest.indexOf("--");
  const named = (end < 0 ? rest : rest.slice(0, end)).filter((word) => !word.startsWith("-"));
  const others = named.filter((word) => !FILE_OF_PAST.test(word));
  if (verb === "show" && named.length && !others.length) return false;
  try {
    // Allow only commits and paths. The object id of a file's content doesn't reveal the file's name.
    for (const word of others) {
      if (end < 0 && !HASH.test(word) && (await exists(word))) continue;
      for (const commit of word.split(/\.{2,3}/).filter(Boolean))
        await git(["rev-parse", "--verify", "--quiet", `${commit}^{commit}`]);
    }
    // Leave out `HEAD:path`: Git would print the whole file, and its last line would run into the first file name.
    const files = verb === "show" ? named.filter((word) => !others.includes(word)) : [];
    const words = rest.filter(
      (word) => !files.includes(word) && !/^--(?:stat|shortstat|numstat|name-\w+|format|pretty|graph|oneline)/.test(word),
    );
    const asked = [verb, "--name-only", "-z", "--no-renames", ...(verb === "show" ? ["--format="] : []), ...words];
    return (await git(asked)).split(/[\0\n]/).some(isSecretFile);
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
    const places = await askGit(["rev-parse", "--absolute-git-dir", "--git-common-dir", "--show-toplevel"], cwd);
    const [git = "", shared = "", top = ""] = places.trimEnd().split(/\r?\n/);
    const inside = relative(realpathSync(root), git);
    return (
      // Only a folder with this name is protected from the commands that run before Git.
      /^(?!\.\.[\\/])(?:.*[\\/])?\.git$/s.test(inside) &&
      !isAbsolute(inside) &&
      relative(realpathSync(resolve(cwd, shared)), git) === "" &&
      !existsSync(join(git, "config.worktree")) &&
      (await isSelfContained(git)) &&
      isPlainConfig(readFileSync(join(git, "config"), "utf8")) &&
      (await hasPlainSubmodules(top))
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

/** Whether Git ignores changes inside submodules. `.gitmodules` overrides `GIT_LIMITS`. */
async function hasPlainSubmodules(top: string): Promise<boolean> {
  const file = join(top, ".gitmodules");
  if (existsSync(file)) return isPlainConfig(readFileSync(file, "utf8"));
  // If the file was deleted, Git reads the staged or committed one.
  return !(await askGit(["status", "--porcelain", "--ignore-submodules=all", "-uno", "--", ".gitmodules"], top));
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
