/**
 * More than a thousand for some people, and a little more than one for others. Dollars, pounds and the like leave no doubt. Some texts
 * look the same, which does no harm.
 */
const OPEN = /^[^\d='$£¥₹]{0,5}[1-9]\d{0,2}[.,]\d{3}\D{0,5}$/;
/** Decimals by which people show how they write. After a point, one says nothing: 1.1 is a section, too. */
const SURE = /^\D*\d+(?:[.,'’\s]\d{3})*(\.\d\d|,\d\d?)\D*$/;
/** 3/5/2026, in March or May. */
const DAY = /^\d\d?\/\d\d?\/\d/;

export const isOpen = (text) => OPEN.test(text);

/** Whether decimals begin with a comma in most of these cells. Undefined where none shows it. */
export function commaIn(cells) {
  const marks = { commas: 0, points: 0 };
  for (const { value, comma } of cells) {
    // A number that an agent gave as such says nothing of how people write.
    if (comma === null) continue;
    const hasComma = isOpen(value) ? comma : SURE.exec(value)?.[1].startsWith(",");
    if (hasComma !== undefined) marks[hasComma ? "commas" : "points"]++;
  }
  return marks.commas || marks.points ? marks.commas >= marks.points : undefined;
}

/** A text as a cell keeps it, with what it leaves open: that stays as it is, whatever others write there later. */
export const settled = (value, hasComma, dayFirst) => ({
  value,
  comma: isOpen(value) ? Boolean(hasComma) : undefined,
  dayFirst: DAY.test(value) ? dayFirst : undefined,
});
