import { existsSync, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { GitAnswer, GitCounts, GitRepository, GitStatus } from "../bridge/workspace-records.ts";
import { failure, redactUrl, refusal } from "./failures.ts";
import { runGit } from "./run-git.ts";

/** Reading takes no lock from whoever works there, and starts no program that a folder's own settings name. */
const READING = ["--no-optional-locks", "-c", "core.fsmonitor=false", "-c", "log.showSignature=false"];

/**
 * Files may pass a program before they are compared. Those of the person's own settings run; what the folder brings along, which may
 * have been downloaded, is set back to them.
 */
async function withoutOwnFilters(dir: string): Promise<string[]> {
  // Almost no folder has any, and a look at its settings is quicker than to ask Git.
  const settings = await readFile(join(dir, ".git/config"), "utf8").catch(() => null);
  if (settings !== null && !/filter|include|worktreeConfig/i.test(settings)) return [];
  const { code, stdout } = await runGit(dir, [..."config --show-scope --null --get-regexp".split(" "), "^filter\\."]);
  if (code !== 0) return [];
  const persons = new Map<string, string>();
  const folders = new Set<string>();
  const fields = stdout.split("\0");
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [name = "", ...value] = fields[at + 1]!.split("\n");
    if (fields[at] === "local" || fields[at] === "worktree") folders.add(name);
    else persons.set(name, value.join("\n"));
  }
  return [...folders].flatMap((name) => {
    const without = name.endsWith(".required") ? "false" : "";
    return ["-c", `${name}=${persons.get(name) ?? without}`];
  });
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
  const filters = await withoutOwnFilters(dir);
  const [status, top, remotes, last] = await Promise.all([
    runGit(dir, [
      ...READING,
      ...filters,
      // What changed inside another repository can't be committed here, and looking there would heed that one's settings.
      ..."status --porcelain=v1 -z -b --untracked-files=all --ignore-submodules=dirty".split(" "),
      // The repository around a project may be somebody's whole home.
      ...["--", "."],
    ]),
    runGit(dir, ["rev-parse", "--show-toplevel"]),
    runGit(dir, ["remote", "-v"]),
    runGit(dir, [...READING, "log", "-1", "--format=%h %s"]),
  ]);
  if (top.missing) return { ok: false, category: "git-missing", message: "Git is not installed." };
  const failed = [top, status].find(({ code }) => code !== 0);
  if (failed) {
    const answer = failure("status", failed);
    return answer.category === "not-repo" ? { ok: true, repo: false } : (answer as GitStatus);
  }
  const root = resolve(dir, top.stdout.replace(/\r?\n$/, ""));
  const read = parsePorcelain(status.stdout);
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
  if (!status.nested) return status;
  const message = `This folder is inside another repository (${status.root}). Initialize Git in the project folder first.`;
  return refusal(action, "nested", message);
}
