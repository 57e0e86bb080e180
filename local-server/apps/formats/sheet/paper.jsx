import { useEffect, useState } from "react";
import { COLUMN, ROW, styleOf } from "./grid.jsx";

/** All sheets at once, as they lie on paper. */
export const Paper = ({ book }) =>
  book.sheets
    .filter(({ rows }) => rows)
    .map((sheet) => (
      <table key={sheet.id} className="paper">
        <caption>{sheet.name}</caption>
        <tbody>
          {Array.from({ length: sheet.rows }, (_, row) => (
            <tr key={row} style={{ height: sheet.record.rowHeights?.[row] ?? ROW }}>
              {Array.from({ length: sheet.columns }, (_, column) => {
                const shown = book.shown(sheet.id, column + 1, row + 1);
                return (
                  <td key={column} dir="auto" style={{ ...styleOf(shown), minWidth: sheet.record.colWidths?.[column] ?? COLUMN }}>
                    {shown.text}
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
    ));

const print = matchMedia("print");
/** Whether the page is to be printed. */
export function usePaper() {
  const [isPaper, setPaper] = useState(print.matches);
  useEffect(() => {
    const follow = () => setPaper(print.matches);
    print.addEventListener("change", follow);
    return () => print.removeEventListener("change", follow);
  }, []);
  return isPaper;
}
