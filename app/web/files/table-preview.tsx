import { useMemo } from "react";
import { readTable } from "./table-text.ts";

/** Maximum number of rows. More would make the layout slow. */
const MAX_ROWS = 1_000;

/** Shows a table as text. The first line is the header. `isStart`: the text is only the beginning of the file. */
export function TablePreview({ text, isStart = false }: { text: string; isStart?: boolean }) {
  const [head = [], ...rows] = useMemo(() => readTable(text).slice(0, isStart ? -1 : undefined), [text, isStart]);
  const more = rows.length - MAX_ROWS;
  return (
    <div className="prose px-4 py-2 tabular-nums">
      {/* Columns are as wide as their values, so that numbers and dates don't wrap. */}
      <table className="w-max max-w-none wrap-break-word [&_td]:max-w-80 [&_th]:max-w-80">
        <thead>
          <tr>
            {head.map((cell, column) => (
              <th key={column}>{cell}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, MAX_ROWS).map((row, index) => (
            <tr key={index}>
              {row.map((cell, column) => (
                <td key={column}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {(isStart || more > 0) && (
        <p className="text-ink-soft">And {isStart ? "many" : more.toLocaleString()} more. Open the file to see them all.</p>
      )}
    </div>
  );
}
