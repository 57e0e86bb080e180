/** A token of a formula. A `call` token is a function's name with its opening bracket. */
export type Token = {
  kind: "space" | "text" | "sheet" | "error" | "call" | "reference" | "name" | "number" | "sign";
  text: string;
};
export type Expression =
  | { type: "value"; value: number | string | boolean }
  | { type: "error"; error: string }
  /** A cell, or entire columns or rows. `sheet` is null for the formula's own sheet. */
  | { type: "reference"; sheet: string | null; text: string }
  | { type: "name"; name: string }
  /** An empty name stands for brackets around several areas. */
  | { type: "call"; name: string; values: (Expression | null)[] }
  | { type: "list"; rows: Expression[][] }
  | { type: "sign"; sign: string; values: Expression[] };

/**
 * Maximum length of a formula in characters. Excel reports a file with longer formulas as damaged, and also one with string literals of
 * more than 255 characters.
 */
const LONGEST = 8_192;
const KINDS: [Token["kind"], RegExp][] = [
  ["space", /\s+/u],
  ["text", /"(?:[^"]|""){0,255}"/u],
  ["sheet", /'(?:[^']|'')+'!|[\p{L}_][\p{L}\p{M}\p{N}_.]*!/u],
  ["error", /#(?:N\/A|NAME\?|(?:REF|VALUE|NUM|NULL|DIV\/0)!)/u],
  ["call", /[\p{L}_][\p{L}\p{N}_.]*\s*\(/u],
  [
    "reference",
    /(?:\$?[A-Za-z]{1,3}\$?[1-9]\d{0,6}|\$?[A-Za-z]{1,3}:\$?[A-Za-z]{1,3}|\$?[1-9]\d{0,6}:\$?[1-9]\d{0,6})(?![\p{L}\p{N}_.])/u,
  ],
  ["name", /[\p{L}_][\p{L}\p{N}_.]*/u],
  ["number", /(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/u],
  ["sign", /<=|>=|<>|[-+*/^&=<>%:,();{}]/u],
];
const TOKEN = new RegExp(KINDS.map(([, pattern]) => `(${pattern.source})`).join("|"), "uy");

/** Precedence of the binary operators. */
const SIGNS: Partial<Record<string, number>> = {
  "=": 1,
  "<": 1,
  ">": 1,
  "<=": 1,
  ">=": 1,
  "<>": 1,
  "&": 2,
  "+": 3,
  "-": 3,
  "*": 4,
  "/": 4,
  "^": 5,
  " ": 8,
  ":": 9,
};
const PERCENT = 6;
const MINUS = 7;

export function tokensOf(formula: string): Token[] | null {
  if (formula.length >= LONGEST) return null;
  const tokens: Token[] = [];
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < formula.length) {
    const found = TOKEN.exec(formula);
    if (!found) return null;
    tokens.push({ kind: KINDS[found.slice(1).findIndex((text) => text !== undefined)]![0], text: found[0] });
  }
  return tokens;
}

/** The sheet name in a token such as 'My sheet'!. */
export const sheetIn = (text: string) => (text.startsWith("'") ? text.slice(1, -2).replaceAll("''", "'") : text.slice(0, -1));

const isArea = (part: Expression) =>
  part.type === "reference" || part.type === "call" || (part.type === "sign" && /^[ :]$/.test(part.sign));

/** Parses a formula without its "=". Returns its expression and tokens, or null if it is invalid. */
export function parseFormula(formula: string): { expression: Expression; tokens: Token[] } | null {
  const tokens = tokensOf(formula) ?? [];
  let at = 0;
  const peek = () => tokens[at]?.text ?? "";
  function skipSpace() {
    if (tokens[at]?.kind === "space") at++;
  }
  function take(...texts: string[]): boolean {
    skipSpace();
    const isNext = tokens[at]?.kind === "sign" && texts.includes(peek());
    if (isNext) at++;
    return isNext;
  }
  function expect(text: string) {
    if (!take(text)) throw new SyntaxError(`"${text}" is missing.`);
  }
  function valuesUntil(end: string): (Expression | null)[] {
    if (take(end)) return [];
    const values: (Expression | null)[] = [];
    do {
      skipSpace();
      values.push([",", end].includes(peek()) ? null : expression(0));
    } while (take(","));
    expect(end);
    return values;
  }
  function operand(): Expression {
    skipSpace();
    const token = tokens[at++];
    const text = token?.text ?? "";
    switch (token?.kind) {
      case "text":
        return { type: "value", value: text.slice(1, -1).replaceAll('""', '"') };
      case "number":
        return { type: "value", value: Number(text) };
      case "error":
        return { type: "error", error: text };
      case "reference":
        return { type: "reference", sheet: null, text: text.toUpperCase() };
      case "name":
        return /^(true|false)$/i.test(text)
          ? { type: "value", value: text.length === 4 }
          : { type: "name", name: text.toUpperCase() };
      case "call":
        return { type: "call", name: text.slice(0, -1).trimEnd().toUpperCase(), values: valuesUntil(")") };
      case "sheet": {
        const next = tokens[at++];
        if (next?.kind === "error") return { type: "error", error: next.text };
        if (next?.kind === "reference") return { type: "reference", sheet: sheetIn(text), text: next.text.toUpperCase() };
      }
    }
    if (text === "-" || text === "+") return { type: "sign", sign: text, values: [expression(MINUS)] };
    if (text === "{") {
      const rows: Expression[][] = [];
      do {
        const row = [expression(0)];
        while (take(",")) row.push(expression(0));
        rows.push(row);
      } while (take(";"));
      expect("}");
      return { type: "list", rows };
    }
    if (text !== "(") throw new SyntaxError(`"${text}" can't stand here.`);
    const values = valuesUntil(")");
    if (values.includes(null) || !values.length) throw new SyntaxError("Something is missing between the brackets.");
    return values.length === 1 ? values[0]! : { type: "call", name: "", values };
  }
  function expression(least: number): Expression {
    let left = operand();
    for (;;) {
      const end = at;
      skipSpace();
      const isSpaced = at > end;
      const next = tokens[at];
      // A space between two areas is the intersection operator.
      const sign = isSpaced && next && ["reference", "sheet"].includes(next.kind) ? " " : next?.kind === "sign" ? next.text : "";
      if (sign === "%" && PERCENT >= least) {
        at++;
        left = { type: "sign", sign, values: [left] };
        continue;
      }
      const binds = SIGNS[sign];
      if (!binds || binds < least) {
        at = end;
        return left;
      }
      if (sign !== " ") at++;
      const right = expression(binds + 1);
      if ((sign === " " || sign === ":") && ![left, right].every(isArea)) throw new SyntaxError("Only cells make an area.");
      left = { type: "sign", sign, values: [left, right] };
    }
  }
  try {
    const whole = expression(0);
    skipSpace();
    return at === tokens.length ? { expression: whole, tokens } : null;
  } catch {
    // Also reached if the formula is nested so deeply that the stack overflows.
    return null;
  }
}
