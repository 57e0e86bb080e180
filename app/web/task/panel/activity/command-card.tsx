/*
 * Draws a command as an activity card with its status, a short tail of its output and a button
 * that asks the parent for the full output. The status of the entry decides the tone, the busy
 * mark and whether a clock runs, while the output is only read through outputTail.
 */
import { useMemo } from "react";
import type { CommandEntry, OutputPiece } from "../../../../bridge/records.ts";
import { useNow } from "../../../foundation/use-now.ts";
import { FlaskConical, Pill, SquareTerminal } from "../../../ui/index.ts";
import { ActivityCard } from "./activity-card.tsx";
import { commandStatus, outputTail } from "./activity-labels.ts";

/** Maximum number of characters per line. More doesn't fit the widest panel. */
const LINE_LENGTH = 400;

/** Card of a command: state, duration and last output lines. */
export function CommandActivityCard({
  entry,
  output,
  onOpenOutput,
}: {
  entry: CommandEntry;
  output: readonly OutputPiece[];
  onOpenOutput: (entryId: string) => void;
}) {
  const running = entry.status === "running";
  const failed = entry.status === "failed";
  // The interval is 1,000 ms while the command runs and null afterwards, so a finished card
  // doesn't ask for ticks. The time is passed to commandStatus for the text in the corner.
  const now = useNow(running ? 1_000 : null);
  // Depends on the output array alone, so a render caused by the clock doesn't go through the
  // output again.
  const tail = useMemo(() => outputTail(output), [output]);
  // An error text is also shown if the status isn't "failed", but in the soft color. The first
  // span of the footer stays even when it is empty, because `justify-between` needs it to keep the
  // button at the right edge.
  return (
    <ActivityCard
      Icon={entry.test ? FlaskConical : SquareTerminal}
      busy={running}
      tone={failed ? "bad" : running ? "busy" : "ok"}
      meta={commandStatus(entry, now)}
      metaTone={failed ? "bad" : undefined}
      title={
        <span className="line-clamp-4" title={entry.command}>
          {entry.test && <Pill className="mr-1.5">tests</Pill>}
          <code className="text-small whitespace-pre-wrap text-ink">{entry.command}</code>
          {entry.host && ` on ${entry.host}`}
        </span>
      }
    >
      {tail.length > 0 && (
        <pre className="mt-1.5 rounded-control bg-sunken px-2.5 py-1.5 text-small text-ink-soft">
          {tail.map((line, at) => (
            <span key={at} className="block truncate">
              {line.slice(0, LINE_LENGTH) || " "}
            </span>
          ))}
        </pre>
      )}
      {entry.error && <p className={`mt-1 text-small wrap-anywhere ${failed ? "text-bad" : "text-ink-soft"}`}>{entry.error}</p>}
      <footer className="mt-1 flex justify-between gap-3 text-small text-ink-faint">
        <span>{entry.streams !== "combined" && "output: stdout and stderr"}</span>
        <button type="button" className="text-link hover:underline" onClick={() => onOpenOutput(entry.id)}>
          Full output
        </button>
      </footer>
    </ActivityCard>
  );
}
