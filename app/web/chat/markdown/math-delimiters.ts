/**
 * Normalizes the formula delimiters that models use to `$$x$$`, the only form that the parser accepts: `$x$`, `\(x\)`, `\[x\]` and a line
 * in brackets. Code and amounts of money stay unchanged.
 */
export function normalizeMathDelimiters(text: string): string {
  if (!/\$|\\[([a-zA-Z]/.test(text)) return text;
  // A streaming answer may end inside a code block.
  const pieces = text.split(/(```[\s\S]*?```|^ {0,3}```[\s\S]*$|`[^`\n]*`)/m);
  // Pieces with an odd index are code.
  return pieces
    .map((piece, index) => (index % 2 ? piece : normalizePiece(piece, index === 0, index === pieces.length - 1)))
    .join("");
}

// The match can't contain another dollar sign, which avoids quadratic run time.
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([^$\n]*[^\s\\$])\$(?![$\d])/g;

function normalizePiece(piece: string, first: boolean, last: boolean): string {
  let text = piece.replace(SINGLE_DOLLARS, (_, content) => `$$${content}$$`);
  text = replaceBetween(text, "\\[", "\\]", (content) => `\n$$\n${content}\n$$\n`);
  text = replaceBetween(text, "\\(", "\\)", (content) => `$$${content}$$`);
  const lines = text.split("\n");
  // Lines that are split by inline code are incomplete.
  const isWhole = (index: number) => (first || index > 0) && (last || index < lines.length - 1);
  return lines.map((line, index) => (isWhole(index) ? (bracketedMath(line) ?? line) : line)).join("\n");
}

function replaceBetween(text: string, open: string, close: string, replace: (content: string) => string): string {
  let done = "";
  let from = 0;
  for (let start = text.indexOf(open); start >= 0; start = text.indexOf(open, Math.max(from, start + 1))) {
    // `\\[` is an escaped backslash and a bracket, as in a line break of a matrix.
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
