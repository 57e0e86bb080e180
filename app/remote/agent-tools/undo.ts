/** Undoes the agent's changes on a server. Only the person can do this. */

import { isUtf8 } from "node:buffer";
import type { Result } from "../../bridge/records.ts";
import { lineDiff } from "../../common/line-diff.ts";
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";
import { SYSTEM_USER } from "../../common/system-user.ts";
import type { BackupContent } from "../change-backups.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import { isInSomeCopy } from "../staging/site-folders.ts";
import type { StagedAccess } from "../staging/staged-access.ts";
import { MAX_BACKUP_BYTES } from "./file-results.ts";
import { confirmInside, filesOf } from "./remote-files.ts";
import { createBackupRestore } from "./restore-backup.ts";

const MADE_SINCE =
  "Something has been created at that path since it was deleted. Undoing it would overwrite that, so it was left as it is.";
const CHANGED_SINCE =
  "The file has changed since Velmo Code’s edit (by you, or by a later change). Undoing it would throw those changes away, so it was left as it is. If a later change of Velmo Code’s is the reason, undo that one first.";

const COPY_IS_OFF =
  "This change was made in a staging copy that is no longer in use, so undoing it there would leave the live site as it is. Stage changes again, undo it then, and deploy.";

const STILL_LIVE =
  "This was undone in the staging copy only: the live site still has the change. To take it back there as well, press “Deploy…” again, or “Undo deploy” for the whole last deploy.";

