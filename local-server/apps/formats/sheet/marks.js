/**
 * Matches ambiguous numbers: 1.250 can be more than a thousand or little more than one. Amounts in dollars, pounds and similar currencies
 * are never ambiguous. Some other texts match too, which does no harm.
 */
const OPEN = /^[^\d='$£¥₹]{0,5}[1-9]\d{0,2}[.,]\d{3}\D{0,5}$/;
/** Matches decimals that show the notation. One decimal after a point doesn't count: 1.1 may be a section number. */
const SURE = /^[^\d=']*\d+(?:[.,'’\s]\d{3})*(\.\d\d|,\d\d?)\D*$/;
/** Matches numbers in which the same separator occurs twice, so it separates thousands. */
const MILLIONS = /^[^\d=']*\d{1,3}([.,])\d{3}\1\d{3}\D*$/;
/** Matches numbers with a single separator that can't separate thousands. */
const OWN = /^\D*(?![1-9]\d{0,2}[.,]\d{3}\D*$)\d+([.,])\d+\D*$/;
/** Matches dates such as 3/5/2026, which can be in March or May. */
const DAY = /^\d\d?\/\d\d?\/\d/;

export const isOpen = (text) => OPEN.test(text);

/** Whether most of these cells have a decimal comma. Undefined if none shows it. */
export function commaIn(cells) {
  const marks = { commas: 0, points: 0 };
  for (const { value, comma } of cells) {
    // Ignore numbers written by agents, which are always in English notation.
    if (comma === null) continue;
    const hasComma = isOpen(value) ? comma : (SURE.exec(value)?.[1].startsWith(",") ?? MILLIONS.exec(value)?.[1].startsWith("."));
    if (hasComma !== undefined) marks[hasComma ? "commas" : "points"]++;
  }
  return marks.commas || marks.points ? marks.commas >= marks.points : undefined;
}

/** Whether this cell's number has a decimal comma. Undefined if it doesn't show it. */
export function ownComma({ value, comma }) {
  const mark = (OWN.exec(value) ?? /([.,])\d\d?\D*$/.exec(value))?.[1];
  return mark ? mark === "," : comma === null ? false : comma;
}

/**
 * A text to store in a cell, with flags that say how it is read if it is ambiguous. With them, the meaning doesn't depend on other cells.
 */
export const settled = (value, hasComma, dayFirst) => ({
  value,
  comma: isOpen(value) ? Boolean(hasComma) : undefined,
  dayFirst: DAY.test(value) ? dayFirst : undefined,
});
