/*
 * Draws a sheet as a scrollable table in which just the rows and columns near the visible area
 * exist. Sizes pass through two axes, which turn places into pixels and pixels back into places;
 * rendering, scrolling, pointer hits and the editor's position all rely on them. Scrolling or
 * resizing the view stores its position, and the next render derives the cells from it. Presses
 * change the selection and dragging a heading's edge changes a width, while typed text belongs to
 * the caller and comes in as `text`. Places count from 1, stored sizes from 0.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { isReadOnly, records } from "../shared/follow.jsx";
import { changeSheet } from "./book.js";
import { COLUMN, fittingNumber, heightsIn, ROW, widthsIn } from "./measure.js";
import { lettersOf } from "./references.js";

/**
 * Height of the column headings and width of the row numbers, in pixels. Axis positions start
 * after them, so they are added when placing something and subtracted when reading a pointer.
 */
const [HEAD, SIDE] = [24, 46];
/**
 * Frozen rows and columns are rendered at any scroll position, so their number needs a limit.
 */
const MOST_FROZEN = 50;
/** Width in pixels beyond the visible area in which cells are rendered. */
const BEYOND = 200;
/**
 * Number of neighbouring cells that a long text may extend over, which also bounds the search in
 * roomFor.
 */
const MOST_COVERED = 8;
/** Horizontal padding of a cell plus its border, in pixels. */
const PADDING = 6;
/** Debounce time in ms: typed text is stored this long after the last key press. */
const PAUSE_MS = 300;

const classesOf = (...names) => names.filter(Boolean).join(" ");

/**
 * The upper limit wins if the limits contradict each other.
 */
const between = (value, least, most) => Math.min(most, Math.max(least, value));
/** The rectangle of the selected cells. */
export const areaOf = ({ column, row, toColumn, toRow }) => ({
  left: Math.min(column, toColumn),
  right: Math.max(column, toColumn),
  top: Math.min(row, toRow),
  bottom: Math.max(row, toRow),
});

/** Positions of the rows or columns in pixels. */
function createAxis(sizes, usual) {
  // Keeps just the deviations from the usual size. With a usual width of 92 and sizes { 0: 120 },
  // this is [[1, 28]], so column 2 starts at 92 + 28 = 120 and column 3 at 212.
  const own = Object.entries(sizes).map(([key, size]) => [Number(key) + 1, size - usual]);
  const start = (place) => own.reduce((sum, [at, more]) => (at < place ? sum + more : sum), (place - 1) * usual);
  return {
    start,
    size: (place) => sizes[place - 1] ?? usual,
    /** The row or column at a position in pixels. */
    at(px) {
      // Binary search for the last place that starts at or before px: low starts at or before it,
      // high after it. The first guess for high counts on sizes averaging at least 4 pixels; much
      // smaller ones could put the result beyond it. A negative px gives 1.
      let [low, high] = [1, Math.max(2, Math.ceil(px / Math.min(usual, 4)) + 2)];
      while (high - low > 1) {
        const middle = (low + high) >> 1;
        if (start(middle) <= px) low = middle;
        else high = middle;
      }
      return low;
    },
  };
}

/** Memoizes the axis until a size changes. A new axis scrolls the selected cell into view. */
function useAxis(sizes, usual) {
  // Compares sizes by content, because the size objects are often rebuilt with equal values.
  // Without this, such a rebuild would create a new axis and make the view jump back to the
  // selected cell.
  const text = JSON.stringify(sizes);
  return useMemo(() => createAxis(JSON.parse(text), usual), [text, usual]);
}

const SIDES = { l: "left", c: "center", r: "right" };
/** The style of a cell as CSS. */
export function styleOf({ look, side }) {
  const { b, i, s, u, c, bg, fs, a, wrap } = look;
  return {
    fontWeight: b ? 700 : undefined,
    fontStyle: i ? "italic" : undefined,
    textDecoration: [s && "line-through", u && "underline"].filter(Boolean).join(" ") || undefined,
    // Custom colours are chosen for white paper, also in dark mode.
    color: c ?? (bg ? "#1d1d20" : undefined),
    background: bg ?? (c ? "#ffffff" : undefined),
    fontSize: fs ? `${fs}px` : undefined,
    textAlign: SIDES[a] ?? side,
    whiteSpace: side ? "pre" : wrap ? "pre-wrap" : undefined,
  };
}

