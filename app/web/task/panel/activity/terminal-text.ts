/** Parses terminal output: ANSI colors, and lines that are overwritten by progress bars. */

export type TextStyle = {
  /** Number of an ANSI color, or a CSS color. */
  color?: number | string;
  bold?: boolean;
  faint?: boolean;
  underlined?: boolean;
};
export type TextRun = { text: string; style: TextStyle };

const ESC = "\u001b";
const COLOURS = new RegExp(`${ESC}\\[([\\d;:]*)m`, "g");
const TO_LINE_START = new RegExp(`${ESC}\\[[01]?G`, "g");
/** All other escape sequences, such as cursor movement and window titles. They are removed. */
const OTHER_CODES = new RegExp(
  `${ESC}(?:\\[[0-?]*[ -/]*[@-ln-~]|\\][^\\u0007${ESC}]*(?:\\u0007|${ESC}\\\\)?|[()][\\w]|[=>78cDEHMNOZ])|[^\\n]?\\u0008`,
  "g",
);

/** Returns the final text of a line that was overwritten with "\r". */
function lastOfLine(line: string): string {
  const text = line.replace(/\r+$/, "");
  const at = text.lastIndexOf("\r");
  return at < 0 ? text : (text.slice(0, at).match(COLOURS)?.join("") ?? "") + text.slice(at + 1);
}
const settled = (text: string) =>
  text.includes("\r") || text.includes(ESC) || text.includes("\b")
    ? text.replace(TO_LINE_START, "\r").replace(OTHER_CODES, "").split("\n").map(lastOfLine).join("\n")
    : text;

export const plainTerminalText = (text: string) => settled(text).replace(COLOURS, "");

/** Splits text into runs of the same style. `style` is the style at the start of the text; the returned `style` is the one at its end. */
export function readTerminalText(text: string, style: TextStyle = {}): { runs: TextRun[]; style: TextStyle } {
  const shown = settled(text);
  const runs: TextRun[] = [];
  let from = 0;
  let now = style;
  for (const { index, 0: code, 1: numbers = "" } of shown.matchAll(COLOURS)) {
    if (index > from) runs.push({ text: shown.slice(from, index), style: now });
    from = index + code.length;
    now = restyled(now, numbers.split(/[;:]/).map(Number));
  }
  if (from < shown.length) runs.push({ text: shown.slice(from), style: now });
  return { runs, style: now };
}

function restyled(style: TextStyle, codes: number[]): TextStyle {
  let next = { ...style };
  for (let at = 0; at < codes.length; at++) {
    const code = codes[at]!;
    if (code === 0) next = {};
    else if (code === 1) next.bold = true;
    else if (code === 2) next.faint = true;
    else if (code === 4) next.underlined = true;
    else if (code === 22) next = { ...next, bold: false, faint: false };
    else if (code === 24) next.underlined = false;
    else if (code >= 30 && code <= 37) next.color = code - 30;
    else if (code >= 90 && code <= 97) next.color = code - 90;
    else if (code === 39) next.color = undefined;
    else if (code === 38 || code === 48) {
      // Extended color: its parameters follow. Background colors aren't shown.
      const isRgb = codes[at + 1] === 2;
      const color = isRgb ? `rgb(${codes.slice(at + 2, at + 5).map((part) => part & 255)})` : indexed(codes[at + 2] ?? 0);
      if (code === 38) next.color = color;
      at += isRgb ? 4 : 2;
    }
  }
  return next;
}

/** Converts one of the 256 terminal colors: 16 named colors, a 6×6×6 color cube, and grays. */
function indexed(number: number): number | string {
  if (number < 16) return number & 7;
  if (number > 231) return `rgb(${Array(3).fill(8 + (number - 232) * 10)})`;
  const part = (step: number) => Math.floor((number - 16) / step) % 6;
  return `rgb(${[36, 6, 1].map((step) => part(step) && 55 + part(step) * 40)})`;
}
