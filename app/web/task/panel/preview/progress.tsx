/*
 * Shows a step in progress with its label, the elapsed time once the step takes a while, and the
 * newest output line that belongs to the folder.
 */
import { samePath } from "../../../engine/paths.ts";
import { useNow } from "../../../foundation/use-now.ts";
import { Spinner } from "../../../ui/index.ts";
import type { PrintedLine } from "../../use-local-workspace.ts";

/** The elapsed time is shown after this many seconds. */
const TELL_AFTER_S = 3;

type Props = {
  label: string;
  /** Start time of the step. */
  since: number | undefined;
  logs: readonly PrintedLine[];
  folder: string;
};

/** A running step with its elapsed time and last output line. */
export function Progress({ label, since, logs, folder }: Props) {
  const now = useNow(1_000);
  // Without a start time this is 0, so no time is shown. Partial seconds are dropped: 2,900 ms
  // counts as 2 and stays hidden.
  const seconds = since ? Math.floor((now - since) / 1_000) : 0;
  // Searches from the end and skips blank lines. A line without a `dir` is accepted for any
  // folder.
  const last = logs.findLast(({ dir, line }) => line.trim() && (!dir || samePath(dir, folder)));
  return (
    <div className="m-auto flex w-full max-w-100 flex-col items-center gap-2 p-6 text-center text-ink-soft">
      <p className="flex items-center gap-2">
        <Spinner /> {label}
        {seconds >= TELL_AFTER_S && (
          <span className="text-ink-faint tabular-nums" aria-hidden>
            {duration(seconds)}
          </span>
        )}
      </p>
      {last && <p className="max-w-full truncate font-mono text-small text-ink-faint">{last.line}</p>}
    </div>
  );
}

/**
 * 59 gives "59 s" and 125 gives "2:05 min". Hours aren't split off: 3,600 gives "60:00 min".
 */
const duration = (seconds: number) =>
  seconds < 60 ? `${seconds} s` : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")} min`;
