/*
 * Turns one part of an approval request into JSX, choosing the layout by the part's `kind`.
 * Commands, fact values, plain words, file names and diff lines pass through the helpers of
 * `invisible-characters.ts`, so characters that would not show are drawn as marked pieces. A patch
 * takes a longer path: it is parsed into hunks of rows, removed and added lines are paired to find
 * what changed within them, and each row is drawn with its number, sign and text. Nothing here
 * keeps state, so the output depends on the props alone.
 */
import type { Agreed, Fact } from "../../bridge/records.ts";
import { type PatchRow, parsePatchText } from "../../common/patch-text.ts";
import { CornerDownRight } from "./icons.ts";
import {
  changedParts,
  hideUnchangedLineEndings,
  type Part,
  type Piece,
  type Reading,
  visibleLines,
  visiblePieces,
} from "./invisible-characters.ts";

/**
 * `pre-wrap` keeps the spaces and line breaks of the text, and `wrap-anywhere` with `min-w-0` lets
 * a long unbroken string wrap inside a flex row instead of widening it.
 */
const WRAPS = "min-w-0 flex-1 whitespace-pre-wrap wrap-anywhere [tab-size:4]";

/**
 * Only unseen pieces get a tinted chip, which sets the spelled-out name of a character apart from
 * the same word typed as ordinary text.
 */
const Pieces = ({ pieces }: { pieces: readonly Piece[] }) =>
  pieces.map(({ text, unseen }, at) =>
    unseen ? (
      <span key={at} className="mx-0.5 rounded-[4px] bg-warn-tint px-1 py-px font-sans text-[11px] text-warn">
        {text}
      </span>
    ) : (
      text
    ),
  );

/**
 * Renders a short text with invisible characters spelled out. In "words", line breaks are allowed, so the container must preserve white
 * space.
 */
export const Visible = ({ text, reading = "words" }: { text: string; reading?: Reading }) => (
  <Pieces pieces={visiblePieces(text, reading)} />
);

/** Renders all lines. Consecutive empty lines are collapsed to a count, so that they can't push the rest of the text out of sight. */
const Lines = ({ text, reading }: { text: string; reading: Reading }) =>
  visibleLines(text, reading).map((line, at) =>
    "pieces" in line ? (
      <p key={at} dir={reading === "code" ? "ltr" : "auto"} className={WRAPS}>
        <Pieces pieces={line.pieces} />
      </p>
    ) : line.empty === 1 ? (
      <br key={at} />
    ) : (
      <p key={at} className="flex items-center gap-2 font-sans text-ink-soft">
        {line.empty} empty lines
        <span className="flex-1 border-t border-dashed border-line-strong" />
      </p>
    ),
  );

/**
 * Each pair spans both columns and reuses the outer tracks through `subgrid`, so the values line
 * up whatever the length of the names. Keys are positions, so two facts may have the same name.
 */
export const Facts = ({ facts }: { facts: readonly Fact[] }) => (
  <dl className="grid grid-cols-[minmax(0,max-content)_minmax(0,1fr)] gap-x-4 gap-y-1">
    {facts.map(([name, value], at) => (
      <div key={at} className="col-span-2 grid grid-cols-subgrid">
        <dt className="text-ink-soft">{name}</dt>
        <dd>
          <Lines text={value} reading="words" />
        </dd>
      </div>
    ))}
  </dl>
);

/**
 * Keyed by the first character of a patch row. `sign` is what the reader sees, and the `line` tint
 * is applied again to the changed parts within a row.
 */
const LOOKS = {
  "+": { line: "bg-good-tint", mark: "text-good", sign: "+" },
  "-": { line: "bg-bad-tint", mark: "text-bad", sign: "−" },
  " ": { line: "text-ink-soft", mark: "text-ink-faint", sign: "" },
};
/**
 * Accepts undefined so that the loops in `partsByRow` can look one row past the end and simply
 * stop there.
 */
const markOf = (row: PatchRow | undefined) => row?.text[0];

/** Returns the changed parts of each modified line. Pairs removed lines with added lines by their position within the change. */
function partsByRow(rows: readonly PatchRow[]): ReadonlyMap<PatchRow, Part[]> {
  // Keyed by row object, not by text, so identical lines stay separate. Lookups must use the same
  // objects that were passed in.
  const parts = new Map<PatchRow, Part[]>();
  for (let start = 0; start < rows.length; start++) {
    let middle = start;
    // Afterwards `middle` is the first row that isn't removed. Without removed rows it equals
    // `start`, and the next loop does nothing.
    while (markOf(rows[middle]) === "-") middle++;
    // Stops at the shorter side. For the rows -a, -b, +c, `start` is 0 and `middle` is 2: -a pairs
    // with +c, then `at` 1 looks at row 3, which doesn't exist, so -b gets no entry.
    for (let at = start; at < middle && markOf(rows[middle + at - start]) === "+"; at++) {
      const [before, after] = [rows[at]!, rows[middle + at - start]!];
      // The first character is the diff mark, which would otherwise count as a difference in every
      // pair.
      const changed = changedParts(before.text.slice(1), after.text.slice(1));
      if (changed) parts.set(before, changed.before).set(after, changed.after);
    }
    // The loop's own increment then skips the row at `middle`. Nothing is missed, because that row
    // is not a removed one and can't start a pair.
    start = middle;
  }
  return parts;
}

