import { useMemo } from "react";
import { readTable } from "./table-text.ts";

/** More would take long to lay out, and is read in a program for tables. */
const MOST_ROWS = 1_000;

/** The text of a table, its first line as the head. */
export function TablePreview({ text }: { text: string }) {
  const [head = [], ...rows] = useMemo(() => readTable(text), [text]);
  const more = rows.length - MOST_ROWS;
  return (
    <div className="prose px-4 py-2 tabular-nums">
      <table>
        <thead>
          <tr>
            {head.map((cell, column) => (
              <th key={column}>{cell}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, MOST_ROWS).map((row, index) => (
            <tr key={index}>
              {row.map((cell, column) => (
                <td key={column}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {more > 0 && <p className="text-ink-soft">And {more.toLocaleString()} more. Open the file to see them all.</p>}
    </div>
  );
}
