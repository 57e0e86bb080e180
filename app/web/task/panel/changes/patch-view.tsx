import { type CSSProperties, memo, useMemo, useState } from "react";
import { type PatchRow, parsePatchText } from "../../../../common/patch-text.ts";
import { Button } from "../../../ui/index.ts";

/** Maximum number of lines rendered at once, and of characters per line. Without these limits, generated files freeze the page. */
const LINES_AT_ONCE = 500;
/** A smaller rest of the lines is rendered, too, without another click. */
const MIN_HIDDEN_LINES = 50;
const LINE_LENGTH = 2_000;

/** Renders a unified diff. */
export const PatchView = memo(function PatchView({ patch }: { patch: string }) {
  const { hunks, total, digits } = useMemo(() => {
    const hunks = parsePatchText(patch);
    let last = 10;
    for (const { oldLine = 0, newLine = 0 } of hunks.flat()) last = Math.max(last, oldLine, newLine);
    return { hunks, total: hunks.flat().length, digits: String(last).length };
  }, [patch]);
  const [asked, setAsked] = useState(LINES_AT_ONCE);
  const limit = total - asked < MIN_HIDDEN_LINES ? total : asked;

  let room = limit;
  return (
    <div className="pb-2 font-mono text-small" style={{ "--digits": `${digits}ch` } as CSSProperties}>
      {hunks.map((hunk, at) => {
        const shown = hunk.slice(0, Math.max(0, room));
        room -= hunk.length;
        if (!shown.length) return null;
        return (
          // Hunks have no id. The index is a stable key, because a patch is always replaced as a whole.
          <section key={at} aria-label={`Hunk ${at + 1}`}>
            {hunks.length > 1 && <h4 className="px-4 pt-2.5 pb-1 font-sans font-medium text-ink-faint">Hunk {at + 1}</h4>}
            {shown.map((row, line) => (
              <PatchLine key={line} row={row} />
            ))}
          </section>
        );
      })}
      {total > limit && (
        <div className="flex items-center gap-3 px-4 pt-3 font-sans text-ink-soft">
          <Button size="small" onClick={() => setAsked(asked + LINES_AT_ONCE)}>
            Show more lines
          </Button>
          {limit.toLocaleString()} of {total.toLocaleString()} lines are shown.
        </div>
      )}
    </div>
  );
});

const LOOKS = {
  header: { line: "text-ink-faint", mark: "" },
  added: { line: "bg-good-tint", mark: "text-good" },
  removed: { line: "bg-bad-tint", mark: "text-bad" },
  context: { line: "text-ink-soft", mark: "" },
};
function kindOf(text: string): keyof typeof LOOKS {
  if (text.startsWith("@@")) return "header";
  if (text.startsWith("+")) return "added";
  return text.startsWith("-") ? "removed" : "context";
}

function PatchLine({ row: { text, oldLine, newLine } }: { row: PatchRow }) {
  // Lines of a file start with "+", "-" or a space. Text in parentheses is a note about the whole file.
  const note = /^\((.+)\)$/.exec(text)?.[1];
  if (note) return <p className="px-9 py-1 font-sans text-ink-soft">{note[0]!.toUpperCase() + note.slice(1)}</p>;
  const kind = kindOf(text);
  const { line, mark } = LOOKS[kind];
  const hidden = text.length - LINE_LENGTH;
  const number = `w-(--digits) flex-none text-right select-none ${mark || "text-ink-faint"}`;
  return (
    // `content-visibility` skips the layout of lines off screen.
    <div
      className={`flex gap-2 pr-4 pl-3 leading-[18px] [contain-intrinsic-block-size:auto_18px] [content-visibility:auto] ${line}`}
      data-line={kind}
    >
      <span className={number}>{oldLine}</span>
      <span className={number}>{newLine}</span>
      {/* Hanging indent: wrapped text continues below the text, not below the "+" or "-". */}
      <span className="min-w-0 flex-1 pl-[1ch] -indent-[1ch] wrap-anywhere whitespace-pre-wrap [tab-size:4]">
        {/* "+" or "-" must directly precede the text, or a line break could separate them. */}
        <span className={mark}>{text.slice(0, 1) || " "}</span>
        {text.slice(1, LINE_LENGTH)}
        {hidden > 0 && <span className="text-ink-faint"> … {hidden.toLocaleString()} more characters</span>}
      </span>
    </div>
  );
}
