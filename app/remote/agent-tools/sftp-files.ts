/** File operations over SFTP, for accounts that can't run commands. */
import { randomBytes } from "node:crypto";
import { basename, dirname, join } from "node:path/posix";
import type { SFTPWrapper, Stats } from "ssh2";
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";
import {
  asText,
  type BytesRead,
  changedSince,
  conflict,
  type Entry,
  isFolderError,
  type Listing,
  MAX_BACKUP_BYTES,
  MAX_READ,
  missing,
  readMode,
  readOwner,
  type TextRead,
  tooLargeToKeep,
  tooLongToRead,
  toWrite,
  type WriteOptions,
  type Written,
} from "./file-results.ts";
import { isMissing, messageOf, mkdirp, sftpRequest, statOrNull, withSftp } from "./sftp-channel.ts";
import type { Account } from "./shell-script.ts";

/** Resolves symbolic links. Servers resolve only existing paths, so missing parts are appended again. */
async function realPath(sftp: SFTPWrapper, path: string): Promise<string> {
  try {
    return await sftpRequest<string>(sftp, (done) => sftp.realpath(path, done));
  } catch (error) {
    const above = dirname(path);
    // `dirname` returns "/" for "/" and "." for ".", so this ends the recursion at the top. Errors
    // other than a missing path are passed on, since climbing further would hide them.
    if (above === path || !isMissing(error)) throw error;
    // For /srv/app/new/a.txt with only /srv/app present, the calls climb to /srv/app, resolve it,
    // and then append "/new" and "/a.txt" on the way back.
    return join(await realPath(sftp, above), path.slice(above.length));
  }
}

/**
 * The results keep the order of `paths`. One path that can't be resolved makes the whole answer
 * null, so a caller never gets a partial list.
 */
const realPaths = (session: Account, paths: readonly string[]): Promise<string[] | null> =>
  withSftp(session, (sftp) => Promise.all(paths.map((path) => realPath(sftp, path)))).catch(() => null);

/**
 * "." is the folder in which the SFTP session starts. Unlike `realPaths`, a failure rejects, so
 * the caller has to catch it.
 */
const homeFolder = (session: Account): Promise<string | null> => withSftp(session, (sftp) => realPath(sftp, "."));

function readFile(session: Account, file: string): Promise<TextRead> {
  return withSftp(session, async (sftp) => {
    try {
      const found = await sftpRequest<Stats>(sftp, (done) => sftp.stat(file, done));
      if (found.isDirectory()) return isFolderError(file);
      // The size is checked before the content is requested, so a huge file is never loaded into
      // memory.
      if (found.size > MAX_READ) return tooLongToRead(file);
      return asText(file, await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(file, done)));
    } catch (error) {
      return isMissing(error) ? missing(file) : refuse(`Could not read ${file}: ${messageOf(error)}`);
    }
  });
}

function listDir(session: Account, dir: string, { limit = 500 } = {}): Promise<Listing> {
  return withSftp(session, async (sftp) => {
    try {
      const found = await sftpRequest<{ filename: string; attrs: unknown }[]>(sftp, (done) => sftp.readdir(dir, done));
      const entries = found
        .filter(({ filename }) => filename !== "." && filename !== "..")
        .map(({ filename: name, attrs }): Entry => {
          const about = attrs as Stats;
          const type = about.isDirectory() ? "dir" : about.isSymbolicLink() ? "link" : about.isFile() ? "file" : "other";
          return { name, type, size: about.size || 0 };
        })
        .sort((a, b) => (a.name < b.name ? -1 : 1));
      // Sorting comes before the cut, so the first names are kept. With the default limit, 501
      // entries give 500 and `more` true; exactly 500 give `more` false.
      return { ok: true, entries: entries.slice(0, limit), more: entries.length > limit };
    } catch (error) {
      return refuse(`Could not list ${dir}: ${messageOf(error)}`);
    }
  });
}

/** Replaces a file. Atomic if the server supports `posix-rename`; otherwise the file is missing for a moment. */
async function swap(sftp: SFTPWrapper, temporary: string, file: string) {
  try {
    // This rename replaces an existing target in one step. Any failure, not only a missing
    // extension, leads to the slower way below.
    return await sftpRequest(sftp, (done) => sftp.ext_openssh_rename(temporary, file, done));
  } catch {
    // The server doesn't support this OpenSSH extension.
  }
  // A plain SFTP rename commonly fails if the target exists, so the old file is moved away first.
  // Its new name comes from the temporary one, which keeps it in the same folder and unlikely to
  // clash.
  const aside = `${temporary}.old`;
  const moved = await sftpRequest(sftp, (done) => sftp.rename(file, aside, done)).then(
    () => true,
    (error) => {
      // A missing file only means that there is nothing to move aside. Any other error stops here,
      // before the new file is put in place.
      if (!isMissing(error)) throw error;
      return false;
    },
  );
  try {
    await sftpRequest(sftp, (done) => sftp.rename(temporary, file, done));
  } catch (error) {
    // Puts the old file back under its name before the error is reported. Without this, a failed
    // second rename would leave no file at the path.
    if (moved) await sftpRequest(sftp, (done) => sftp.rename(aside, file, done));
    throw error;
  }
  if (moved) await sftpRequest(sftp, (done) => sftp.unlink(aside, done)).catch(() => {});
}

