/**
 * Models write mathematics as `$x$`, `\(x\)`, `\[x\]` or a line in brackets. All become `$$x$$`, the one form that is parsed
 * as mathematics; code and amounts of money stay as they are.
 */
export function normalizeMathDelimiters(text: string): string {
  if (!/\$|\\[([a-zA-Z]/.test(text)) return text;
  // An answer that is still being written may end in the middle of its code.
  const pieces = text.split(/(```[\s\S]*?```|^ {0,3}```[\s\S]*$|`[^`\n]*`)/m);
  // Every second piece is code.
  return pieces
    .map((piece, index) => (index % 2 ? piece : normalizePiece(piece, index === 0, index === pieces.length - 1)))
    .join("");
}

// A span never reaches past the next dollar, so no search is done twice.
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([^$\n]*[^\s\\$])\$(?![$\d])/g;

function normalizePiece(piece: string, first: boolean, last: boolean): string {
  let text = piece.replace(SINGLE_DOLLARS, (_, content) => `$$${content}$$`);
  text = replaceBetween(text, "\\[", "\\]", (content) => `\n$$\n${content}\n$$\n`);
  text = replaceBetween(text, "\\(", "\\)", (content) => `$$${content}$$`);
  const lines = text.split("\n");
  // Beside code on the same line there is only a part of a line.
  const isWhole = (index: number) => (first || index > 0) && (last || index < lines.length - 1);
  return lines.map((line, index) => (isWhole(index) ? (bracketedMath(line) ?? line) : line)).join("\n");
}

function replaceBetween(text: string, open: string, close: string, replace: (content: string) => string): string {
  let done = "";
  let from = 0;
  for (let start = text.indexOf(open); start >= 0; start = text.indexOf(open, Math.max(from, start + 1))) {
    // After an escaped backslash there is only a bracket, as in a line break of a matrix.
    if (text[start - 1] === "\\") continue;
    const end = text.indexOf(close, start + open.length);
    if (end < 0) break;
    done += text.slice(from, start) + replace(text.slice(start + open.length, end).trim());
    from = end + close.length;
  }
  return done + text.slice(from);
}

function bracketedMath(line: string): string | null {
  const trimmed = line.trim();
  if (!/^\[[ \t]/.test(trimmed) || !/[ \t]\]$/.test(trimmed)) return null;
  const content = trimmed.slice(1, -1).trim();
  const isMath = /\\[a-zA-Z]/.test(content) || (/[=^_]/.test(content) && !content.includes("]"));
  return content && isMath ? `$$\n${content}\n$$` : null;
}
