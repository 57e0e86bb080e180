import { existsSync, realpathSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { GitAnswer, GitCounts, GitRepository, GitStatus } from "../bridge/workspace-records.ts";
import { failure, redactUrl, refusal } from "./failures.ts";
import { type GitRun, NOTHING, readGit } from "./run-git.ts";

/**
 * Arguments for Git with which files pass through no program: any of them, the person's own too, may start what the folder's settings
 * name. An answer of Git's where they can't be read.
 */
export async function withoutFilters(dir: string): Promise<string[] | GitRun> {
  const named = await readGit(dir, ["config", "--null", "--name-only", "--get-regexp", "^filter\\."]);
  // It ends with 1 where there are none.
  if (named.code !== 0 && named.code !== 1) return named;
  const names = [...new Set(named.stdout.split("\0").filter(Boolean))];
  // With "-c", a name would end at its first "=".
  return names.flatMap((name) => (name.includes("=") ? [`--config-env=${name}=${NOTHING}`] : ["-c", `${name}=`]));
}

/**
 * Those listed as changed that are just as Git left them. It compares again what was written in the same moment as its index, and what it
 * keeps of such files is not what lies in the folder, unless their filter runs.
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
    // Only the former tells of a file that became a program, which Windows doesn't know.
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

/** How the folder stands. Never fails. */
export async function gitStatus(dir: string): Promise<GitStatus> {
  if (!existsSync(dir)) return { ok: false, category: "missing-folder", message: "The folder does not exist." };
  // Nothing else that reads the files may start before this is known.
  const filters = await withoutFilters(dir);
  if (!Array.isArray(filters)) return failure("status", filters) as GitStatus;
  const reading = readGit(dir, [
    ...filters,
    // What changed inside another repository can't be committed here, and looking there would heed that one's settings.
    ..."status --porcelain=v1 -z -b --untracked-files=all --ignore-submodules=dirty".split(" "),
    // The repository around a project may be somebody's whole home.
    ...["--", "."],
  ]);
  // One after another: to start a program holds up the shell.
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

/** Reads what `git status --porcelain=v1 -z -b` prints, without the changes of some files. */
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
    // Next stands the path that the file had before.
    if (/^[RC]/.test(code)) at++;
  }
  return read;
}

/** The folder's own repository; what changes one that lies around the folder would reach files and settings outside of the project. */
export async function ownRepository(dir: string, action: string): Promise<GitRepository | (GitAnswer & { ok: false })> {
  const status = await gitStatus(dir);
  if (!status.ok) return { ...status, action };
  if (!status.repo) return refusal(action, "not-repo", "Initialize Git for this folder first.");
  if (status.nested) {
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
