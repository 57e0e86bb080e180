/** SFTP requests, for accounts that can't run commands. */
import { dirname } from "node:path/posix";
import type { SFTPWrapper, Stats } from "ssh2";
import type { Account } from "./shell-script.ts";

type Done<Value> = (error: Error | null | undefined, value: Value) => void;
const BROKEN = "The connection to the server was lost.";
/** Sends one SFTP request. Rejects if the channel has ended, because `ssh2` would never respond. */
export const sftpRequest = <Value = void>(sftp: SFTPWrapper, request: (done: Done<Value>) => unknown): Promise<Value> =>
  new Promise<Value>((resolve, reject) => {
    const ended = () => reject(new Error(BROKEN));
    // A channel that ended earlier won't emit "end" again, so the listener below would come too
    // late for it.
    if (!(sftp as SFTPWrapper & { readable: boolean }).readable) return ended();
    sftp.once("end", ended);
    request((error, value) => {
      // Many requests share one channel, so each removes its own listener once it is answered.
      sftp.off("end", ended);
      if (error) reject(error);
      else resolve(value);
    });
  });

export const messageOf = (error: unknown) => (error as Error).message;
/**
 * 2 is the SFTP status for a missing file. The message is tested as well, for errors that arrive
 * without that code.
 */
export const isMissing = (error: unknown) => (error as { code?: unknown }).code === 2 || /no such file/i.test(messageOf(error));

/** Runs `work` on a new SFTP channel, and closes the channel afterwards. */
export async function withSftp<Value>(session: Account, work: (sftp: SFTPWrapper) => Promise<Value>): Promise<Value> {
  const sftp = await session.sftp();
  try {
    // `await` is needed here: without it, `finally` would close the channel while `work` is still
    // using it.
    return await work(sftp);
  } finally {
    sftp.end();
  }
}

/**
 * Works upwards until a folder exists, then creates downwards. With only /srv present, /srv/a/b
 * first makes /srv/a and then /srv/a/b. A link to a folder counts as a folder, since `stat`
 * follows links.
 */
export async function mkdirp(sftp: SFTPWrapper, dir: string): Promise<void> {
  const found = await statOrNull(sftp, dir);
  if (found?.isDirectory()) return;
  if (found) throw new Error(`${dir} is not a folder`);
  await mkdirp(sftp, dirname(dir));
  await sftpRequest(sftp, (done) => sftp.mkdir(dir, done));
}

export const statOrNull = (sftp: SFTPWrapper, path: string): Promise<Stats | null> =>
  sftpRequest<Stats>(sftp, (done) => sftp.stat(path, done)).catch((error) => {
    if (isMissing(error)) return null;
    throw error;
  });
