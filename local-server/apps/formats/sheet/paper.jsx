import { styleOf } from "./grid.jsx";
import { COLUMN, fittingNumber, ROW } from "./measure.js";

/** Maximum width of a printed page in pixels. Browsers shrink wider pages until they are hard to read, and crop even wider ones. */
const WIDEST_PAGE = 1_400;

/** Splits the columns into groups that each fit on a page. */
function pagesOf({ columns, record }) {
  const pages = [[]];
  let room = WIDEST_PAGE;
  for (let column = 0; column < columns; column++) {
    const width = record.colWidths?.[column] ?? COLUMN;
    if (width > room && pages.at(-1).length) {
      pages.push([]);
      room = WIDEST_PAGE;
    }
    pages.at(-1).push(column);
    room -= width;
  }
  return pages;
}

const Part = ({ book, sheet, columns, place = "" }) => (
  <table className={`paper ${place}`}>
    <caption>{sheet.name}</caption>
    <tbody>
      {Array.from({ length: sheet.rows }, (_, row) => (
        <tr key={row} style={{ height: sheet.record.rowHeights?.[row] ?? ROW }}>
          {columns.map((column) => {
            const shown = book.shown(sheet.id, column + 1, row + 1);
            const minWidth = sheet.record.colWidths?.[column] ?? COLUMN;
            return (
              <td key={column} dir="auto" style={{ ...styleOf(shown), minWidth }}>
                {(shown.side === "right" && fittingNumber(shown, minWidth)) || shown.text}
              </td>
            );
          })}
        </tr>
      ))}
    </tbody>
  </table>
);

/** All sheets for printing. A wide sheet continues on more pages. In a screenshot, it is shown as a whole. */
export const Paper = ({ book }) =>
  book.sheets
    .filter(({ rows }) => rows)
    .flatMap((sheet) => {
      const pages = pagesOf(sheet);
      if (pages.length === 1) return <Part key={sheet.id} {...{ book, sheet }} columns={pages[0]} />;
      return [
        <Part key={sheet.id} {...{ book, sheet }} columns={pages.flat()} place="in-picture" />,
        ...pages.map((columns) => <Part key={`${sheet.id} ${columns[0]}`} {...{ book, sheet, columns }} place="on-pages" />),
      ];
    });
