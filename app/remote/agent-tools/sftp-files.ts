/** Files of a server whose account keeps files and runs no commands. */
import { dirname, join } from "node:path/posix";
import type { SFTPWrapper, Stats } from "ssh2";
import {
  asText,
  type Entry,
  isFolderError,
  type Listing,
  MAX_READ,
  missing,
  refuse,
  type TextRead,
  tooLongToRead,
} from "./file-results.ts";
import type { Account } from "./shell-script.ts";

type Done<Value> = (error: Error | null | undefined, value: Value) => void;
/** One request to the server; the library may also refuse it at once. */
const ask = <Value = void>(request: (done: Done<Value>) => unknown): Promise<Value> =>
  new Promise((resolve, reject) => void request((error, value) => (error ? reject(error) : resolve(value))));

const messageOf = (error: unknown) => (error as Error).message;
const isMissing = (error: unknown) => (error as { code?: unknown }).code === 2 || /no such file/i.test(messageOf(error));

/** Each piece of work has a channel of its own. */
async function withSftp<Value>(session: Account, work: (sftp: SFTPWrapper) => Promise<Value>): Promise<Value> {
  const sftp = await session.sftp();
  try {
    return await work(sftp);
  } finally {
    sftp.end();
  }
}

/** Where a path really leads; a server follows only what exists, so the rest is put behind it again. */
async function realPath(sftp: SFTPWrapper, path: string): Promise<string> {
  try {
    return await ask<string>((done) => sftp.realpath(path, done));
  } catch (error) {
    const above = dirname(path);
    if (above === path || !isMissing(error)) throw error;
    return join(await realPath(sftp, above), path.slice(above.length));
  }
}

const realPaths = (session: Account, paths: readonly string[]): Promise<string[] | null> =>
  withSftp(session, (sftp) => Promise.all(paths.map((path) => realPath(sftp, path)))).catch(() => null);

const homeFolder = (session: Account): Promise<string | null> => withSftp(session, (sftp) => realPath(sftp, "."));

function readFile(session: Account, file: string): Promise<TextRead> {
  return withSftp(session, async (sftp) => {
    try {
      const found = await ask<Stats>((done) => sftp.stat(file, done));
      if (found.isDirectory()) return isFolderError(file);
      if (found.size > MAX_READ) return tooLongToRead(file);
      return asText(file, await ask<Buffer>((done) => sftp.readFile(file, done)));
    } catch (error) {
      return isMissing(error) ? missing(file) : refuse(`Could not read ${file}: ${messageOf(error)}`);
    }
  });
}

function listDir(session: Account, dir: string, { limit = 500 } = {}): Promise<Listing> {
  return withSftp(session, async (sftp) => {
    try {
      const found = await ask<{ filename: string; attrs: unknown }[]>((done) => sftp.readdir(dir, done));
      const entries = found
        .filter(({ filename }) => filename !== "." && filename !== "..")
        .map(({ filename: name, attrs }): Entry => {
          const about = attrs as Stats;
          const type = about.isDirectory() ? "dir" : about.isSymbolicLink() ? "link" : about.isFile() ? "file" : "other";
          return { name, type, size: about.size || 0 };
        })
        .sort((a, b) => (a.name < b.name ? -1 : 1));
      return { ok: true, entries: entries.slice(0, limit), more: entries.length > limit };
    } catch (error) {
      return refuse(`Could not list ${dir}: ${messageOf(error)}`);
    }
  });
}

export const overSftp = { realPaths, homeFolder, readFile, listDir };
