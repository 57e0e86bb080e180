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