/** The visible sheet. Renders only the cells near the visible area. `text` is being typed into a cell that contains `there`. */
export function Grid({ book, sheet, selection, setSelection, text, there, type, keep, commit, field }) {
  const view = useRef(null);
  // The size is a guess for the first render, until the observer below reports the real one.
  const [scroll, setScroll] = useState({ left: 0, top: 0, width: 1200, height: 800 });
  // The column being dragged and its width so far. It overlays the stored widths, so the sheet
  // itself changes once, at the end of the drag.
  const [resizing, setResizing] = useState(null);
  // Recomputed when book or sheet is a different object; a change made inside the same objects
  // wouldn't show up here.
  const settled = useMemo(() => widthsIn(book, sheet), [book, sheet]);
  const widths = resizing ? { ...settled, [resizing.column - 1]: resizing.width } : settled;
  const heights = useMemo(() => heightsIn(book, sheet, widths), [book, sheet, widths]);
  const across = useAxis(widths, COLUMN);
  const down = useAxis(heights, ROW);
  // A missing or unreadable count becomes 0.
  const [frozenRows, frozenColumns] = [sheet.record.frozenRows, sheet.record.frozenCols].map((count) =>
    between(Number(count) || 0, 0, MOST_FROZEN),
  );
  // Leaves empty columns after the used ones and reaches at least to the selection, so the
  // selected cell is part of the table even far outside the used area.
  const columns = Math.max(26, sheet.columns + 5, selection.toColumn, selection.column);
  const rows = Math.max(100, sheet.rows + 50, selection.toRow, selection.row);

  const look = () => {
    const { scrollLeft: left, scrollTop: top, clientWidth: width, clientHeight: height } = view.current;
    setScroll({ left, top, width, height });
  };
  useLayoutEffect(() => {
    const watcher = new ResizeObserver(look);
    watcher.observe(view.current);
    return () => watcher.disconnect();
  }, []);
  // The field stays open after storing, so that the person can continue to type.
  useEffect(() => {
    // A new `keep` cancels the timer and starts it again, so the pause counts from the last change
    // of that function. Leaving within the pause stores through whenLeaving instead.
    const timer = setTimeout(keep, PAUSE_MS);
    const forget = records.whenLeaving(keep);
    return () => {
      clearTimeout(timer);
      forget();
    };
  }, [keep]);
  const { toColumn, toRow } = selection;
  /** Scrolls the selected cell into view. */
  useLayoutEffect(() => {
    const element = view.current;
    const [x, y] = [across.start(toColumn), down.start(toRow)];
    // Size of the frozen part, which covers the beginning of the scrolled area. A cell underneath
    // it counts as hidden.
    const [left, top] = [across.start(frozenColumns + 1), down.start(frozenRows + 1)];
    if (toColumn > frozenColumns) {
      // Scrolls back if the cell starts beneath the frozen columns, otherwise forward just far
      // enough for its right edge. Column 10 at 92 pixels each ends at 828 + 92 + 46 = 966, so a
      // view 800 wide scrolls to at least 166.
      if (x < element.scrollLeft + left) element.scrollLeft = x - left;
      else element.scrollLeft = Math.max(element.scrollLeft, x + across.size(toColumn) + SIDE - element.clientWidth);
    }
    if (toRow > frozenRows) {
      if (y < element.scrollTop + top) element.scrollTop = y - top;
      else element.scrollTop = Math.max(element.scrollTop, y + down.size(toRow) + HEAD - element.clientHeight);
    }
  }, [toColumn, toRow, across, down, frozenColumns, frozenRows]);

  const visible = (axis, from, length, frozen, most) => {
    // Frozen places are left out, since they are rendered separately. With columns of 92 pixels,
    // scrolled to 1000 in a view 800 wide, the range from 800 to 2000 gives columns 9 to 22.
    const first = Math.max(frozen + 1, axis.at(Math.max(0, from - BEYOND)));
    const last = Math.min(most, axis.at(from + length + BEYOND));
    return { first, places: Array.from({ length: Math.max(0, last - first + 1) }, (_, at) => first + at) };
  };
  const frozenPlaces = (count) => Array.from({ length: count }, (_, at) => at + 1);
  const seenColumns = visible(across, scroll.left, scroll.width, frozenColumns, columns);
  const seenRows = visible(down, scroll.top, scroll.height, frozenRows, rows);
  const area = areaOf(selection);

  const cellIn = (event) => {
    const { left, top } = view.current.getBoundingClientRect();
    const [x, y] = [event.clientX - left - SIDE, event.clientY - top - HEAD];
    // Frozen cells don't move with the content, so the scroll position is added only outside them.
    // A pointer over the headings has a negative coordinate and ends up at place 1.
    const isFrozen = [x < across.start(frozenColumns + 1), y < down.start(frozenRows + 1)];
    return {
      column: between(across.at(Math.max(0, x + (isFrozen[0] ? 0 : view.current.scrollLeft))), 1, columns),
      row: between(down.at(Math.max(0, y + (isFrozen[1] ? 0 : view.current.scrollTop))), 1, rows),
      isHead: y < 0,
      isSide: x < 0,
    };
  };
  function press(event) {
    if (event.button !== 0 || event.target === field.current || event.target.closest(".handle")) return;
    const place = cellIn(event);
    event.preventDefault();
    // While a formula expects an operand, a click inserts a reference to the cell.
    if (text !== null && /^=(.*[-+*/^&=<>(,;:])?$/.test(text)) {
      type(`${text}${lettersOf(place.column)}${place.row}`);
      return field.current.focus();
    }
    // Comes before the selection moves, as the typed text belongs to the cell selected until now.
    commit();
    // The field still lies over the previous cell here, so focusing it normally could scroll back
    // there.
    field.current.focus({ preventScroll: true });
    const { column, row, isHead, isSide } = place;
    const used = { column: Math.max(1, sheet.columns), row: Math.max(1, sheet.rows) };
    // With Shift, the first corner stays and only the opposite one moves.
    const start = event.shiftKey ? { column: selection.column, row: selection.row } : { column, row };
    // A press on a heading selects to the end of the used cells: heading C in a sheet with 40 rows
    // gives C1 to C40, and the corner gives the whole used area. Where the press began decides
    // this for the entire drag.
    const extend = ({ column, row }) =>
      setSelection({
        column: isSide ? 1 : start.column,
        row: isHead ? 1 : start.row,
        toColumn: isSide ? used.column : column,
        toRow: isHead ? used.row : row,
      });
    extend(place);
    view.current.setPointerCapture(event.pointerId);
    view.current.onpointermove = (move) => extend(cellIn(move));
    view.current.onpointerup = () => {
      view.current.onpointermove = null;
    };
  }
  function resize(event, column) {
    event.preventDefault();
    // The column's left edge in window coordinates. A column of 92 pixels grabbed at 500 gives
    // 408, so moving to 540 makes it 132 wide.
    const from = event.clientX - across.size(column);
    const handle = event.currentTarget;
    handle.setPointerCapture(event.pointerId);
    const width = (move) => Math.round(between(move.clientX - from, 20, 1_500));
    handle.onpointermove = (move) => setResizing({ column, width: width(move) });
    handle.onpointerup = (end) => {
      handle.onpointermove = handle.onpointerup = null;
      setResizing(null);
      // Copies the other widths, because colWidths is passed as a whole.
      changeSheet(sheet, { colWidths: { ...sheet.record.colWidths, [column - 1]: width(end) } });
    };
  }

  const isFixed = (column) => column <= frozenColumns;
  const boxOf = (column) => ({ width: across.size(column), left: isFixed(column) ? SIDE + across.start(column) : undefined });
  /** The width for a long text, which extends over the empty cells next to it. */
  function roomFor({ text, side, look: { a, wrap } }, column, row) {
    let room = across.size(column);
    // Only left-aligned, unwrapped text may extend. Five pixels per character is a low estimate,
    // so a text that is short by it stays in its cell.
    if (side || wrap || a === "c" || a === "r" || text.length * 5 < room) return undefined;
    // Twelve pixels per character is a generous estimate. For 40 characters and columns of 92,
    // room grows until it reaches 480, which takes five empty neighbours and gives 552. A filled
    // cell or the edge of the frozen columns ends it earlier.
    for (let next = column + 1; room < text.length * 12 && next <= column + MOST_COVERED; next++) {
      if (book.shown(sheet.id, next, row).text || isFixed(column) !== isFixed(next)) break;
      room += across.size(next);
    }
    return room - PADDING;
  }
  const headOf = (column) => (
    <th
      key={column}
      scope="col"
      className={classesOf("head", isFixed(column) && "frozen", column >= area.left && column <= area.right && "met")}
      style={boxOf(column)}
    >
      {lettersOf(column)}
      <span className="handle edits" onPointerDown={(event) => resize(event, column)} />
    </th>
  );
  // Reads `gap`, which is declared further down, so it must not be called before that declaration
  // has run.
  const rowOf = (row) => {
    const cellOf = (column) => {
      const shown = book.shown(sheet.id, column, row);
      const isActive = column === selection.column && row === selection.row;
      const isChosen = column >= area.left && column <= area.right && row >= area.top && row <= area.bottom;
      const room = roomFor(shown, column, row);
      // A number too wide even when shortened becomes "###" rather than being cut off; the title
      // then shows the full text.
      const text = shown.side === "right" ? (fittingNumber(shown, across.size(column)) ?? "###") : shown.text;
      return (
        <td
          key={column}
          aria-colindex={column}
          className={classesOf(
            "cell",
            isFixed(column) && "frozen",
            isChosen && !isActive && "chosen",
            isActive && "active",
            shown.isWrong && "wrong",
            room && "long",
          )}
          dir="auto"
          style={{ ...styleOf(shown), ...boxOf(column) }}
          title={text === shown.text ? undefined : shown.text}
        >
          {room ? <span style={{ maxWidth: room }}>{text}</span> : text}
        </td>
      );
    };
    const isFrozen = row <= frozenRows;
    // Replaces the height of the rows that are scrolled away.
    const marginTop = row === seenRows.first ? down.start(row) - down.start(frozenRows + 1) : 0;
    return (
      <tr
        key={row}
        aria-rowindex={row}
        className={classesOf("row", isFrozen && "frozen-row")}
        style={{ marginTop, height: down.size(row), top: isFrozen ? HEAD + down.start(row) : undefined }}
      >
        <th scope="row" className={classesOf("head side", row >= area.top && row <= area.bottom && "met")}>
          {row}
        </th>
        {frozenPlaces(frozenColumns).map(cellOf)}
        {gap}
        {seenColumns.places.map(cellOf)}
      </tr>
    );
  };
  /** Replaces the width of the columns that are scrolled away. */
  const gap = (
    <td aria-hidden="true" className="gap" style={{ width: across.start(seenColumns.first) - across.start(frozenColumns + 1) }} />
  );
  const { column, row } = selection;
  // The canvas has the size of all rows and columns, which gives the scroll bars their true range.
  // The textarea stays mounted even when idle, so it can hold the focus, and follows the scroll
  // position over frozen cells.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: with keys, people reach the cells through the field
    <div
      ref={view}
      className="grid"
      onScroll={look}
      onPointerDown={press}
      onDoubleClick={(event) => {
        // Continues with text already being typed, otherwise starts from the cell's content.
        if (!event.target.closest(".head")) type(text ?? there, true);
      }}
    >
      <div className="canvas" style={{ width: SIDE + across.start(columns + 1), height: HEAD + down.start(rows + 1) }}>
        <table aria-label={sheet.name} aria-rowcount={rows} aria-colcount={columns}>
          <thead>
            <tr className="row heads">
              <td className="head side" />
              {frozenPlaces(frozenColumns).map(headOf)}
              {gap}
              {seenColumns.places.map(headOf)}
            </tr>
          </thead>
          <tbody>
            {frozenPlaces(frozenRows).map(rowOf)}
            {seenRows.places.map(rowOf)}
          </tbody>
        </table>
        <textarea
          ref={field}
          className={classesOf("editor", text === null && "idle")}
          aria-label={`${lettersOf(column)}${row} ${text === null ? book.shown(sheet.id, column, row).text : ""}`.trim()}
          spellCheck={false}
          readOnly={isReadOnly}
          rows={1}
          value={text ?? ""}
          onChange={(event) => type(event.target.value)}
          style={{
            left: SIDE + across.start(column) + (isFixed(column) ? scroll.left : 0),
            top: HEAD + down.start(row) + (row <= frozenRows ? scroll.top : 0),
            minWidth: across.size(column) + 1,
            minHeight: down.size(row) + 1,
          }}
        />
      </div>
    </div>
  );
}
