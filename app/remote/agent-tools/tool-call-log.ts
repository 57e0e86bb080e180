/** Writes the agent's actions on servers to the audit log and the activity panel. */
import type { ActivityReports } from "../../engine/activity/set-up.ts";
import type { AuditEntry, AuditLog } from "../audit-log.ts";

const text = (value: unknown) => (typeof value === "string" ? value : "");

function show(activity: ActivityReports, host: NonNullable<AuditEntry["host"]>, entry: AuditEntry) {
  const { kind, decision, how, created, error, file, command, exitCode } = entry;
  if (kind === "write") {
    const op = how === "delete" ? "delete" : created ? "create" : "edit";
    const why = decision === "refused" ? "You did not allow it." : text(error);
    activity.file({ host, op, path: text(file), ok: !why, ...(why && { error: why }) });
  } else if (kind === "git" && decision === "allowed" && command) {
    // Retried tasks use this entry to see that a push was already made.
    const step = activity.exec({ host, command: text(command), cwd: text(entry.cwd) });
    // Steps that run no command, such as opening a page, have no exit code. Null: the command's end is unknown.
    step.end({ code: exitCode === undefined ? 0 : (exitCode as number | null) });
  }
}

export type Report = (entry: AuditEntry) => void;

export const createReports =
  (audit: Pick<AuditLog, "write">, activity: ActivityReports): Report =>
  (entry) => {
    audit.write(entry);
    try {
      if (entry.host) show(activity, entry.host, entry);
    } catch (error) {
      console.error("[velmo] a step on a server could not be shown:", (error as Error).message);
    }
  };
