import { randomBytes } from "node:crypto";
import { readdir, realpath, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../common/atomic-write.ts";

export const PARTIAL_SUFFIX = ".velmo-partial";
export const MAX_SAVE_BYTES = 1024 ** 3;

/** An error whose message is shown to the person. */
export class SaveError extends Error {}

/** Validates the data of an export. Throws a sentence if it is empty, too large or not binary. */
export function toBuffer(bytes: unknown): Buffer {
  const isBuffer = bytes instanceof ArrayBuffer;
  if (!isBuffer && !(bytes instanceof Uint8Array))
    throw new SaveError("The export did not arrive as file data, so nothing was saved.");
  if (bytes.byteLength === 0) throw new SaveError("The export came back empty (0 bytes), so nothing was saved.");
  if (bytes.byteLength > MAX_SAVE_BYTES) throw new SaveError("The export is larger than 1 GB, so it was not saved.");
  return isBuffer ? Buffer.from(bytes) : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** Returns an error message that tells the person what to do. */
export function describeWriteError(error: unknown, target: string, platform = process.platform): string {
  const { code, message } = error as NodeJS.ErrnoException;
  const name = basename(target);
  const folder = dirname(target);
  const isWindows = platform === "win32";
  switch (code) {
    case "EACCES":
    case "EPERM":
      return `${isWindows ? "Windows" : "The computer"} did not allow writing "${name}" in ${folder}. The file may be open in another app (close it), read-only, or the folder may be protected; try another folder such as Downloads.`;
    case "EBUSY":
      return `"${name}" is open in another app. Close it there and save again.`;
    case "ENOSPC":
      return `There is not enough free disk space to save "${name}".`;
    case "ENOENT":
      return `The folder ${folder} no longer exists.`;
    case "ENAMETOOLONG":
      return `The path for "${name}" is too long for ${isWindows ? "Windows" : "this computer"}. Pick a shorter name or folder.`;
    case "EROFS":
      return `${folder} is read-only.`;
    default:
      return `"${name}" could not be written: ${message}`;
  }
}

/** Temporary files of running saves, which the clean-up must not delete. */
const underWay = new Set<string>();

/** Writes a file atomically and returns its size. Without `overwrite` it rejects if the file exists. */
export async function writeFileAtomically(place: string, bytes: unknown, { overwrite = true } = {}): Promise<number> {
  const data = toBuffer(bytes);
  // Write to the target of a link, and preserve the file's permissions.
  const target = overwrite ? await realpath(place).catch(() => place) : place;
  const before = overwrite ? await stat(target).catch(() => null) : null;
  const temporary = `${target}.${randomBytes(4).toString("hex")}${PARTIAL_SUFFIX}`;
  underWay.add(temporary);
  try {
    await replaceFile(target, data, {
      mode: before ? before.mode & 0o777 : 0o666,
      temporary,
      overwrite,
      async beforeMove() {
        const { size } = await stat(temporary);
        if (size !== data.length)
          throw new SaveError(`Only ${size} of ${data.length} bytes reached the disk, so the file was not saved.`);
      },
    });
    return data.length;
  } catch (error) {
    throw error instanceof SaveError ? error : new SaveError(describeWriteError(error, target), { cause: error });
  } finally {
    underWay.delete(temporary);
  }
}

/** Deletes temporary files that interrupted saves left in the folder, and returns their names. */
export async function removeLeftoverPartials(folder: string): Promise<string[]> {
  const names = (await readdir(folder).catch(() => [])).filter(
    (name) => name.endsWith(PARTIAL_SUFFIX) && !underWay.has(join(folder, name)),
  );
  await Promise.all(names.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  return names;
}
