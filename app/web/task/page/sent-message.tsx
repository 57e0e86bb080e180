/*
 * Renders a message of the person: pictures, file list, text and, while it waits, its state with a
 * button to take it back. Long content starts collapsed, and the bubble and the file list each
 * remember by themselves whether they are open. The bubble separates what the person wrote from
 * what was added to the message, and shows the added part only when opened.
 */
import { useMemo, useState } from "react";
import { personTextRange } from "../../../common/kind-instructions.ts";
import { Clock, FileText, TextButton } from "../../ui/index.ts";
import type { UserBlock } from "../timeline.ts";

/**
 * A message of the person with its attachments. A message that the agent hasn't read yet has a button to take it back. `onSendNow` makes
 * the agent read all waiting messages.
 */
export function SentMessage({
  block: { id, text, pictures = [], files = [], waits },
  onTakeBack,
  onSendNow,
}: {
  block: UserBlock;
  onTakeBack: (messageId: string) => void;
  /**
   * If null, there is no "Send now" button. It also appears only if `waits` is "person", not while
   * the message waits for a step.
   */
  onSendNow: (() => void) | null;
}) {
  return (
    <div className="ml-auto grid max-w-[85%] justify-items-end gap-2">
      <h2 className="sr-only">You</h2>
      {pictures.length > 0 && (
        <div className="flex flex-wrap justify-end gap-2">
          {pictures.map(({ url, filename = "Attached picture" }, index) => (
            <img
              key={index}
              src={url}
              alt={filename}
              title={filename}
              className="max-h-60 max-w-full rounded-card border border-line object-contain"
            />
          ))}
        </div>
      )}
      {files.length > 0 && <SentFileList files={files} />}
      {text && <Bubble text={text} waits={waits !== undefined} />}
      {waits && (
        <p className="flex items-center gap-1.5 text-small text-ink-faint">
          <Clock className="size-3.5" />
          {waits === "step" ? "Read after the current step" : "Not read yet"}
          {waits === "person" && onSendNow && <TextButton onClick={onSendNow}>Send now</TextButton>}
          <TextButton onClick={() => onTakeBack(id)}>Take back</TextButton>
        </p>
      )}
    </div>
  );
}

/** Messages with more lines are collapsed to `LINES_SHOWN`, such as pasted logs. */
const MAX_LINES = 24;
/**
 * Far below `MAX_LINES`, so that opening is worth a click: a message of 25 lines hides 17, never
 * just one or two.
 */
const LINES_SHOWN = 8;
/** Estimated characters per line on screen, for messages without line breaks. */
const LINE_LENGTH = 80;

function Bubble({ text, waits }: { text: string; waits: boolean }) {
  const [open, setOpen] = useState(false);
  // `personTextRange` gives the start and end for `slice`. Length and line count are taken from
  // this part, so added text alone doesn't make a message long.
  const own = useMemo(() => text.slice(...personTextRange(text)), [text]);
  const lines = useMemo(() => own.split("\n"), [own]);
  // Either limit is enough: more than 24 lines, or more than 24 × 80 = 1,920 characters. The
  // second one catches a long text without line breaks.
  const isLong = lines.length > MAX_LINES || own.length > MAX_LINES * LINE_LENGTH;
  // Open shows the full text, with the added part. Collapsed, it is cut twice: 30 lines of 200
  // characters become 8 lines with 1,607 characters, and then 640 characters.
  const shown = open
    ? text
    : !isLong
      ? own
      : lines
          .slice(0, LINES_SHOWN)
          .join("\n")
          .slice(0, LINES_SHOWN * LINE_LENGTH)
          .trimEnd();
  // The button also appears for a short message if something was added to it. Its label then names
  // the added part, because no text of the person is hidden.
  return (
    <div
      className={`grid min-w-0 gap-1.5 rounded-2xl rounded-br-[4px] px-[15px] py-[11px] text-read leading-[22px] ${waits ? "border border-dashed border-line-strong text-ink-soft" : "bg-tint"}`}
    >
      <p className="whitespace-pre-wrap [overflow-wrap:anywhere]">
        {shown}
        {isLong && !open && "…"}
      </p>
      {(isLong || own !== text) && (
        <button
          type="button"
          aria-expanded={open}
          className="justify-self-start text-small text-ink-soft underline underline-offset-3 hover:text-ink"
          onClick={() => setOpen(!open)}
        >
          {open
            ? "Show less"
            : !isLong
              ? "Show what Velmo added"
              : lines.length > MAX_LINES
                ? `Show all ${lines.length.toLocaleString()} lines`
                : "Show all"}
        </button>
      )}
    </div>
  );
}

/**
 * Nine files show eight and a button for all; eight files need no button.
 */
const FEW = 8;

function SentFileList({ files }: { files: readonly { path: string }[] }) {
  // Applies to this list only and starts collapsed again when the message is mounted anew.
  const [all, setAll] = useState(false);
  return (
    <section aria-label="Sent files" className="grid min-w-0 justify-items-end gap-1">
      <h3 className="text-small font-normal text-ink-faint">Sent files</h3>
      <ul className="flex min-w-0 flex-wrap justify-end gap-1.5">
        {(all ? files : files.slice(0, FEW)).map(({ path }, index) => (
          <li
            key={index}
            title={path}
            className="flex max-w-full min-w-0 items-center gap-1.5 rounded-control border border-line px-2 py-1 text-small"
          >
            <FileText className="size-3.5 text-ink-soft" />
            <span className="truncate">{path}</span>
          </li>
        ))}
      </ul>
      {files.length > FEW && (
        <button type="button" className="text-small text-ink-soft underline underline-offset-3" onClick={() => setAll(!all)}>
          {all ? "Show fewer" : `Show all ${files.length}`}
        </button>
      )}
    </section>
  );
}
