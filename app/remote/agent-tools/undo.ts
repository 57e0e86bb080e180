/** Puts back what the agent changed on a server, for the person alone. */
import type { Result } from "../../bridge/records.ts";
import type { Kept } from "../change-backups.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { SshSession } from "../ssh-session.ts";
import { MAX_BACKUP_BYTES, type Written } from "./file-results.ts";
import { makeDir, makeLink } from "./folder-trees.ts";
import { confirmInside, filesOf } from "./remote-files.ts";
import type { ServerAccess } from "./server-access.ts";
import { hasShell } from "./shell-script.ts";

const MADE_SINCE =
  "Something has been created at that path since it was deleted. Undoing it would overwrite that, so it was left as it is.";
const CHANGED_SINCE =
  "The file has changed since Velmo Code’s edit (by you, or by a later change). Undoing it would throw those changes away, so it was left as it is. If a later change of Velmo Code’s is the reason, undo that one first.";

const refuse = (error: string) => ({ ok: false as const, error });

export function createUndo({ store, connections, backups, preview, report }: ServerAccess) {
  /** The server that was changed, also when it was removed from the list and set up again; never one that moved elsewhere. */
  function serverOf({ hostId, address }: Kept): Result<{ host: ServerRecord }> {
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

  /** The folders that were deleted around a path come back first, each with its own permissions. */
  async function makeFolders(session: SshSession, { hostId, file }: Kept): Promise<Written> {
    const around = new Map<string, string | null>();
    for (const entry of backups.list()) {
      const isAround = entry.hostId === hostId && entry.kind === "delete-dir" && file.startsWith(`${entry.file}/`);
      if (isAround) around.set(entry.file, entry.mode);
    }
    for (const [dir, mode] of [...around].sort(([a], [b]) => a.length - b.length)) {
      const made = await makeDir(session, dir, mode);
      if (!made.ok) return made;
    }
    return { ok: true };
  }

  async function putBack(session: SshSession, backup: Kept): Promise<Written> {
    const { kind, file, bytes, afterHash, mode, owner } = backup;
    if (kind !== "write" && (await hasShell(session))) {
      const made = await makeFolders(session, backup);
      if (!made.ok) return made;
    }
    if (kind === "delete-dir") return makeDir(session, file, mode);
    if (kind === "delete-link") return makeLink(session, bytes?.toString("utf8") ?? "", file);
    const files = await filesOf(session);
    const expect = afterHash ?? undefined;
    if (!bytes) return files.removeFile(session, file, { expect });
    const max = MAX_BACKUP_BYTES;
    return files.writeFile(session, file, bytes, kind === "delete" ? { max, expect: null, mode, owner } : { max, expect });
  }

  async function undoOne(backupId: string): Promise<Result<{ host: ServerRecord }>> {
    const backup = backups.get(backupId);
    if (!backup) return refuse("That change is no longer kept.");
    if (backup.restored) return refuse("That change was already undone.");
    if (backup.unreadable) {
      return refuse(
        "The copy kept for this change cannot be opened (it was sealed for another Windows user, or it is damaged), so it cannot be undone from here.",
      );
    }
    const server = serverOf(backup);
    if (!server.ok) return server;
    const { host } = server;
    const { file, kind } = backup;
    const workspace = host.askBeforeChanges ? store.workspaceFor(host.id, file) : null;
    if (host.askBeforeChanges && !workspace) return refuse("That folder is no longer approved.");
    try {
      const session = await connections.get(host.id, { user: true });
      const inside = workspace ? await confirmInside(session, workspace, file) : null;
      if (inside?.ok === false) return inside;
      const done = await putBack(session, backup);
      if (!done.ok) return refuse(done.conflict ? (kind === "write" ? CHANGED_SINCE : MADE_SINCE) : done.error);
    } catch (error) {
      return refuse((error as Error).message);
    }
    backups.markRestored(backupId);
    return { ok: true, host };
  }

  /** Takes back one change, or a deleted folder with all that is kept of it: what can't come back doesn't hold up the rest. */
  return async function undo(id: unknown): Promise<Result> {
    if (typeof id !== "string") return refuse("Nothing to undo.");
    const pieces = backups.list().filter(({ folder }) => folder?.id === id);
    const waiting = pieces.filter(({ restored }) => !restored);
    const failed: string[] = [];
    let changed: ServerRecord | undefined;
    for (const piece of waiting.length ? waiting : [pieces[0] ?? { id }]) {
      const done = await undoOne(piece.id);
      if (done.ok) changed = done.host;
      else failed.push(waiting.length > 1 && "file" in piece ? `${piece.file}: ${done.error}` : done.error);
    }
    if (changed) {
      preview.changed(changed);
      const file = pieces[0]?.folder?.file ?? backups.list().find((backup) => backup.id === id)?.file;
      report({ kind: "undo", host: changed, file, backupId: id, decidedBy: "user" });
    }
    const [first] = failed;
    if (first === undefined) return { ok: true };
    return refuse(failed.length > 1 ? `${first} (${failed.length} of ${waiting.length} files did not come back)` : first);
  };
}
