/**
 * More than a thousand for some people, and a little more than one for others. Dollars, pounds and the like leave no doubt. Some texts
 * look the same, which does no harm.
 */
const OPEN = /^[^\d='$£¥₹]{0,5}[1-9]\d{0,2}[.,]\d{3}\D{0,5}$/;
/** Decimals by which people show how they write. After a point, one says nothing: 1.1 is a section, too. */
const SURE = /^[^\d=']*\d+(?:[.,'’\s]\d{3})*(\.\d\d|,\d\d?)\D*$/;
/** Two marks that are the same part thousands. */
const MILLIONS = /^[^\d=']*\d{1,3}([.,])\d{3}\1\d{3}\D*$/;
/** The one mark of a number in which it parts no thousands. */
const OWN = /^\D*(?![1-9]\d{0,2}[.,]\d{3}\D*$)\d+([.,])\d+\D*$/;
/** 3/5/2026, in March or May. */
const DAY = /^\d\d?\/\d\d?\/\d/;

export const isOpen = (text) => OPEN.test(text);

/** Whether decimals begin with a comma in most of these cells. Undefined where none shows it. */
export function commaIn(cells) {
  const marks = { commas: 0, points: 0 };
  for (const { value, comma } of cells) {
    // A number that an agent gave as such says nothing of how people write.
    if (comma === null) continue;
    const hasComma = isOpen(value) ? comma : (SURE.exec(value)?.[1].startsWith(",") ?? MILLIONS.exec(value)?.[1].startsWith("."));
    if (hasComma !== undefined) marks[hasComma ? "commas" : "points"]++;
  }
  return marks.commas || marks.points ? marks.commas >= marks.points : undefined;
}

/** Whether decimals begin with a comma in a cell's own number, or undefined. */
export function ownComma({ value, comma }) {
  const mark = (OWN.exec(value) ?? /([.,])\d\d?\D*$/.exec(value))?.[1];
  return mark ? mark === "," : comma === null ? false : comma;
}

/** A text as a cell keeps it, with what it leaves open: that stays as it is, whatever others write there later. */
export const settled = (value, hasComma, dayFirst) => ({
  value,
  comma: isOpen(value) ? Boolean(hasComma) : undefined,
  dayFirst: DAY.test(value) ? dayFirst : undefined,
});