/** Whether the account may write to the file itself. Replacing it needs only permission for the folder. */
const isWritable = (sftp: SFTPWrapper, file: string): Promise<boolean> =>
  sftpRequest<Buffer>(sftp, (done) => sftp.open(file, "r+", done)).then(
    async (handle) => {
      // Opening with "r+" neither creates nor truncates the file, so this test leaves its content
      // as it was.
      await sftpRequest(sftp, (done) => sftp.close(handle, done));
      return true;
    },
    () => false,
  );

/** Whether the file can be replaced by a new one: the owner can be preserved, and there are no other hard links. */
async function canReplace(sftp: SFTPWrapper, name: string, file: string, { uid, gid }: Stats): Promise<boolean> {
  // A refused `chown` is ignored because the `stat` below shows the owner that the new file really
  // has, and that decides.
  await sftpRequest(sftp, (done) => sftp.chown(name, uid, gid, done)).catch(() => {});
  const made = await sftpRequest<Stats>(sftp, (done) => sftp.stat(name, done));
  if (made.uid !== uid || made.gid !== gid) return false;
  const around = await sftpRequest<{ filename: string; longname: string }[]>(sftp, (done) => sftp.readdir(dirname(file), done));
  // `longname` is usually a line in the style of `ls -l`, whose second column is the number of
  // hard links. "-rw-r--r-- 2 web web 120 ..." gives 2, so the file isn't replaced: the other name
  // would keep the old content. A line in another format counts as 1.
  const line = around.find(({ filename }) => filename === basename(file))?.longname ?? "";
  return Number(/^\S+\s+(\d+)\s/.exec(line)?.[1] ?? 1) === 1;
}

/** Overwrites the file in place. Restores the old content if that fails. */
async function overwrite(sftp: SFTPWrapper, file: string, bytes: Buffer) {
  // The old content is held in memory because writing in place destroys it. In return, the file
  // keeps its owner and hard links.
  const before = await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(file, done));
  try {
    await sftpRequest(sftp, (done) => sftp.writeFile(file, bytes, done));
  } catch (error) {
    // If restoring fails too, that second error is dropped and the caller gets the one that
    // started it.
    await sftpRequest(sftp, (done) => sftp.writeFile(file, before, done)).catch(() => {});
    throw error;
  }
}

/** Temporary files left after a lost connection. They are deleted at the next write in the same folder. */
const abandoned = new Set<string>();

async function tidy(sftp: SFTPWrapper, dir: string) {
  // Entries may be deleted during this loop, which a JavaScript `Set` allows.
  for (const name of abandoned) {
    // The folder may be on another server. Then the deletion fails, and the entry stays.
    const remove = () => sftpRequest(sftp, (done) => sftp.unlink(name, done));
    if (dirname(name) === dir)
      await remove().then(
        () => abandoned.delete(name),
        () => {},
      );
  }
}

