/** A number with its money or percent sign: its digits and what parts them. */
const NUMBER = /^[-+−(]?\s?(?:(?:\p{Sc}|[A-Z]{3}|Rs\.?)\s?)?[-−(]?(\d[\d.,'’\s]*?)\s?(?:%|\p{Sc}|[A-Z]{3}|kr|Kč|zł)?[)-]?$/u;
/** With the one mark before three digits, a thousand for some people and a little more than one for others. */
const OPEN = /^[1-9]\d{0,2}[.,]\d{3}$/;

const digitsOf = (text) => NUMBER.exec(String(text).trim())?.[1] ?? "";
/** What decimals begin with where these digits leave no doubt: "," in "1.250,00", "." in "12.5". */
function markIn(digits) {
  const last = /[.,](?=[^.,]*$)/.exec(digits)?.[0];
  if (!last || OPEN.test(digits)) return undefined;
  if (digits.indexOf(last) === digits.lastIndexOf(last)) return last;
  // There are several only between thousands, and more of them in addresses such as 192.168.100.200.
  return /^\d{1,3}([.,]\d{3}){2}$/.test(digits) ? (last === "," ? "." : ",") : undefined;
}

/** Whether decimals begin with a comma in a cell's own number. Undefined where it leaves that open. */
export function commaIn({ value, comma }) {
  const mark = markIn(digitsOf(value));
  return mark ? mark === "," : comma;
}

/**
 * Says of a column whether people write decimals with a comma there: as most of its numbers have it that leave no doubt, or else most
 * of all `cells`, which come as [column, cell]. Undefined where none says it.
 */
export function commasIn(cells) {
  /** By column, and for all of them by "". */
  let counts;
  function count() {
    counts = new Map([["", { commas: 0, points: 0 }]]);
    for (const [column, cell] of cells) {
      const hasComma = commaIn(cell);
      if (hasComma === undefined || cell.comma === null) continue;
      if (!counts.has(column)) counts.set(column, { commas: 0, points: 0 });
      for (const place of ["", column]) counts.get(place)[hasComma ? "commas" : "points"]++;
    }
  }
  return (column) => {
    if (!counts) count();
    const { commas, points } = counts.get(column) ?? counts.get("");
    return commas || points ? commas >= points : undefined;
  };
}

/**
 * A text as a cell keeps it. Whether 1.234 is more than a thousand is settled here, by how numbers are written around it just now. It
 * stays what it is, whatever others write there later: with `comma`, decimals begin with one in it. A number that an agent gave as such
 * has null there: it says nothing of how people write.
 */
export function settled(value, hasComma) {
  if (!OPEN.test(digitsOf(value))) return { value, comma: undefined };
  // Where nothing says it, 1,234 is English, and 1.234 waits for the first number that does.
  return { value, comma: hasComma ?? (value.includes(",") ? false : undefined) };
}
/** Whether a cell's 1.234 still waits for that. */
export const isWaiting = ({ value, comma }) => comma === undefined && /\.\d{3}\D*$/.test(value) && OPEN.test(digitsOf(value));
