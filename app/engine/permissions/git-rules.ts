/** Which Git commands only look, and at what. */
import { execFile } from "node:child_process";
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { isAbsolute, join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { isSecretFile } from "../../common/looks-secret.ts";
import type { Places } from "./path-access.ts";
import { commandsIn } from "./shell-parser.ts";

const COMMON =
  "--oneline --graph --all --stat --shortstat --numstat --name-only --name-status --no-color --decorate --cached --staged";
const LOOKS: Readonly<Record<string, string>> = {
  status: "-s --short -b --branch --porcelain --porcelain=v1 --porcelain=v2 -u -uno -uall",
  log: `${COMMON} --merges --no-merges --reverse --first-parent --follow`,
  diff: `${COMMON} -w --ignore-all-space --word-diff`,
  show: COMMON,
  branch: "-a -r -v -vv --all --list --show-current --remotes",
  blame: "-w",
  "ls-files": "-m -o -d --others --modified --deleted --exclude-standard",
  "rev-parse": "--show-toplevel --abbrev-ref --short --git-dir --is-inside-work-tree",
};
const WITH_VALUE =
  /^(?:-\d+|-n\d*|-U\d+|-L\d+,\d+|--(?:max-count|unified|since|until|after|before|author|format|pretty|date|grep)=.*)$/s;

/** With one of these a log shows what changed inside the files. */
const PATCH = /^(?:-U|--unified)/;
/** `HEAD:path`; its path was judged. A search such as `:/text` or `HEAD^{/a:b}` finds a commit instead. */
const FILE_OF_PAST = /^(?!.*\.\.)[\w./~^@-]+:/;
/** What may be the name of an object, whatever files there are. */
const HASH = /(?:^|-g)[\da-f]{4,}$/i;

/** Settings of a repository that name no program and lead nowhere else. */
const PLAIN_SECTIONS = /^\[(?:core|remote "[^"]*"|branch "[^"]*"|user|pull|push|init|submodule "[^"]*"|gc|merge|rebase)\]$/;
const PROGRAM_KEYS =
  /^(?:fsmonitor|hookspath|sshcommand|gitproxy|editor|pager|askpass|attributesfile|excludesfile|worktree|uploadpack|receivepack|vcs|tool|guitool|alternaterefscommand)$/;

/** With one of these a push takes away what is there: commits, or whole branches. */
const TAKES_AWAY = /^(?:--(?:force|mirror|delete|prune)|-[a-z]*[fd]|\+.|:[^:])/;
/** Whether a text pushes to a server in a way by which commits there may be lost, other people's too. */
export const takesFromServer = (text: string) =>
  commandsIn(text).some((command) => {
    const given = command.words.map((word) => word.text);
    // Another program may get the whole command as one word.
    const words = given[0] === "git" ? given : given.flatMap((word) => word.split(/\s+/));
    const [git, push] = [words.indexOf("git"), words.indexOf("push")];
    return git >= 0 && push > git && words.slice(push).some((word) => TAKES_AWAY.test(word));
  });

/** What a repository may not bring to a command: programs of nested repositories. Every command of the agent runs with it. */
export const GIT_LIMITS = {
  GIT_CONFIG_COUNT: "2",
  GIT_CONFIG_KEY_0: "diff.ignoreSubmodules",
  GIT_CONFIG_VALUE_0: "all",
  GIT_CONFIG_KEY_1: "safe.bareRepository",
  GIT_CONFIG_VALUE_1: "explicit",
  GIT_TERMINAL_PROMPT: "0",
};

/** What a Git command that only looks is about: commits, branches and paths. Null for every other command. */
export function lookedAtByGit([, verb = "", ...rest]: readonly string[]): string[] | null {
  // It is a log, and takes the options of one.
  if (verb === "stash" && rest[0] === "list") return lookedAtByGit(["git", "log", ...rest.slice(1)]);
  const options = Object.hasOwn(LOOKS, verb) ? LOOKS[verb]!.split(" ") : null;
  const operands = rest.filter((word) => !word.startsWith("-"));
  const known = (word: string) => word === "--" || !word.startsWith("-") || options?.includes(word) || WITH_VALUE.test(word);
  if (verb === "log" && rest.some((word) => PATCH.test(word))) return null;
  return options && rest.every(known) && !(verb === "branch" && operands.length) ? operands : null;
}

/** Whether a Git command only shows what the agent may see. */
export async function gitOnlyLooks(words: readonly string[], cwd: string, places: Places): Promise<boolean> {
  const operands = lookedAtByGit(words);
  if (!operands || !(await isPlainRepository(cwd, places.root))) return false;
  for (const word of operands) {
    // `HEAD:path` names a file of the past.
    const path = word.replace(/^[^:]*:/, "");
    if (isSecretFile(path)) return false;
    if (/^[/~]|(?:^|\/)\.\.(?:\/|$)/.test(path) || existsSync(join(cwd, path))) {
      if (places.placeOf(path, cwd) !== "open") return false;
    }
  }
  const repository = { exists: (path: string) => existsSync(join(cwd, path)), git: (args: string[]) => askGit(args, cwd) };
  return !(await showsSecrets(words, repository));
}

type Repository = {
  /** Whether a path seen from the folder that the command runs in is there. */
  exists: (path: string) => boolean | Promise<boolean>;
  /** What Git prints there; it fails when Git does. */
  git: (args: string[]) => Promise<string>;
};

/** Whether a command that looks shows what is in files with secrets. Git itself says which files an answer would be about. */
export async function showsSecrets([, verb = "", ...rest]: readonly string[], { exists, git }: Repository): Promise<boolean> {
  if (verb !== "diff" && verb !== "show") return false;
  const end = rest.indexOf("--");
  const named = (end < 0 ? rest : rest.slice(0, end)).filter((word) => !word.startsWith("-"));
  const others = named.filter((word) => !FILE_OF_PAST.test(word));
  if (verb === "show" && named.length && !others.length) return false;
  try {
    // The content of a file has a name of its own, which doesn't tell whose it is: only commits and paths will do.
    for (const word of others) {
      if (end < 0 && !HASH.test(word) && (await exists(word))) continue;
      for (const commit of word.split(/\.{2,3}/).filter(Boolean))
        await git(["rev-parse", "--verify", "--quiet", `${commit}^{commit}`]);
    }
    // A file of the past would be printed whole, and its last line run into the first name.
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
    env: { ...process.env, ...GIT_LIMITS },
    timeout: 3_000,
    maxBuffer: 8 * 1024 * 1024,
    windowsHide: true,
  });
  return stdout;
}

/** The repository that Git takes for a folder's lies inside the task's own, with all its settings, and names no program. */
async function isPlainRepository(cwd: string, root: string): Promise<boolean> {
  try {
    // Only Git knows which one that is: it passes over what merely looks like one, and may read the settings of another.
    const places = await askGit(["rev-parse", "--absolute-git-dir", "--git-common-dir"], cwd);
    const [git = "", shared = ""] = places.trimEnd().split(/\r?\n/);
    const inside = relative(realpathSync(root), git);
    return (
      /^(?!\.\.[\\/]).*\.git$/s.test(inside) &&
      !isAbsolute(inside) &&
      relative(realpathSync(resolve(cwd, shared)), git) === "" &&
      !existsSync(join(git, "config.worktree")) &&
      isPlain(readFileSync(join(git, "config"), "utf8"))
    );
  } catch {
    return false;
  }
}

function isPlain(config: string): boolean {
  return config.split(/\r?\n/).every((line) => {
    const text = line.trim();
    if (!text || /^[#;]/.test(text)) return true;
    if (text.startsWith("[")) return PLAIN_SECTIONS.test(text);
    const key = /^([\w-]+)\s*(?:=|$)/.exec(text)?.[1];
    return key !== undefined && !PROGRAM_KEYS.test(key.toLowerCase()) && !text.endsWith("\\");
  });
}