export function createUndo(access: StagedAccess) {
  const { ask, store, connections, backups, preview, report, isStaged, livePath, meant, takeUpAgain } = access;
  const putBack = createBackupRestore(backups);

  /**
   * Asks whether to restore the old content although the file was changed again. The current content is backed up and can be restored with
   * its own Undo. Returns null if there is no content to restore, or the person declines.
   */
  async function putBackAllTheSame(session: SshSession, host: ServerRecord, { file, bytes, mode, owner }: BackupContent) {
    const files = await filesOf(session);
    const now = await files.readBytes(session, file);
    if (!bytes || !now.ok) return null;
    const isText = [bytes, now.bytes].every((text) => isUtf8(text) && !text.includes(0));
    const detail = isText ? lineDiff(now.bytes.toString(), bytes.toString()) : "";
    if ((await ask({ kind: "put-back", host, file, detail })) !== "yes") return null;
    const present = { host, file, content: now.bytes, afterHash: sha256(bytes), mode: now.mode, owner: now.owner };
    const backupId = await backups.save(present);
    const written = await files.writeFile(session, file, bytes, { max: MAX_BACKUP_BYTES, expect: now.hash, mode, owner });
    if (written.ok) report({ kind: "write", how: "put-back", host, file, decision: "allowed", decidedBy: "user", backupId });
    else if (!written.unknown) backups.discard(backupId);
    return written;
  }

  /** Whether a change in the staging copy was deployed. An undo in the copy doesn't change the live site. */
  async function isLive(session: SshSession, host: ServerRecord, { id, hostId, file, kind }: BackupContent): Promise<boolean> {
    if (!isStaged(host, file)) return false;
    const live = await (await filesOf(session)).readBytes(session, livePath(host.id, file));
    if (kind !== "write") return !live.ok && live.missing === true;
    // The live file may be a later version, which includes the change.
    const all = backups.list();
    const since = all.slice(all.findIndex((one) => one.id === id));
    return live.ok && since.some((one) => one.hostId === hostId && one.file === file && one.afterHash === live.hash);
  }

  /** Returns the server of a backup. Finds it by address if it was removed and added again. Fails if the server's address has changed. */
  function serverOf({ hostId, address }: BackupContent): Result<{ host: ServerRecord }> {
    const saved = store.get(hostId);
    const found = address ? store.list().filter((one) => one.host === address.host && one.port === address.port) : [];
    const account = found.filter(({ username }) => username === address?.username);
    const host = account.find(({ id }) => id === hostId) ?? account[0];
    if (host) return { ok: true, host };
    if (saved && address) {
      const { username, host, port } = address;
      return refuse(
        `This change was made on ${username}@${host}:${port}, but ${saved.name} now has another address or user, so nothing was changed. To undo it, add that server again.`,
      );
    }
    const other = saved ?? found[0];
    return other ? { ok: true, host: other } : refuse("That server is no longer in the list.");
  }

  async function undoOne(backupId: string): Promise<Result<{ host: ServerRecord; stillLive: boolean }>> {
    const backup = backups.get(backupId);
    if (!backup) return refuse("That change is no longer kept.");
    if (backup.restored) return refuse("That change was already undone.");
    if (backup.unreadable) {
      return refuse(
        `The copy kept for this change cannot be opened (it was sealed for another ${SYSTEM_USER}, or it is damaged), so it cannot be undone from here.`,
      );
    }
    const server = serverOf(backup);
    if (!server.ok) return server;
    const { host } = server;
    const { file, kind } = backup;
    if (isInSomeCopy(file) && !isStaged(host, file) && !(await takeUpAgain(host, file))) return refuse(COPY_IS_OFF);
    // Changes made while "ask before changes" was off needed no approved folder.
    const isFenced = host.askBeforeChanges && backup.fenced;
    const workspace = isFenced ? store.workspaceFor(host.id, file) : null;
    if (isFenced && !workspace) return refuse("That folder is no longer approved.");
    let stillLive: boolean;
    try {
      const session = await connections.get(host.id, { user: true });
      const inside = workspace ? await confirmInside(session, workspace, file) : null;
      if (inside?.ok === false) return inside;
      let done = await putBack(session, backup);
      // New files in place of a deleted folder aren't overwritten.
      if (!done.ok && done.conflict && !backup.folder) done = (await putBackAllTheSame(session, host, backup)) ?? done;
      if (!done.ok) return refuse(done.conflict ? (kind === "write" ? CHANGED_SINCE : MADE_SINCE) : done.error);
      if (isStaged(host, file)) await meant(host, [file]);
      // The undo has succeeded, even if this check fails.
      stillLive = await isLive(session, host, backup).catch(() => false);
    } catch (error) {
      return refuse((error as Error).message);
    }
    backups.markRestored(backupId);
    return { ok: true, host, stillLive };
  }

  /** Undoes one change, or restores a deleted folder. Files that can't be restored don't stop the others. */
  return async function undo(id: unknown): Promise<Result<{ note?: string }>> {
    if (typeof id !== "string") return refuse("Nothing to undo.");
    const pieces = backups.list().filter(({ folder }) => folder?.id === id);
    const waiting = pieces.filter(({ restored }) => !restored);
    const failed: string[] = [];
    let cameBack = false;
    let stillLive = false;
    let changed: ServerRecord | undefined;
    for (const piece of waiting.length ? waiting : [pieces[0] ?? { id }]) {
      const done = await undoOne(piece.id);
      if (!done.ok) {
        const which = "file" in piece && waiting.length > 1 && !done.error.includes(piece.file) ? `${piece.file}: ` : "";
        failed.push(which + done.error);
      } else {
        changed = done.host;
        stillLive ||= done.stillLive;
        cameBack ||= !("kind" in piece && piece.kind === "delete-dir");
      }
    }
    const missing = `${failed.length} of ${waiting.length} files did not come back`;
    // If only folders were restored, but none of their files, it doesn't count as an undo.
    if (changed && (cameBack || !failed.length)) {
      preview.changed(changed);
      const file = pieces[0]?.folder?.file ?? backups.list().find((backup) => backup.id === id)?.file;
      const ending = { ...(failed.length > 0 && { missing }), ...(stillLive && { stillLive }) };
      report({ kind: "undo", host: changed, file, backupId: id, decidedBy: "user", ...ending });
    }
    const [first] = failed;
    if (first === undefined) return { ok: true, ...(stillLive && { note: STILL_LIVE }) };
    return refuse(failed.length > 1 ? `${first} (${missing})` : first);
  };
}