function Changes({ patch }: { patch: string }) {
  const hunks = hideUnchangedLineEndings(parsePatchText(patch));
  // Taken over all hunks, so the number column has one width for the whole patch: a last line of
  // 120 gives 3 digits. A patch without rows gives 0, hence 1 digit.
  const lastLine = hunks.flat().reduce((last, { oldLine = 0, newLine = 0 }) => Math.max(last, oldLine, newLine), 0);
  const digits = `${lastLine}`.length;
  return hunks.map((hunk, at) => {
    const parts = partsByRow(hunk);
    return (
      <div key={at} className="border-line not-first:mt-1.5 not-first:border-t not-first:pt-1.5">
        {hunk.map((row, at) => {
          const { text, oldLine, newLine } = row;
          // The new number wins when a row has both; the old one is used for rows without a new
          // one.
          const number = newLine ?? oldLine;
          // Hunk headers have no line number. They aren't shown, because the line numbers say the same.
          if (number === undefined) return null;
          // A note, such as the number of lines that the diff leaves out. Lines of the file start with "+", "-" or a space.
          if (text.startsWith("(")) {
            return (
              <p key={at} className="px-3 font-sans text-ink-soft">
                {text}
              </p>
            );
          }
          // A row whose first character isn't a key, or whose text is empty, is drawn like an
          // unchanged line.
          const { line, mark, sign } = LOOKS[text[0] as keyof typeof LOOKS] ?? LOOKS[" "];
          return (
            <div key={at} className={`flex px-3 ${line}`}>
              <span className={`flex-none text-right select-none ${mark}`} style={{ width: `${digits}ch` }}>
                {number}
              </span>
              <span className={`mr-[1ch] w-[2ch] flex-none text-right select-none ${mark}`}>{sign}</span>
              <span className={WRAPS}>
                {(parts.get(row) ?? [{ text: text.slice(1), changed: false }]).map(({ text, changed }, at) => (
                  <span key={at} className={changed ? `rounded-[3px] ${line}` : undefined}>
                    <Visible text={text} reading="code" />
                  </span>
                ))}
              </span>
            </div>
          );
        })}
      </div>
    );
  });
}

/**
 * Counts parsed rows rather than raw lines of the patch. It supplies the totals only for files
 * that come without them; a given 0 is kept.
 */
function countOf(patch: string, mark: string): number {
  return parsePatchText(patch)
    .flat()
    .filter((row) => markOf(row) === mark).length;
}

/** Renders one part of what the person approves, without truncation. */
export function ApprovalDetails({ part }: { part: Agreed }) {
  switch (part.kind) {
    case "commands":
      return (
        <div className="px-3 py-2 font-mono text-small leading-5">
          {part.commands.map(({ text, starts = [] }, at) => (
            <div key={at}>
              <Lines text={text} reading="code" />
              {starts.map((script, at) => (
                <div key={at} className="flex gap-2">
                  <CornerDownRight className="mt-1 size-3! text-ink-faint" aria-label="starts" />
                  <div className="min-w-0 flex-1">
                    <Lines text={script} reading="code" />
                  </div>
                </div>
              ))}
            </div>
          ))}
        </div>
      );
    case "changes":
      return (
        <div className="py-2 font-mono text-small leading-5">
          {part.files.map(({ name, patch, additions = countOf(patch, "+"), deletions = countOf(patch, "-") }, at) => (
            <div key={at} className="border-line not-first:mt-2 not-first:border-t not-first:pt-2">
              {name && (
                <h4 className="px-3 pb-1 font-sans font-medium wrap-anywhere">
                  <Visible text={name} reading="code" />
                  <span className="ml-2 text-good">+{additions}</span>
                  <span className="ml-1.5 text-bad">−{deletions}</span>
                </h4>
              )}
              <div>
                <Changes patch={patch} />
              </div>
            </div>
          ))}
        </div>
      );
    case "facts":
      return (
        <div className="px-3 py-2.5">
          <Facts facts={part.facts} />
        </div>
      );
    case "words":
      return (
        <div className="px-3 py-2.5">
          <Lines text={part.text} reading="words" />
        </div>
      );
    case "picture":
      return <img src={part.url} alt={part.alt} className="block h-auto max-w-full" />;
  }
}
