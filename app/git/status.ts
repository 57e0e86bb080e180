import { existsSync, realpathSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { GitAnswer, GitCounts, GitRepository, GitStatus } from "../bridge/workspace-records.ts";
import { failure, redactUrl, refusal } from "./failures.ts";
import { EMPTY_VARIABLE, type GitRun, readGit } from "./run-git.ts";

/**
 * Returns Git arguments that disable all filters, also global ones: a global filter may run programs that the repository's settings name.
 * Returns the failed run if the settings can't be read.
 */
export async function withoutFilters(dir: string): Promise<string[] | GitRun> {
  const named = await readGit(dir, ["config", "--null", "--name-only", "--get-regexp", "^filter\\."]);
  // `git config` exits with 1 if nothing matches.
  if (named.code !== 0 && named.code !== 1) return named;
  const names = [...new Set(named.stdout.split("\0").filter(Boolean))];
  // `-c` splits at the first "=", so names that contain "=" need `--config-env`.
  return names.flatMap((name) => (name.includes("=") ? [`--config-env=${name}=${EMPTY_VARIABLE}`] : ["-c", `${name}=`]));
}

/**
 * Returns files that `git status` lists as modified but that have the times stored in the index. Git compares the content of files written
 * at the same moment as the index. With filters disabled, this comparison reports filtered files, such as Git LFS files, as modified.
 */
async function leftAsTheyWere(dir: string, root: string, listed: string): Promise<Set<string>> {
  const changed = new Set(listed.split("\0").flatMap((entry) => (entry.startsWith(" M ") ? [entry.slice(3)] : [])));
  const left = new Set<string>();
  if (!changed.size) return left;
  const filtered = [".", ":(exclude,attr:!filter)"];
  const known = await readGit(dir, [..."ls-files --debug -z --full-name --".split(" "), ...filtered]);
  const entries = known.stdout.matchAll(/([^\0]+)\0 +ctime: (.*)\n +mtime: (.*)\n.*\n.*\n.*\n/g);
  for (const [, path = "", ctime, mtime] of entries) {
    if (!changed.has(path)) continue;
    const now = await lstat(join(root, path), { bigint: true }).catch(() => null);
    // ctime reveals a changed executable bit. Windows has no such bit.
    const isSame = now && isAt(now.mtimeNs, mtime) && (process.platform === "win32" || isAt(now.ctimeNs, ctime));
    if (isSame) left.add(path);
  }
  return left;
}
const isAt = (time: bigint, written = "") => `${time / 1_000_000_000n}:${time % 1_000_000_000n}` === written;

const real = (dir: string) => {
  try {
    return realpathSync.native(dir);
  } catch {
    return resolve(dir);
  }
};

/** Returns the state of the repository that contains the folder. Never rejects. */
export async function gitStatus(dir: string): Promise<GitStatus> {
  if (!existsSync(dir)) return { ok: false, category: "missing-folder", message: "The folder does not exist." };
  // Must run first: any command that reads files could start a filter.
  const filters = await withoutFilters(dir);
  if (!Array.isArray(filters)) return failure("status", filters) as GitStatus;
  const reading = readGit(dir, [
    ...filters,
    // Changes inside a submodule can't be committed here, and scanning them would apply the submodule's own settings.
    ..."status --porcelain=v1 -z -b --untracked-files=all --ignore-submodules=dirty".split(" "),
    // Limited to this folder: the repository around it may be the whole home folder.
    ...["--", "."],
  ]);
  // Sequential, because starting a process blocks the main process.
  const places = await readGit(dir, ["rev-parse", "--absolute-git-dir", "--show-toplevel"]);
  const remotes = await readGit(dir, ["remote", "-v"]);
  const last = await readGit(dir, ["log", "-1", "--format=%h %s"]);
  const status = await reading;
  if (places.missing) return { ok: false, category: "git-missing", message: "Git is not installed." };
  const failed = [places, status].find(({ code }) => code !== 0);
  if (failed) {
    const answer = failure("status", failed);
    return answer.category === "not-repo" ? { ok: true, repo: false } : (answer as GitStatus);
  }
  const [, own = "", top = ""] = /^(.*?)\r?\n(.*?)\r?\n$/s.exec(places.stdout) ?? [];
  const root = resolve(dir, top);
  const read = parsePorcelain(status.stdout, filters.length ? await leftAsTheyWere(dir, root, status.stdout) : undefined);
  const isUnderWay = (file: string) => existsSync(join(own, file));
  const rebases = isUnderWay("rebase-merge") || isUnderWay("rebase-apply");
  const changes = Object.values(read.counts).reduce((sum, count) => sum + count, 0);
  return {
    ok: true,
    repo: true,
    root,
    nested: real(root).toLowerCase() !== real(dir).toLowerCase(),
    ...read,
    remotes: [...remotes.stdout.matchAll(/^(\S+)\s+(.+?)\s+\(push\)/gm)].map(([, name = "", url = ""]) => ({
      name,
      url: redactUrl(url),
    })),
    underWay: rebases ? "rebase" : isUnderWay("MERGE_HEAD") ? "merge" : null,
    lastCommit: (last.code === 0 && last.stdout.trim()) || null,
    changes,
    clean: changes === 0,
  };
}

function kindOf(code: string): keyof GitCounts {
  if (code === "??") return "untracked";
  if (code.includes("U") || code === "AA" || code === "DD") return "conflicted";
  if (code[0] === "A") return "added";
  if (code.includes("D")) return "deleted";
  return code[0] === "R" ? "renamed" : "modified";
}

/** Parses the output of `git status --porcelain=v1 -z -b`. Skips files in `except` if they are only modified. */
export function parsePorcelain(out: string, except: ReadonlySet<string> = new Set()) {
  const counts: GitCounts = { modified: 0, added: 0, deleted: 0, renamed: 0, untracked: 0, conflicted: 0 };
  const read: Pick<GitRepository, "branch" | "upstream" | "ahead" | "behind" | "counts" | "files"> = {
    branch: null,
    upstream: null,
    ahead: 0,
    behind: 0,
    counts,
    files: [],
  };
  const entries = out.split("\0");
  for (let at = 0; at < entries.length; at++) {
    const entry = entries[at]!;
    if (!entry) continue;
    if (entry.startsWith("## ")) {
      const line = entry.slice(3).replace(/^(?:No commits yet on|Initial commit on) /, "");
      const [, branch, upstream, state = ""] = /^(.*?)(?:\.\.\.(\S+))?(?: \[(.*)\])?$/s.exec(line) ?? [];
      const number = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(state)?.[1] ?? 0);
      Object.assign(read, {
        branch: branch || null,
        upstream: upstream ?? null,
        ahead: number("ahead"),
        behind: number("behind"),
      });
      continue;
    }
    const code = entry.slice(0, 2);
    if (code === " M" && except.has(entry.slice(3))) continue;
    read.files.push({ path: entry.slice(3), code });
    counts[kindOf(code)]++;
    // The next entry is the old path of the file.
    if (/^[RC]/.test(code)) at++;
  }
  return read;
}

/**
 * Returns the status if the folder is the root of its repository, otherwise a failed result. Writing to a repository around the folder
 * would change files and settings outside the project. With `mayBeNested`, the folder may also be inside its repository.
 */
export async function ownRepository(
  dir: string,
  action: string,
  { mayBeNested = false } = {},
): Promise<GitRepository | (GitAnswer & { ok: false })> {
  const status = await gitStatus(dir);
  if (!status.ok) return { ...status, action };
  if (!status.repo) return refusal(action, "not-repo", "Initialize Git for this folder first.");
  if (status.nested && !mayBeNested) {
    const message = `This folder is inside another repository (${status.root}). Initialize Git in the project folder first.`;
    return refusal(action, "nested", message);
  }
  if (status.underWay !== "rebase") return status;
  return refusal(
    action,
    "conflict",
    "A rebase was begun here and isn’t finished. Ask the agent to finish it, or to call it off.",
  );
}