async function writeFile(
  session: Account,
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<Written> {
  const checked = toWrite(content, options);
  if (!checked.ok) return checked;
  const { expect, mode, owner } = options;
  return withSftp(session, async (sftp) => {
    // `temporary` names the file that `finally` must delete; empty means none. `swapping`
    // separates failures that left the target untouched from those that may have changed it.
    let temporary = "";
    let swapping = false;
    try {
      // Resolve symbolic links, so that the link stays and its target is changed.
      const file = await realPath(sftp, path);
      // Runs twice, before and after the upload. Without `expect`, only a folder is a problem. A
      // hash must match the current content, and null matches only if the file doesn't exist.
      const check = async (): Promise<{ problem?: Written; found: Stats | null }> => {
        const found = await statOrNull(sftp, file);
        if (found?.isDirectory()) return { problem: isFolderError(path), found };
        if (expect === undefined) return { found };
        const now = found ? sha256(await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(file, done))) : null;
        return now === expect ? { found } : { problem: changedSince(path), found };
      };
      // Comes before any folder or temporary file is made, so a refused write leaves nothing
      // behind.
      const first = await check();
      if (first.problem) return first.problem;
      await mkdirp(sftp, dirname(file));
      await tidy(sftp, dirname(file));
      const name = join(dirname(file), `.velmo-write.${randomBytes(4).toString("hex")}`);
      // Set before the upload starts, so that a half-written temporary file is deleted too.
      temporary = name;
      // "wx" fails if the name is already taken. Mode 600 keeps other accounts from reading the
      // content until the final permissions are set.
      await sftpRequest(sftp, (done) => sftp.writeFile(name, checked.bytes, { mode: 0o600, flag: "wx" }, done));
      if (owner && !first.found) {
        // "33:33" gives user 33 and group 33; a missing group becomes 0. This applies only to new
        // files, since an existing one passes on its own owner in `canReplace`.
        const [user = 0, group = 0] = owner.split(":").map(Number);
        await sftpRequest(sftp, (done) => sftp.chown(name, user, group, done)).catch(() => {});
      }
      // A new file, or one whose owner and links survive, is replaced. Otherwise it is overwritten
      // in place, unless the account can't write to it: then replacing is the only way left, even
      // if the owner or links change.
      const replaces = !first.found || (await canReplace(sftp, name, file, first.found)) || !(await isWritable(sftp, file));
      // The mask drops the file type from the mode: 0o100644 becomes 0o644. For a new file the
      // text is read as octal, so "644" is 0o644 and not the decimal number.
      const permissions = first.found ? first.found.mode & 0o7777 : Number.parseInt(mode ?? "644", 8);
      if (replaces) await sftpRequest(sftp, (done) => sftp.chmod(name, permissions, done));
      // The upload takes time, so the file is compared again just before it is touched. A change
      // made in between is reported instead of being overwritten.
      const second = await check();
      if (!second.problem) {
        swapping = true;
        if (replaces) {
          await swap(sftp, name, file);
          // After the swap the temporary name no longer exists. After `overwrite` it still does,
          // so there the name stays set for `finally` to delete.
          temporary = "";
        } else await overwrite(sftp, file, checked.bytes);
      }
      return second.problem ?? { ok: true };
    } catch (error) {
      const why = `Could not write ${path}: ${messageOf(error)}`;
      if (!swapping) return refuse(why);
      // If the connection was lost here, the file's state is unknown.
      const state = "It may hold the old text, the new one or only a part of it: read it again before you go on.";
      return { ...refuse(`${why} ${state}`), unknown: true };
    } finally {
      const name = temporary;
      // Runs while the channel is still open, because `withSftp` closes it only after this. If the
      // deletion fails, the name is remembered for `tidy`.
      if (name) await sftpRequest(sftp, (done) => sftp.unlink(name, done)).catch(() => abandoned.add(name));
    }
  });
}

function removeFile(session: Account, path: string, { expect }: { expect?: string } = {}): Promise<Written> {
  return withSftp(session, async (sftp) => {
    try {
      const file = await realPath(sftp, path);
      // Without `expect`, the file is removed whatever it contains.
      if (expect && sha256(await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(file, done))) !== expect) {
        return conflict(`${path} changed on the server since Velmo Code made it.`);
      }
      await sftpRequest(sftp, (done) => sftp.unlink(file, done));
      return { ok: true };
    } catch (error) {
      // A file that is already gone counts as removed, so a repeated call succeeds.
      return isMissing(error) ? { ok: true } : refuse(`Could not remove the file: ${messageOf(error)}`);
    }
  });
}

function readBytes(session: Account, file: string): Promise<BytesRead> {
  return withSftp(session, async (sftp) => {
    try {
      const found = await sftpRequest<Stats>(sftp, (done) => sftp.stat(file, done));
      if (found.isDirectory()) return isFolderError(file);
      if (found.size > MAX_BACKUP_BYTES) return tooLargeToKeep(file, found.size);
      const bytes = await sftpRequest<Buffer>(sftp, (done) => sftp.readFile(file, done));
      // Gives the permissions as octal text of at least three digits: 0o100644 becomes "644", and
      // 0o100004 becomes "004".
      const mode = readMode((found.mode & 0o7777).toString(8).padStart(3, "0"));
      return { ok: true, bytes, hash: sha256(bytes), mode, owner: readOwner(`${found.uid}:${found.gid}`) };
    } catch (error) {
      return isMissing(error) ? missing(file) : refuse(`Could not read ${file}: ${messageOf(error)}`);
    }
  });
}

export const overSftp = { realPaths, homeFolder, readFile, listDir, writeFile, removeFile, readBytes };
