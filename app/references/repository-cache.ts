/**
 * Cache for copies of other repositories. Each copy has one commit, doesn't change after the fetch, and never runs code. Missing copies are
 * fetched again.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, rm, utimes, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { modifiedAt, namesIn } from "../common/file-stats.ts";
import { createKeyedQueue } from "../common/keyed-queue.ts";
import { removeFolder } from "../common/remove-folder.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../common/retry-busy.ts";
import { GITHUB } from "../github/links.ts";
import { type FetchFailure, fetchFailure } from "./fetch-failures.ts";
import { execGit } from "./git.ts";
import { readRepository } from "./read-repository.ts";
import { type Reference, referenceName } from "./reference.ts";
import { searchRepository } from "./search-repository.ts";

const FETCH_STEP_MS = 300_000;
/** Limits for one copy, because a small download can unpack to a huge number of files. */
const MAX_BYTES = 2 * 1024 ** 3;
const MAX_FILES = 200_000;
/** Time in ms without use after which a copy is deleted. A task that needs it later fetches it again. */
const MAX_UNUSED_MS = 90 * 24 * 60 * 60_000;

/** Git attributes that disable conversions: a repository's own attributes could run filters from the person's configuration. */
const AS_STORED = "* -text -eol -filter -ident -working-tree-encoding\n";

export type Fetched = { ok: true; name: string; dir: string; sha: string; reused: boolean } | FetchFailure;
type FetchOptions = { refresh?: boolean; timeoutMs?: number; signal?: AbortSignal | undefined };

export function createReferences(root: string) {
  const inQueue = createKeyedQueue();

  const placeOf = ({ owner, repo, ref }: Reference) =>
    join(root, `${owner}__${repo}`.toLowerCase(), ref === null ? "_default" : encodeURIComponent(ref));

  async function commitOf(dir: string): Promise<string | null> {
    const { code, stdout } = await execGit(["-C", dir, "rev-parse", "HEAD"], root);
    return code === 0 ? stdout.trim() : null;
  }

  /** Returns the existing copy if it is complete, otherwise null. */
  async function copyOf(reference: Reference): Promise<Fetched | null> {
    const dir = placeOf(reference);
    const sha = existsSync(join(dir, ".git")) ? await commitOf(dir) : null;
    if (sha === null) return null;
    // The folder's time says when the copy was last used.
    await utimes(dir, new Date(), new Date()).catch(() => {});
    return { ok: true, name: referenceName(reference), dir, sha, reused: true };
  }

  /** Fetches into an empty folder. Returns the error, or null. */
  async function fetchInto(dir: string, reference: Reference, { timeoutMs = FETCH_STEP_MS, signal }: FetchOptions) {
    const { owner, repo, ref } = reference;
    const git = async (args: string[], onLine?: (line: string) => void, stop = signal): Promise<FetchFailure | null> => {
      const done = await execGit(args, root, { timeoutMs, signal: stop, ...(onLine && { onLine }) });
      if (done.missing) return { ok: false, category: "git-missing", message: "Git is not installed." };
      if (done.timedOut) {
        const minutes = Math.round(timeoutMs / 60_000);
        const message = `Fetching ${referenceName(reference)} took longer than ${minutes} minutes.`;
        return { ok: false, category: "timeout", message };
      }
      return done.code === 0 ? null : fetchFailure(done.stderr + done.stdout);
    };
    const inDir = (...args: string[]) => git(["-C", dir, ...args]);

    async function tooLarge(): Promise<FetchFailure | null> {
      const enough = new AbortController();
      let [bytes, files] = [0, 0];
      const count = (line: string) => {
        bytes += Number(/^\d+ blob \w+ +(\d+)/.exec(line)?.[1] ?? 0);
        if (++files > MAX_FILES || bytes > MAX_BYTES) enough.abort();
      };
      const stop = signal ? AbortSignal.any([signal, enough.signal]) : enough.signal;
      const failed = await git(["-C", dir, "ls-tree", "-r", "-l", "FETCH_HEAD"], count, stop);
      if (!enough.signal.aborted) return failed;
      const message = `${referenceName(reference)} is too large for a reference: it holds more than 2 GB or 200,000 files.`;
      return { ok: false, category: "too-large", message };
    }

    await mkdir(join(dir, ".git/info"), { recursive: true });
    await writeFile(join(dir, ".git/info/attributes"), AS_STORED);
    return (
      (await git(["init", "-q", "--template=", dir])) ??
      (await inDir("remote", "add", "origin", `https://${GITHUB}/${owner}/${repo}.git`)) ??
      (await inDir("fetch", "-q", "--depth", "1", "--no-tags", "--no-recurse-submodules", "origin", ref ?? "HEAD")) ??
      (await tooLarge()) ??
      (await inDir("checkout", "-q", "--detach", "FETCH_HEAD"))
    );
  }

  async function replaceCopy(reference: Reference, options: FetchOptions): Promise<Fetched> {
    const dir = placeOf(reference);
    const beside = `${dir}.fetching-`;
    const temporary = `${beside}${process.pid}-${Date.now()}`;
    const old = `${temporary}-old`;
    /** Deletes temporary folders, also those of an interrupted run. */
    async function clear() {
      for (const name of await readdir(dirname(dir))) {
        if (name.startsWith(basename(beside)))
          await rm(join(dirname(dir), name), { recursive: true, force: true, maxRetries: 3 });
      }
    }
    try {
      await mkdir(dirname(dir), { recursive: true });
      await clear();
      const failed = await fetchInto(temporary, reference, options);
      const sha = failed ? null : await commitOf(temporary);
      if (!sha) return failed ?? fetchFailure("");
      const replaces = existsSync(dir);
      if (replaces) await renameWhenFree(dir, old, FOLDER_RETRIES);
      try {
        await renameWhenFree(temporary, dir, FOLDER_RETRIES);
      } catch (error) {
        if (replaces) await renameWhenFree(old, dir, FOLDER_RETRIES);
        throw error;
      }
      return { ok: true, name: referenceName(reference), dir, sha, reused: false };
    } catch (error) {
      console.warn("[velmo] could not store a reference:", (error as Error).message);
      return fetchFailure("");
    } finally {
      await clear().catch(() => {});
    }
  }

  return {
    /**
     * Returns the copy of a reference. Fetches it if it is missing, or if `refresh` is set. A refresh replaces the copy only when the new
     * one is complete, so readers never wait.
     */
    async fetchReference(reference: Reference, { refresh = false, ...options }: FetchOptions = {}): Promise<Fetched> {
      const existing = () => (refresh ? null : copyOf(reference));
      // Check again in the queue: an earlier call may have fetched the same copy.
      return (await existing()) ?? inQueue(placeOf(reference), async () => (await existing()) ?? replaceCopy(reference, options));
    },
    /** Deletes copies that no task has used for `MAX_UNUSED_MS`. */
    async removeUnused(now = Date.now()) {
      for (const repository of namesIn(root)) {
        for (const name of namesIn(join(root, repository))) {
          // An interrupted deletion leaves a folder with this ending.
          const dir = join(root, repository, name.replace(/\.deleted$/, ""));
          await inQueue(dir, async () => {
            if (now - modifiedAt(dir) > MAX_UNUSED_MS) await removeFolder(dir);
          });
        }
      }
    },
    read: readRepository,
    search: (dir: string, pattern: string, options?: Parameters<typeof searchRepository>[3]) =>
      searchRepository(root, dir, pattern, options),
  };
}

export type References = ReturnType<typeof createReferences>;
