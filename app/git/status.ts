import { existsSync, realpathSync } from "node:fs";
import { join, resolve } from "node:path";
import type { GitAnswer, GitCounts, GitRepository, GitStatus } from "../bridge/workspace-records.ts";
import { failure, redactUrl, refusal } from "./failures.ts";
import { type GitRun, readGit } from "./run-git.ts";

/** The programs that files pass through before they are compared: what Git's settings say about them. */
const readFilters = (dir: string, ...where: string[]) =>
  readGit(dir, ["config", ...where, "--includes", "--null", "--get-regexp", "^filter\\."]);
const byName = ({ stdout }: GitRun) =>
  stdout
    .split("\0")
    .filter(Boolean)
    .map((entry) => /^([^\n]*)\n?(.*)$/s.exec(entry)!.slice(1) as [string, string]);

/**
 * Those of the person's own settings run; what the folder brings along is set back to them. Null where that can't be done: Git takes
 * only the part before the first "=" for the name.
 */
async function withoutOwnFilters(dir: string, all: GitRun): Promise<string[] | null> {
  if (!all.stdout) return [];
  const persons = new Map([...byName(await readFilters(dir, "--system")), ...byName(await readFilters(dir, "--global"))]);
  const own = byName(all).filter(([name, value]) => persons.get(name) !== value);
  if (own.some(([name]) => name.includes("="))) return null;
  return own.flatMap(([name]) => ["-c", `${name}=${persons.get(name) ?? (name.endsWith(".required") ? "false" : "")}`]);
}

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
  const named = await readFilters(dir);
  // It ends with 1 where there are none.
  if (named.code !== 0 && named.code !== 1) return failure("status", named) as GitStatus;
  const filters = await withoutOwnFilters(dir, named);
  if (!filters) {
    const message = "Velmo does nothing with this folder’s Git: its settings would start a program that came with the folder.";
    return { ok: false, category: "permission", message };
  }
  const [status, places, remotes, last] = await Promise.all([
    readGit(dir, [
      ...filters,
      // What changed inside another repository can't be committed here, and looking there would heed that one's settings.
      ..."status --porcelain=v1 -z -b --untracked-files=all --ignore-submodules=dirty".split(" "),
      // The repository around a project may be somebody's whole home.
      ...["--", "."],
    ]),
    readGit(dir, ["rev-parse", "--absolute-git-dir", "--show-toplevel"]),
    readGit(dir, ["remote", "-v"]),
    readGit(dir, ["log", "-1", "--format=%h %s"]),
  ]);
  if (places.missing) return { ok: false, category: "git-missing", message: "Git is not installed." };
  const failed = [places, status].find(({ code }) => code !== 0);
  if (failed) {
    const answer = failure("status", failed);
    return answer.category === "not-repo" ? { ok: true, repo: false } : (answer as GitStatus);
  }
  const [, own = "", top = ""] = /^(.*?)\r?\n(.*?)\r?\n$/s.exec(places.stdout) ?? [];
  const root = resolve(dir, top);
  const read = parsePorcelain(status.stdout);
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

/** Reads what `git status --porcelain=v1 -z -b` prints. */
export function parsePorcelain(out: string) {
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
