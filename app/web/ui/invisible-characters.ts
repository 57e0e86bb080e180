/**
 * Makes invisible characters visible in texts that a person approves. Prevents spoofing with zero-width, bidirectional and other invisible
 * characters.
 */
import { lineDiff } from "../../common/line-diff.ts";
import type { PatchRow } from "../../common/patch-text.ts";

/** Part of a line. With `unseen`, `text` is the name of one or more invisible characters. */
export type Piece = { text: string; unseen?: true };
/** A line, or the number of consecutive empty lines. */
export type VisibleLine = { pieces: Piece[] } | { empty: number };

const NAMES: Readonly<Record<string, string>> = {
  "\0": "null",
  "\b": "backspace",
  "\v": "vertical tab",
  "\f": "form feed",
  "\r": "carriage return",
  "\x1b": "escape",
  "\x7f": "delete",
  "\x85": "next line",
  "\xa0": "no-break space",
  "\xad": "soft hyphen",
  "\u200b": "zero-width space",
  "\u200c": "zero-width non-joiner",
  "\u200d": "zero-width joiner",
  "\u200e": "left-to-right mark",
  "\u200f": "right-to-left mark",
  "\u2028": "line separator",
  "\u2029": "paragraph separator",
  "\u202a": "left-to-right embedding",
  "\u202b": "right-to-left embedding",
  "\u202c": "end of direction",
  "\u202d": "left-to-right override",
  "\u202e": "right-to-left override",
  "\u202f": "narrow no-break space",
  "\u2060": "word joiner",
  "\u2066": "left-to-right isolate",
  "\u2067": "right-to-left isolate",
  "\u2068": "isolate",
  "\u2069": "end of isolate",
  "\u3000": "wide space",
  "\ufeff": "byte order mark",
};

/** Joiners and variation selectors with a visible effect: in emoji, and where they shape Arabic or Devanagari letters. */
const SHOWS = String.raw`\p{RGI_Emoji}|[\p{Script=Arabic}\p{Script=Devanagari}][\u200c\u200d](?=\p{L})`;
const MARKLESS = String.raw`\p{Cc}\p{Zl}\p{Zp}\p{Cs}\p{Default_Ignorable_Code_Point}\ufff9-\ufffb\u2800`;
/** More than four stacked combining marks could cover the adjacent lines. No language needs that many. */
const STACKED = String.raw`(?<=\p{M}{4})(?<stacked>\p{M}+)`;
/** In code, every space except the ordinary one is suspicious. In prose, other spaces and line breaks are normal. */
const UNSEEN = {
  code: new RegExp(String.raw`${SHOWS}|([[${MARKLESS}\p{Zs}]--[ \t]])\1*|${STACKED}`, "gv"),
  words: new RegExp(String.raw`\r?\n|${SHOWS}|([[${MARKLESS}]--\t])\1*|${STACKED}`, "gv"),
};
export type Reading = keyof typeof UNSEEN;

function nameOf(character: string): string {
  const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");
  return NAMES[character] ?? `unseen character U+${code}`;
}

export function visiblePieces(text: string, reading: Reading): Piece[] {
  const pieces: Piece[] = [];
  let shown = 0;
  for (const { 0: run, 1: character, index, groups } of text.matchAll(UNSEEN[reading])) {
    if (character === undefined && !groups?.stacked) continue;
    if (index > shown) pieces.push({ text: text.slice(shown, index) });
    const times = character ? run.length / character.length : [...run].length;
    const name = character ? nameOf(character) : "mark";
    pieces.push({ text: times > 1 ? `${times} × ${name}` : name, unseen: true });
    shown = index + run.length;
  }
  if (shown < text.length) pieces.push({ text: text.slice(shown) });
  return pieces;
}

/** Splits a text that the person approves into visible lines. */
export function visibleLines(text: string, reading: Reading): VisibleLine[] {
  // If all lines end with CRLF, the carriage return is part of the line ending. Otherwise it is shown as a character.
  const lines = text.replace(/\r?\n$/, "").split(/(?:^|[^\r])\n/.test(text) ? "\n" : /\r?\n/);
  const visible: VisibleLine[] = [];
  for (const line of lines) {
    const last = visible.at(-1);
    if (/[^ \t]/.test(line)) visible.push({ pieces: visiblePieces(line, reading) });
    else if (last && "empty" in last) last.empty++;
    else visible.push({ empty: 1 });
  }
  return visible;
}

/**
 * Removes the carriage return from diff rows where the line ending doesn't change: in unchanged rows, and in changes whose rows all end
 * with CRLF like the file.
 */
export function hideUnchangedLineEndings(hunks: readonly PatchRow[][]): PatchRow[][] {
  const isMark = (row: PatchRow | undefined, marks: string) => row !== undefined && marks.includes(row.text[0] ?? " ");
  const endsSo = ({ text }: PatchRow) => text.endsWith("\r");
  const same = hunks.flat().filter((row) => isMark(row, " "));
  const isFromWindows = !same.length || same.some(endsSo);
  return hunks.map((hunk) => {
    const rows: PatchRow[] = [];
    for (let start = 0; start < hunk.length; ) {
      let end = start + 1;
      const isChange = isMark(hunk[start], "+-");
      while (isChange && isMark(hunk[end], "+-\\")) end++;
      const run = hunk.slice(start, end);
      // The last line of a file may have no line ending.
      const allEndSo = run.every((row, at) => endsSo(row) || isMark(row, "\\") || isMark(run[at + 1], "\\"));
      const isKept = !isChange || (allEndSo && (isFromWindows || run.some((row) => isMark(row, "-"))));
      rows.push(...run.map((row) => (isKept && endsSo(row) ? { ...row, text: row.text.slice(0, -1) } : row)));
      start = end;
    }
    return rows;
  });
}

/** Part of a changed line. `changed` marks the difference from the other version. */
export type Part = { text: string; changed: boolean };

/** Limits the comparison of two versions of a line, which runs for each changed line while the page is rendered. */
const MAX_WORD_PAIRS = 100_000;

/** Splits both versions of a line into equal and changed parts. Returns null if they have too little in common. */
export function changedParts(before: string, after: string): { before: Part[]; after: Part[] } | null {
  const wordsOf = (line: string) => line.match(/[\p{L}\p{M}\p{N}_]+|\s+|[^\p{L}\p{M}\p{N}_\s]+/gu) ?? [];
  const [old, now] = [wordsOf(before), wordsOf(after)];
  if (old.length * now.length > MAX_WORD_PAIRS) return null;
  const steps = lineDiff(old.join("\n"), now.join("\n"), {
    context: Number.POSITIVE_INFINITY,
    maxShown: Number.POSITIVE_INFINITY,
  });
  if (!steps.startsWith("@@")) return null;
  const words = steps.split("\n").slice(1);
  const alike = words
    .filter((word) => word.startsWith(" "))
    .join("")
    .replace(/\s/g, "").length;
  if (alike * 3 < Math.max(before.trim().length, after.trim().length)) return null;
  const partsOf = (mark: string) => {
    const parts: Part[] = [];
    for (const word of words) {
      const changed = !word.startsWith(" ");
      if (changed && !word.startsWith(mark)) continue;
      const last = parts.at(-1);
      if (last?.changed === changed) last.text += word.slice(1);
      else parts.push({ text: word.slice(1), changed });
    }
    return parts;
  };
  return { before: partsOf("-"), after: partsOf("+") };
}
