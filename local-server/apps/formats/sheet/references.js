import { columnOf, lettersOf } from "../../../../app/common/cells/calculate.ts";
import { parseFormula, sheetIn, type Token } from "../../../../app/common/cells/formula.ts";

export type Axis = "row" | "column";

const CELL = /^(\$?)([A-Z]+)(\$?)(\d+)$/i;
const LOST = "#REF!";

/** What was typed into a cell, with the pieces of its formula changed. Anything but a formula stays as it is. */
function changed(typed: string, change: (token: Token, at: number, tokens: Token[]) => string): string {
  const formula = typed.startsWith("=") ? parseFormula(typed.slice(1)) : null;
  return formula ? `=${formula.tokens.map(change).join("")}` : typed;
}

/** A formula as it goes on working that many cells further; what has a "$" stays. */
export const copiedTo = (typed: string, across: number, down: number): string =>
  changed(typed, ({ kind, text }) => {
    const [, fixedColumn, letters, fixedRow, digits] = (kind === "reference" && CELL.exec(text)) || [];
    if (!letters) return text;
    const column = columnOf(letters.toUpperCase()) + (fixedColumn ? 0 : across);
    const row = Number(digits) + (fixedRow ? 0 : down);
    return column < 1 || row < 1 ? LOST : `${fixedColumn}${lettersOf(column)}${fixedRow}${row}`;
  });

const quoted = (name: string) => `'${name.replaceAll("'", "''")}'!`;
/** A formula after a sheet was given another name. */
export const withSheetRenamed = (typed: string, before: string, name: string): string =>
  changed(typed, ({ kind, text }) =>
    kind === "sheet" && sheetIn(text).toLowerCase() === before.toLowerCase() ? quoted(name) : text,
  );

/**
 * A formula after `count` rows or columns were put in before place `at`, or taken out from there on where it is negative. `isMeant`
 * says whether the sheet that a reference names, or null for the formula's own, is the one.
 */
export const withPlacesMoved = (
  typed: string,
  axis: Axis,
  at: number,
  count: number,
  isMeant: (sheet: string | null) => boolean,
): string =>
  changed(typed, ({ kind, text }, index, tokens) => {
    const [, fixedColumn, letters, fixedRow, digits] = (kind === "reference" && CELL.exec(text)) || [];
    if (!letters) return text;
    const isSign = (place: number, sign: string) => tokens[place]?.text === sign;
    // An area's second corner is on the sheet of the first.
    const first = isSign(index - 1, ":") ? index - 2 : index;
    const before = tokens[first - 1];
    if (!isMeant(before?.kind === "sheet" ? sheetIn(before.text) : null)) return text;
    const placeOf = (reference: string) => {
      const [, , letters = "", , digits] = CELL.exec(reference) ?? [];
      return axis === "row" ? Number(digits) : columnOf(letters.toUpperCase());
    };
    const place = placeOf(text);
    const isGone = (one: number) => count < 0 && one >= at && one < at - count;
    let next = place >= at ? place + count : place;
    if (isGone(place)) {
      const [start, end] = first === index ? [index, index + 2] : [first, index];
      const isArea =
        isSign(start + 1, ":") && !(isGone(placeOf(tokens[start]!.text)) && isGone(placeOf(tokens[end]?.text ?? "")));
      if (!isArea) return LOST;
      // What is left of an area goes on up to the gap.
      next = index === start ? at : at - 1;
    }
    return axis === "row" ? `${fixedColumn}${letters}${fixedRow}${next}` : `${fixedColumn}${lettersOf(next)}${fixedRow}${digits}`;
  });
