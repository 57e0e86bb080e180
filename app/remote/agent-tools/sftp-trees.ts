/** Folder and symbolic link operations over SFTP, for accounts that can't run commands. */
import { dirname, join } from "node:path/posix";
import type { SFTPWrapper, Stats } from "ssh2";
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";
import { conflict, type Written } from "./file-results.ts";
import { isMissing, messageOf, mkdirp, sftpRequest, withSftp } from "./sftp-channel.ts";
import type { Account } from "./shell-script.ts";
import { type Copied, inOrderOfRemoval, MAX_RECORDS, type PathKind, type TreeEntry } from "./shell-trees.ts";

/** Returns the attributes of a path without following links, or null if nothing is there. */
const found = (sftp: SFTPWrapper, path: string): Promise<Stats | null> =>
  sftpRequest<Stats>(sftp, (done) => sftp.lstat(path, done)).catch((error) => {
    if (isMissing(error)) return null;
    throw error;
  });
const linkOf = (sftp: SFTPWrapper, path: string) => sftpRequest<string>(sftp, (done) => sftp.readlink(path, done));

/**
 * Null means that the server couldn't be asked, which differs from "missing". Links aren't
 * followed, so a link to a folder is a "link", and whatever is neither link nor folder counts as
 * "file".
 */
const kindOf = (session: Account, path: string): Promise<PathKind | null> =>
  withSftp(session, async (sftp): Promise<PathKind> => {
    const at = await found(sftp, path);
    if (!at) return "missing";
    return at.isSymbolicLink() ? "link" : at.isDirectory() ? "dir" : "file";
  }).catch(() => null);

/**
 * Null covers both a path that isn't a link and a failed request.
 */
const readLink = (session: Account, path: string): Promise<string | null> =>
  withSftp(session, (sftp) => linkOf(sftp, path)).catch(() => null);

/** Lists a folder and everything in it. Fails if the list would be incomplete. */
function listTree(session: Account, dir: string): Promise<Result<{ entries: TreeEntry[] }, { more: true }>> {
  return withSftp(session, async (sftp) => {
    const entries: TreeEntry[] = [];
    async function add(path: string, about: Stats) {
      const type = about.isDirectory() ? "d" : about.isSymbolicLink() ? "l" : about.isFile() ? "f" : "other";
      const mode = (about.mode & 0o7777).toString(8).padStart(3, "0");
      // A folder is recorded before its content, so parents come first in the list. Only links
      // need the extra request for their target.
      entries.push({ type, size: about.size, mode, link: type === "l" ? await linkOf(sftp, path) : "", path });
      // Links end here as well, even those to folders. Their targets aren't listed, and a link to
      // a parent can't cause an endless loop.
      if (type !== "d") return;
      const inside = await sftpRequest<{ filename: string; attrs: unknown }[]>(sftp, (done) => sftp.readdir(path, done));
      for (const { filename, attrs } of inside) {
        // Stops at the limit in each open level of the recursion, so a huge tree isn't read to its
        // end.
        if (entries.length >= MAX_RECORDS) return;
        if (filename !== "." && filename !== "..") await add(join(path, filename), attrs as Stats);
      }
    }
    try {
      await add(dir, await sftpRequest<Stats>(sftp, (done) => sftp.lstat(dir, done)));
      // A full list can't be told from one that was cut off, so exactly `MAX_RECORDS` entries are
      // refused too. `more` lets the caller tell this from a failed listing.
      return entries.length < MAX_RECORDS ? { ok: true, entries } : { ...refuse("too many"), more: true };
    } catch (error) {
      return refuse(`Could not list ${dir}: ${messageOf(error)}`);
    }
  });
}

async function removeOne(sftp: SFTPWrapper, { type, was, path }: Copied) {
  const at = await found(sftp, path);
  if (type === "d") {
    // `rmdir` removes only empty folders. One that still holds a changed or added file stays, and
    // `removeCopied` reports it.
    if (at?.isDirectory()) await sftpRequest(sftp, (done) => sftp.rmdir(path, done));
    return;
  }
  // `was` is the target of a link or the SHA-256 hash of a file. A path whose type or content has
  // changed since then doesn't match, so it is kept.
  const isSame =
    type === "l"
      ? at?.isSymbolicLink() && (await linkOf(sftp, path)) === was
      : at?.isFile() && sha256(await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(path, done))) === was;
  if (isSame) await sftpRequest(sftp, (done) => sftp.unlink(path, done));
}

const removeCopied = (session: Account, entries: readonly Copied[]): Promise<string[] | null> =>
  withSftp(session, async (sftp) => {
    const left: string[] = [];
    for (const entry of inOrderOfRemoval(entries)) {
      // Errors are ignored: the check below finds what wasn't removed.
      await removeOne(sftp, entry).catch(() => {});
      // Whatever still exists is reported, whether it was changed, not empty or failed to delete.
      // If this look itself fails, the whole result is null, since the list would be unreliable.
      if (await found(sftp, entry.path)) left.push(entry.path);
    }
    return left;
  }).catch(() => null);

/** Creates a link or folder. Fails if the path exists. */
const make = (session: Account, path: string, what: string, work: (sftp: SFTPWrapper) => Promise<unknown>): Promise<Written> =>
  withSftp(session, async (sftp) => {
    try {
      // Links aren't followed here, so a link whose target is missing also counts as existing.
      if (await found(sftp, path)) return conflict(`${path} exists now.`);
      await work(sftp);
      return { ok: true };
    } catch (error) {
      return refuse(`Could not make the ${what} ${path}: ${messageOf(error)}`);
    }
  });

const makeLink = (session: Account, target: string, path: string): Promise<Written> =>
  make(session, path, "link", async (sftp) => {
    // The parent folders are created first, since a link can't be made in a missing one. The
    // link's target isn't checked and may not exist.
    await mkdirp(sftp, dirname(path));
    await sftpRequest(sftp, (done) => sftp.symlink(target, path, done));
  });

async function makeDir(session: Account, dir: string, mode: string | null): Promise<Written> {
  // An existing folder is a success and keeps its mode. If its kind can't be found out, `make`
  // goes on and reports the error.
  if ((await kindOf(session, dir)) === "dir") return { ok: true };
  return make(session, dir, "folder", async (sftp) => {
    await mkdirp(sftp, dir);
    // Only the last folder gets this mode; parents created on the way keep the server's default.
    // The text is octal, so "755" becomes 0o755.
    if (mode) await sftpRequest(sftp, (done) => sftp.chmod(dir, Number.parseInt(mode, 8), done));
  });
}

export const treesOverSftp = { kindOf, listTree, readLink, makeLink, makeDir, removeCopied };
