/** Restores a path on a server from a backup, if it hasn't changed since the agent's change. */
import type { BackupContent, BackupStore } from "../change-backups.ts";
import { MAX_BACKUP_BYTES, type Written } from "./file-results.ts";
import { filesOf } from "./remote-files.ts";
import type { Account } from "./shell-script.ts";

export function createBackupRestore(backups: BackupStore) {
  /** Recreates deleted parent folders first, with their permissions. */
  async function makeFolders(session: Account, { hostId, file }: BackupContent): Promise<Written> {
    const around = new Map<string, string | null>();
    for (const entry of backups.list()) {
      const isAround = entry.hostId === hostId && entry.kind === "delete-dir" && file.startsWith(`${entry.file}/`);
      if (isAround) around.set(entry.file, entry.mode);
    }
    const { makeDir } = await filesOf(session);
    for (const [dir, mode] of [...around].sort(([a], [b]) => a.length - b.length)) {
      const made = await makeDir(session, dir, mode);
      if (!made.ok) return made;
    }
    return { ok: true };
  }

  /**
   * After an interrupted write, returns the hash of the incomplete file, or null if there is no file. Returns undefined if the file has
   * other content.
   */
  async function brokenPart(session: Account, { file, attempt, bytes }: BackupContent): Promise<string | null | undefined> {
    const now = attempt && (await (await filesOf(session)).readBytes(session, file));
    if (!now?.ok) return now?.missing ? null : undefined;
    const isPart = [attempt, bytes].some((whole) => whole?.subarray(0, now.bytes.length).equals(now.bytes));
    return isPart ? now.hash : undefined;
  }

  return async function putBack(session: Account, backup: BackupContent): Promise<Written> {
    const { id, kind, file, bytes, afterHash, mode, owner } = backup;
    const files = await filesOf(session);
    if (kind !== "write") {
      const made = await makeFolders(session, backup);
      if (!made.ok) return made;
    }
    if (kind === "delete-dir") return files.makeDir(session, file, mode);
    if (kind === "delete-link") return files.makeLink(session, bytes?.toString("utf8") ?? "", file);
    const made = afterHash ?? undefined;
    if (!bytes) return files.removeFile(session, file, { expect: made });
    const part = await brokenPart(session, backup);
    const expect = part !== undefined ? part : kind === "delete" ? null : made;
    const written = await files.writeFile(session, file, bytes, { max: MAX_BACKUP_BYTES, expect, mode, owner });
    // Record the interrupted write, so that a retry accepts the incomplete file.
    if (!written.ok && written.unknown && !backup.attempt) await backups.brokeOff(id, bytes);
    return written;
  };
}
