/** Extracts the blocks of a document from incomplete code that an agent is writing. The blocks are string literals in the code. */

const SET_DOCUMENT_CALL = /\bsetDocument\s*\(/;
/**
 * Tested at the start of a literal, so a text that merely contains a block further on doesn't
 * count. The word boundary keeps `<param` from passing as `<p`.
 */
const BLOCK_START_PATTERN = /^\s*<(h[1-6]|p|ul|ol|table|blockquote|pre|hr|div|figure|img|section)\b/i;
/** Elements that count as content without text. */
const CONTENT_TAG_PATTERN = /<(img|hr|table)\b/i;
/**
 * The closing bracket is optional, so a tag cut off at the end of the code isn't mistaken for
 * text.
 */
const TAG = /<[^>]*>?/g;
const ESCAPE_CHARACTERS: Record<string, string> = { n: "\n", t: "\t", r: "\r", b: "\b", f: "\f", v: "\v", 0: "\0", "\n": "" };

/** Returns null until the code calls `setDocument`. */
export function extractDocumentBlocks(code: string): string[] | null {
  if (!SET_DOCUMENT_CALL.test(code)) return null;
  // Literals anywhere in the code are considered, not just those inside the call, so blocks held
  // in variables are found too.
  return scanStringLiterals(code)
    .filter((text) => BLOCK_START_PATTERN.test(text) && (CONTENT_TAG_PATTERN.test(text) || text.replace(TAG, "").trim() !== ""))
    .map((text) => text.trim());
}

/** Returns the values of all string literals, including an unterminated last one. */
export function scanStringLiterals(code: string): string[] {
  const found: string[] = [];
  for (let at = 0; at < code.length; ) {
    // Comments are tested before quotes, so an apostrophe in a comment doesn't open a literal.
    if (code.startsWith("//", at)) at = endOf(code, "\n", at + 2);
    else if (code.startsWith("/*", at)) at = endOf(code, "*/", at + 2);
    else if (isQuote(code[at])) {
      const literal = readStringLiteral(code, at);
      found.push(literal.text);
      at = literal.end;
    } else at++;
  }
  return found;
}

const isQuote = (char: string | undefined) => char === '"' || char === "'" || char === "`";
function endOf(code: string, mark: string, from: number): number {
  const found = code.indexOf(mark, from);
  return found < 0 ? code.length : found + mark.length;
}

/**
 * Without a closing quote, the text so far is returned: a template runs to the end of the code,
 * other literals stop at the line end.
 */
function readStringLiteral(code: string, start: number): { text: string; end: number } {
  const quote = code[start];
  let text = "";
  let at = start + 1;
  while (at < code.length) {
    const char = code[at]!;
    if (char === quote) return { text, end: at + 1 };
    // Handled before the line-end check, so a backslash before a newline continues the literal and
    // adds nothing.
    if (char === "\\") {
      const { value, used } = decodeEscape(code, at + 1);
      text += value;
      at += 1 + used;
    } else if (quote === "`" && code.startsWith("${", at)) at = skipTemplateSubstitution(code, at + 2);
    else if (char === "\n" && quote !== "`") return { text, end: at };
    else {
      text += char;
      at++;
    }
  }
  return { text, end: at };
}

/**
 * Returns the position after the matching brace; the substitution adds no text. Literals inside
 * are skipped whole, so the brace in `${f({ a: '}' })}` doesn't count.
 */
function skipTemplateSubstitution(code: string, from: number): number {
  let depth = 1;
  let at = from;
  while (at < code.length && depth > 0) {
    const char = code[at];
    if (isQuote(char)) at = readStringLiteral(code, at).end;
    else {
      if (char === "{") depth++;
      if (char === "}") depth--;
      at++;
    }
  }
  return at;
}

/**
 * `used` counts the characters after the backslash: `x41` gives "A" and 3.
 */
function decodeEscape(code: string, at: number): { value: string; used: number } {
  const char = code[at];
  if (char === undefined) return { value: "", used: 0 };
  if (Object.hasOwn(ESCAPE_CHARACTERS, char)) return { value: ESCAPE_CHARACTERS[char]!, used: 1 };
  // Nine characters are enough for the longest form, `u{10ffff}`.
  const found = /^(?:x([0-9a-f]{2})|u([0-9a-f]{4})|u\{([0-9a-f]{1,6})\})/i.exec(code.slice(at, at + 9));
  // An unknown or incomplete escape stands for its own character: `\q` gives "q".
  if (!found) return { value: char, used: 1 };
  const point = Number.parseInt(found[1] ?? found[2] ?? found[3] ?? "", 16);
  // String.fromCodePoint throws above 0x10ffff.
  return { value: point > 0x10ffff ? "\ufffd" : String.fromCodePoint(point), used: found[0].length };
}
