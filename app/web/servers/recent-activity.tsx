/*
 * Lists logged actions as sentences with their times, and offers an Undo button on those marked as
 * undoable. Undoing goes through the remote, shows its error or note above the list, and then
 * calls onChanged so that the parent can supply new records. The component keeps no copy of the
 * records, only the state of the undo in progress and its outcome.
 */
import { useRef, useState } from "react";
import type { Remote } from "../foundation/remote-bridge.ts";
import { Button, Notice, Undo2 } from "../ui/index.ts";
import { type ActivityRecord, describeActivity } from "./describe-activity.ts";

const MAX_ACTIVITY = 50;
const moment = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short", hour: "2-digit", minute: "2-digit" });

/** Recent actions, and all changes that can still be undone, whatever their age. */
export function RecentActivity({
  remote,
  records,
  onChanged,
}: {
  remote: Remote;
  records: readonly ActivityRecord[];
  onChanged: () => void;
}) {
  const [error, setError] = useState<string | null>(null);
  const [note, setNote] = useState<string | null>(null);
  // The backupId being undone, compared with each record's own id so that only its button shows as
  // busy.
  const [busy, setBusy] = useState<unknown>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  // The first 50 records stay whatever they are; from index 50 on, a record stays only if it can
  // be undone. The list can therefore be longer than 50.
  const shown = records.filter(({ canUndo }, index) => index < MAX_ACTIVITY || canUndo);
  if (!shown.length) return null;
  async function undo(backupId: string, button: HTMLElement) {
    setError(null);
    setNote(null);
    setBusy(backupId);
    // A rejected call is turned into an ordinary failed result, so the steps below still run and
    // the button does not stay busy.
    const result = await remote
      .undo(backupId)
      .catch(() => ({ ok: false as const, error: "The change could not be taken back." }));
    if (!result.ok) setError(result.error);
    else setNote(result.note ?? null);
    // The clicked button disappears: move keyboard focus to the heading, next to the latest change.
    if (result.ok && document.activeElement === button) heading.current?.focus({ preventScroll: true });
    setBusy(null);
    onChanged();
  }
  return (
    <section aria-label="Recent activity" className="px-4 py-3">
      <h2 ref={heading} tabIndex={-1} className="mb-2 font-medium outline-none">
        Recent activity
      </h2>
      {error && (
        <p role="alert" className="mb-2 text-bad">
          {error}
        </p>
      )}
      {note && (
        <Notice tone="warn" className="mb-2">
          {note}
        </Notice>
      )}
      <ul>
        {shown.map((record, index) => (
          <li key={`${record.at}-${index}`} className="flex min-h-8 items-center gap-3 text-small">
            <time className="w-28 flex-none whitespace-nowrap text-ink-faint tabular-nums">
              {moment.format(new Date(String(record.at)))}
            </time>
            <span className="min-w-0 flex-1 text-ink-soft [overflow-wrap:anywhere]">{describeActivity(record)}</span>
            {record.canUndo === true && (
              <Button
                size="small"
                variant="quiet"
                busy={busy === record.backupId}
                onClick={({ currentTarget }) => void undo(String(record.backupId), currentTarget)}
              >
                <Undo2 className="size-3.5" />
                Undo
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
