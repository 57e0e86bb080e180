/*
 * Checks how `serverActivity` joins log records with backups, on made-up rows whose minute numbers
 * fix the expected order.
 */
import { expect, test } from "vitest";
import { serverActivity } from "./activity.ts";
import type { Backup } from "./change-backups.ts";

const at = (minute: number) => new Date(minute * 60_000).toISOString();
const backup = (id: string, minute: number, more: Partial<Backup> = {}) =>
  ({ id, at: at(minute), hostName: "web", file: `/${id}`, existed: true, restored: false, kind: "write", ...more }) as Backup;

test("every change with a backup can be undone, whatever its age; a deleted folder is one change", () => {
  const folder = { id: "all", file: "/old" };
  const write = { kind: "write", decision: "allowed" };
  const records = [
    ...["a", "b"].map((id) => ({ ...write, at: at(5), file: `/old/${id}`, deleted: true, backupId: id, folder })),
    { ...write, at: at(6), file: "/undone", backupId: "undone" },
    { ...write, at: at(7), file: "/gone", backupId: "gone" },
    ...Array.from({ length: 60 }, (_, index) => ({ kind: "exec", at: at(10 + index), command: "ls" })),
  ];
  // `gone` has a record but no backup here, and the backup of `undone` is already restored, so
  // both rows must come out with `canUndo: false`.
  const backups = [
    backup("first", 1, { existed: false }),
    ...["a", "b"].map((id) => backup(id, 5, { kind: "delete", file: `/old/${id}`, folder })),
    backup("undone", 6, { restored: true }),
  ];
  const rows = serverActivity(records, backups);
  // 60 commands, one row for the two deletions in `/old`, `/undone` and `/gone` make 63. `/first`
  // has no record, so its row comes from the backup alone and makes 64.
  expect(rows.length).toBe(64);
  expect(rows.slice(0, 4)).toMatchObject([
    { file: "/first", created: true, backupId: "first", canUndo: true, host: { name: "web" } },
    { file: "/old", deleted: true, backupId: "all", canUndo: true },
    { file: "/undone", canUndo: false },
    { file: "/gone", canUndo: false },
  ]);
});
