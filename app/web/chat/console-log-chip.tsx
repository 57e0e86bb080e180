/*
 * Shows a pill with a button that sends captured console output and another that discards it. The
 * parent owns the logs and handles both clicks, while the chip holds no state and shows the
 * preview only in a tooltip.
 */
import { pluralize } from "../../common/pluralize.ts";
import { Button, IconButton, Tooltip, X } from "../ui/index.ts";

/**
 * The keys are also the values allowed for `severity`, so a new entry here extends the prop's
 * type. `word` is singular, because `pluralize` gets it together with the count.
 */
const SEVERITIES = {
  error: { word: "error", color: "bg-bad" },
  warn: { word: "warning", color: "bg-warn" },
  info: { word: "log", color: "bg-live" },
};

/** Offers to add the console output of an app to the message. */
export function ConsoleLogChip({
  count,
  preview,
  severity,
  onSend,
  onDiscard,
}: {
  count: number;
  preview: string;
  severity: keyof typeof SEVERITIES;
  onSend: () => void;
  onDiscard?: () => void;
}) {
  const { word, color } = SEVERITIES[severity];
  return (
    <div className="mb-2 flex w-fit max-w-full items-center rounded-pill border border-line bg-raised shadow-float">
      <Tooltip label={<pre className="max-h-60 overflow-hidden whitespace-pre-wrap">{preview}</pre>}>
        <Button variant="quiet" size="small" onClick={onSend}>
          <span className={`size-1.5 rounded-full ${color}`} />
          Send {pluralize(count, `captured ${word}`)} to chat
        </Button>
      </Tooltip>
      <IconButton label="Discard captured logs" size="small" onClick={onDiscard}>
        <X />
      </IconButton>
    </div>
  );
}
