/** The activity list of the Servers page: recent actions, and all changes that can still be undone. */
import type { Backup } from "./change-backups.ts";

type Row = Record<string, unknown>;

const MAX_ROWS = 200;

/** Merges the log and the backups into rows, newest last, like both inputs. A deleted folder is one row, however many files it had. */
export function serverActivity(records: readonly Row[], backups: readonly Backup[]): Row[] {
  const kept = new Map<unknown, Backup>();
  for (const backup of backups) if (!backup.restored) kept.set(backup.folder?.id ?? backup.id, backup);
  const told = new Set<unknown>();
  const rows = records.toReversed().flatMap(({ folder, ...record }): Row[] => {
    if (record.kind !== "write" || !record.backupId) return [record];
    const { id, file } = (folder as Backup["folder"]) ?? { id: String(record.backupId), file: record.file };
    if (told.has(id)) return [];
    told.add(id);
    return [{ ...record, file, backupId: id, canUndo: kept.has(id) }];
  });
  const lately = rows.slice(0, MAX_ROWS);
  for (const row of rows.slice(MAX_ROWS)) told.delete(row.backupId);
  const older = [...kept].flatMap(([backupId, { at, hostName, folder, file, existed, kind }]): Row[] => {
    if (told.has(backupId)) return [];
    const did = { decision: "allowed", created: !existed, deleted: kind !== "write" };
    return [{ at, kind: "write", host: { name: hostName }, file: folder?.file ?? file, ...did, backupId, canUndo: true }];
  });
  return [...older, ...lately.reverse()].sort((a, b) => (String(a.at) < String(b.at) ? -1 : 1));
}
