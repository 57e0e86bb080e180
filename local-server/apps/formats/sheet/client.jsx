/*
 * Runs the spreadsheet's page: it draws the toolbar, formula bar, grid and sheet tabs and turns
 * keys, clipboard events and clicks into record changes. Data goes round in a circle: a change is
 * written to `records`, `useRecords` gives a new version, `readBook` calculates the workbook from
 * it, and the page renders again. Only the selection, the open edit and the person's habits are
 * state of this component. Texts and selections are kept with the names of rows and columns and
 * converted to positions for display, so insertions by other people don't shift them. An open edit
 * goes through `type`, then `keep` or `commit`, or back through `cancel`.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { keptFormula } from "../../../../app/common/cells/typed-formula.ts";
import { isReadOnly, records, Status, takeUndoKey, useRecords } from "../shared/follow.jsx";
import "../shared/look.css";
import "../shared/menu.css";
import { usePaper } from "../shared/printing.js";
import { Colors, Menu, Tool } from "../shared/tools.jsx";
import { changeSheet, putIn, readBook, removeSheet, renameSheet, takeOut, typedIn, withTyped } from "./book.js";
import { areaOf, Grid } from "./grid.jsx";
import { commaIn, ownComma, settled } from "./marks.js";
import { Paper } from "./paper.jsx";
import { rowsIn } from "./pasted.js";
import { dayFirstIn, Reading, USUAL } from "./readings.jsx";
import { copiedTo, lettersOf } from "./references.js";
import "./style.css";

/** Clipboard type for cells copied from this app, with formulas and styles. */
const CELLS = "application/x-velmo-cells";
/**
 * The first item is stored as `nf` in the cell's style. The empty one becomes undefined when
 * chosen, which removes the format.
 */
const FORMATS = [
  ["", "Automatic"],
  ["text", "Text"],
  ["number", "Number"],
  ["integer", "Whole number"],
  ["currency", "Dollars"],
  ["inr", "Rupees"],
  ["percent", "Percent"],
  ["date_long", "Date: 5 Mar 2026"],
  ["date_dmy", "Date: 05/03/2026"],
  ["date", "Date: 03/05/2026"],
  ["date_iso", "Date: 2026-03-05"],
  ["time", "Time"],
];
/**
 * Undefined removes the colour from the style, because `setLook` drops empty values.
 */
const INKS = [
  ["Usual color", undefined],
  ["Grey", "#6b6b73"],
  ["Red", "#b3261e"],
  ["Green", "#1e7b4a"],
  ["Blue", "#2457c5"],
];
/**
 * The dark value is repeated where the fill is chosen, to switch the text to white along with it.
 * Change both together.
 */
const GROUNDS = [
  ["No fill", undefined],
  ["Light gray", "#ececea"],
  ["Light yellow", "#fdf1c7"],
  ["Light green", "#dff3e4"],
  ["Light blue", "#dce9fb"],
  ["Dark", "#1f2937"],
];

/**
 * Strings given to `append` become text nodes, so a cell with `<b>` is copied as these characters
 * and not as markup.
 */
function tableOf(rows) {
  const table = document.createElement("table");
  for (const texts of rows) {
    const row = table.insertRow();
    for (const text of texts) row.insertCell().append(text);
  }
  return table.outerHTML;
}

/**
 * The selection while `chosen` is null: the first cell. Selecting everything also starts from it.
 */
const START = { column: 1, row: 1, toColumn: 1, toRow: 1 };
/** Converts the columns and rows of a selection. */
const along = ({ lines }, { column, row, toColumn, toRow }, change) => ({
  column: change(lines.column, column),
  row: change(lines.row, row),
  toColumn: change(lines.column, toColumn),
  toRow: change(lines.row, toRow),
});

function App() {
  const { version, isLoaded } = useRecords();
  // Everything taken from `book` within one render belongs to the same state of the records.
  // Formulas are calculated again only with a new version, not with each typed character that is
  // still unsaved.
  const book = useMemo(readBook, [version]);
  const [sheetId, setSheetId] = useState("");
  /** The selected cells, by the names of their rows and columns. The selection moves with them if other people insert or delete rows. */
  const [chosen, setChosen] = useState(null);
  /**
   * The open edit field: the `key` of its cell, its current `text`, the text that was last stored (`kept`), and the cell's text when
   * editing began (`opened`). Formulas in them use names of rows and columns, not positions. `isTyped`: changed since it was last stored.
   * `isOpened`: the arrow keys move the caret.
   */
  const [editing, setEditing] = useState(null);
  /** The keys of all cells edited by this person, and of the cell edited last. */
  const [written, setWritten] = useState([]);
  const [entered, setEntered] = useState("");
  /** The person's notation of numbers and dates, once they have chosen it. */
  const [said, setSaid] = useState({});
  const [renaming, setRenaming] = useState(false);
  // The grid's text field. It receives the keys and clipboard events even when no edit is open, so
  // actions that take the focus away must give it back.
  const field = useRef(null);
  const isPaper = usePaper();
  // An empty id or the id of a sheet that no longer exists leads to the first sheet. `choose("")`
  // relies on this after a deletion.
  const sheet = book.sheets.find(({ id }) => id === sheetId) ?? book.sheets[0];
  // The grid is created anew for each sheet, and its field with it, so the new field needs the
  // focus again.
  useEffect(() => {
    if (isLoaded) field.current?.focus();
  }, [isLoaded, sheetId]);
  // The print view has no text field. Restore the focus after printing.
  useEffect(() => {
    // Without the focus check, a page in the background would move its focus too.
    if (document.hasFocus()) field.current?.focus();
  }, [isPaper]);
  // All hooks must stay above this line: React needs the same hooks in each render, and these
  // returns skip the rest.
  if (!isLoaded || !sheet) return <Status />;
  if (isPaper) return <Paper book={book} />;

  const selection = chosen ? along(sheet, chosen, (line, name) => line.placeOf(name)) : START;
  // Positions are translated to names with the sheet `now`. After rows were inserted or deleted,
  // pass the newly read sheet, because the rendered one still has the old order.
  const setSelection = (places, now = sheet) => setChosen(along(now, places, (line, place) => line.nameAt(place)));
  const area = areaOf(selection);
  // An open edit stays with its cell, even if the selection changes. Otherwise the active cell is
  // the one where the selection began, which needn't be the top left one of `area`.
  const activeKey = editing?.key ?? sheet.keyAt(selection.column, selection.row);
  const look = records.get(activeKey)?.fmt ?? {};

  // The stored text, with names in formulas. Compare it with `editing.kept`, not with the
  // displayed text.
  const there = typedIn(records.get(activeKey)).value;
  /** Whether a typed 1.234 means more than a thousand. */
  const hasComma = said.comma ?? sheet.hasComma() ?? USUAL.comma;
  /** Whether a typed 3/5/2026 is in May, for a cell with this style. */
  const isDayFirst = ({ nf } = {}) =>
    /^date_(dmy|long)/.test(nf) || (!/^date(time)?$/.test(nf) && (said.dayFirst ?? USUAL.dayFirst));
  /** The stored form of the field's text. The field itself continues to show a formula as it was typed. */
  function keptAs(text) {
    // `keptFormula` works on the displayed form, so names become positions before it and names
    // again after it. If it changes nothing, the text is returned as it was, without the detour.
    const typed = sheet.shown(text);
    const formula = keptFormula(typed, editing.hasComma);
    return formula === typed ? text : sheet.kept(formula);
  }
  /** The field's text. Shows other people's changes of the cell until this person types. */
  const text = editing && sheet.shown(!editing.isTyped && there !== editing.kept ? there : editing.text);
  /** All changes until the field closes form one undo step. */
  const write = (typed) => records.change({ [activeKey]: withTyped(records.get(activeKey), typed) }, editing.opened);
  // Takes the whole new text of the field, not just the added characters. The first call opens the
  // edit.
  function type(text, isOpened = editing?.isOpened) {
    if (isReadOnly) return;
    // If other people have changed the cell, continue from their text.
    const opened = typedIn(records.get(activeKey));
    // Editing a number must not change its notation.
    const [ownMark, ownOrder] = isOpened ? [ownComma(opened), opened.dayFirst] : [];
    // An edit of existing text uses the cell's own notation, if it has one. Text that replaces the
    // content uses the person's notation. This applies only when an edit begins: later calls keep
    // the values in `editing`.
    const ways = { hasComma: ownMark ?? hasComma, dayFirst: ownOrder ?? isDayFirst(look) };
    // If `there` is no longer what this edit last stored, a new edit begins with the current cell
    // as `opened`. Cancelling then returns to the other person's text and not to the one before
    // it.
    const begun = editing?.kept === there ? editing : { key: activeKey, opened, kept: there, ...ways };
    // F2 passes the text unchanged, so opening and closing a cell writes nothing. Once true, it
    // stays true until `keep`, even if the person types the old text again.
    const isTyped = begun.isTyped || text !== sheet.shown(there);
    setEditing({ ...begun, text: sheet.kept(text), isTyped, isOpened });
  }
  // Stores the open text without closing the edit.
  function keep() {
    // Writing an untouched text would overwrite what other people have put into the cell since.
    if (!editing?.isTyped) return;
    const kept = keptAs(editing.text);
    // A date order that is evident from the text itself takes precedence over the one set when the
    // edit began.
    write(settled(kept, editing.hasComma, dayFirstIn([kept]) ?? editing.dayFirst));
    if (!written.includes(activeKey)) setWritten([...written, activeKey]);
    setEditing({ ...editing, kept, isTyped: false });
  }
  // May be called without an open edit: then it only clears `entered`. The null must be set after
  // `keep`, which sets `editing` itself.
  function commit() {
    keep();
    setEntered(editing?.key ?? "");
    setEditing(null);
  }
  function cancel() {
    // The edit may already have been stored by `keep`, so the opening text has to be written back.
    // If another person has changed the cell since, their text stays.
    if (editing?.kept === there) write(editing.opened);
    setEditing(null);
  }
  function goTo(column, row, isLonger = false) {
    // Positions begin at 1 and have no upper limit here, so the selection can leave the used area.
    const place = { toColumn: Math.max(1, column), toRow: Math.max(1, row) };
    setSelection(isLonger ? { ...selection, ...place } : { ...place, column: place.toColumn, row: place.toRow });
  }
  /** Changes each selected cell. */
  function changeCells(change) {
    // All cells go into one call of `records.change`, not one call for each cell.
    const changed = {};
    for (let row = area.top; row <= area.bottom; row++)
      for (let column = area.left; column <= area.right; column++) {
        const key = sheet.keyAt(column, row);
        // If a key comes up twice, the second change builds on the result of the first.
        changed[key] = change(changed[key] ?? records.get(key));
      }
    records.change(changed);
  }
  // Adds `news` to the style of each selected cell. Empty and false values are removed: `{ b:
  // true, c: "#b3261e" }` with `{ b: false }` becomes `{ c: "#b3261e" }`. A cell left with neither
  // style nor text becomes null, which deletes its record.
  function setLook(news) {
    changeCells((cell) => {
      const fmt = Object.fromEntries(Object.entries({ ...cell?.fmt, ...news }).filter(([, value]) => value));
      return withTyped({ value: "", fmt: Object.keys(fmt).length ? fmt : undefined }, typedIn(cell));
    });
    field.current.focus();
  }
  /** Changes how ambiguous cells are read, and how this person's future input is read. */
  function readAs(cells) {
    // The open text must be stored first, because the records are read again below and written
    // with the new flags.
    keep();
    setEditing(null);
    // The first cell stands for all of them, so `cells` mustn't be empty. A flag that is undefined
    // there leaves the person's earlier choice as it was.
    const [{ comma = said.comma, dayFirst = said.dayFirst }] = Object.values(cells);
    setSaid({ comma, dayFirst });
    const news = Object.entries(cells).map(([key, { comma, dayFirst, fmt }]) => [
      key,
      { ...records.get(key), comma, dayFirst, fmt },
    ]);
    records.change(Object.fromEntries(news));
    field.current.focus();
  }
  // Removes text and notation but keeps the style. Cells without a style are deleted.
  const clear = () => changeCells((cell) => withTyped(cell, typedIn(null)));

  function key(event) {
    const { key, shiftKey } = event;
    const isCommand = event.ctrlKey || event.metaKey;
    if (editing) {
      // While new text is typed, arrow keys finish it and move on. In a formula or an opened cell
      // they belong to the caret.
      const isArrow = key.startsWith("Arrow") && !editing.isOpened && !text.startsWith("=");
      if (key === "Escape") return cancel();
      // Other keys are left to the field, including its own undo. Enter with Alt adds a line break
      // at the end of the text.
      if (!(isArrow || key === "Tab" || (key === "Enter" && !event.altKey))) {
        if (key === "Enter") type(`${text}\n`);
        return;
      }
      // The same key goes on below and moves the selection from the finished cell.
      commit();
    } else if (takeUndoKey(event)) return;
    else setEntered("");
    // Shift with an arrow continues from the moving end: with rows 2 to 4 selected, Shift and
    // arrow down goes to row 5, and row 2 remains the start.
    const from = shiftKey && key.startsWith("Arrow") ? { column: selection.toColumn, row: selection.toRow } : selection;
    const step = (across, down, isLonger = shiftKey) => {
      event.preventDefault();
      // With Ctrl or Cmd, go to the end of the used area.
      const [toColumn, toRow] = [across > 0 ? Math.max(1, sheet.columns) : 1, down > 0 ? Math.max(1, sheet.rows) : 1];
      if (isCommand) return goTo(across ? toColumn : from.column, down ? toRow : from.row, isLonger);
      goTo(from.column + across, from.row + down, isLonger);
    };
    const marks = { b: "b", i: "i", u: "u" };
    if (key === "ArrowUp") step(0, -1);
    else if (key === "ArrowDown") step(0, 1);
    else if (key === "ArrowLeft") step(-1, 0);
    else if (key === "ArrowRight") step(1, 0);
    else if (key === "Enter") step(0, shiftKey ? -1 : 1, false);
    else if (key === "Tab") step(shiftKey ? -1 : 1, 0, false);
    else if (key === "PageDown") step(0, 20);
    else if (key === "PageUp") step(0, -20);
    else if (key === "Home") {
      event.preventDefault();
      goTo(1, isCommand ? 1 : selection.row, shiftKey);
    } else if (key === "F2") type(sheet.shown(there), true);
    else if (key === "Delete" || key === "Backspace") {
      event.preventDefault();
      clear();
    } else if (isCommand && key === "a") {
      event.preventDefault();
      setSelection({ ...START, toColumn: Math.max(1, sheet.columns), toRow: Math.max(1, sheet.rows) });
    } else if (isCommand && marks[key]) {
      event.preventDefault();
      // The active cell decides for the whole selection: if it is bold, all cells lose bold,
      // otherwise all get it. A mixed selection thus becomes uniform.
      setLook({ [marks[key]]: !look[marks[key]] });
    }
  }
  // Handles both copying and cutting.
  function copy(event) {
    // During an edit, the browser copies the marked part of the field's text.
    if (editing) return;
    event.preventDefault();
    const [rows, cells] = [[], []];
    for (let row = area.top; row <= area.bottom; row++) {
      const places = Array.from({ length: area.right - area.left + 1 }, (_, at) => area.left + at);
      // Other programs get the displayed results. The formulas go only into the app's own format
      // below.
      rows.push(places.map((column) => book.shown(sheet.id, column, row).text));
      const cellsOf = places.map((column) => sheet.cells.get(`${lettersOf(column)}${row}`));
      // Formulas are copied with positions, because the names of rows and columns belong to this
      // sheet. An empty cell is null.
      cells.push(cellsOf.map((cell) => (cell ? sheet.seen({ ...cell, value: String(cell.value ?? "") }) : null)));
    }
    // Tabs and line breaks separate cells and rows, so a text that contains them is put in quotes,
    // with its own quotes doubled: `say "hi"` becomes `"say ""hi"""`.
    const quoted = (text) => (/[\t\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
    event.clipboardData.setData("text/plain", rows.map((row) => row.map(quoted).join("\t")).join("\n"));
    // Add an HTML table for pasting into other programs.
    if (rows.length > 1 || rows[0].length > 1) event.clipboardData.setData("text/html", tableOf(rows));
    // The origin is included so that pasting can tell how far each formula has moved.
    event.clipboardData.setData(CELLS, JSON.stringify({ left: area.left, top: area.top, cells }));
    if (event.type === "cut") clear();
  }
  function paste(event) {
    if (editing) return;
    event.preventDefault();
    // Empty if the clipboard comes from another program. Then `left` and `top` are undefined, and
    // only the branch for own cells may use them.
    const own = event.clipboardData.getData(CELLS);
    const { left, top, cells } = own
      ? JSON.parse(own)
      : { cells: rowsIn(event.clipboardData.getData("text/plain")).map((row) => row.map((value) => ({ value }))) };
    if (!cells.length) return;
    // Keep the notation of numbers and dates in the pasted text.
    const others = cells.flat().filter(Boolean);
    // Decided once for the whole pasted block, so one clear number also settles the ambiguous
    // ones.
    const isComma = commaIn(others) ?? hasComma;
    // If the texts don't show the order, each target cell's own format decides below.
    const dayFirst = dayFirstIn(others.map(({ value }) => value));
    const [height, width] = [cells.length, Math.max(...cells.map(({ length }) => length))];
    // If the selection is a multiple of the pasted area, fill all of it.
    const times = (size, length) => (size % length ? length : size);
    // Two copied rows fill a selection of six rows three times. With five selected rows, only two
    // are filled.
    const [rows, columns] = [times(area.bottom - area.top + 1, height), times(area.right - area.left + 1, width)];
    const changed = {};
    for (let down = 0; down < rows; down++)
      for (let across = 0; across < columns; across++) {
        const [column, row] = [area.left + across, area.top + down];
        const cell = cells[down % height][across % width];
        const key = sheet.keyAt(column, row);
        const typed = cell?.value ?? "";
        if (own) {
          // The shift is the distance from the copied cell to this one. With columns 2 and 3
          // copied and pasted from column 5 on, column 8 repeats column 3: 8 - 2 - 1 = 5 columns.
          const value = sheet.kept(copiedTo(typed, column - left - (across % width), row - top - (down % height)));
          // An empty copied cell gives null and so deletes the target with its style.
          changed[key] = cell && { ...cell, value };
        } else {
          const there = records.get(key);
          const text = sheet.kept(keptFormula(typed, isComma));
          // Text from elsewhere replaces only the content: the target keeps its style. Where a
          // pasted row is shorter than the widest, the remaining targets are emptied.
          changed[key] = withTyped(there, settled(text, isComma, dayFirst ?? isDayFirst(there?.fmt)));
        }
      }
    records.change(changed);
    setSelection({ column: area.left, row: area.top, toColumn: area.left + columns - 1, toRow: area.top + rows - 1 });
  }

  function choose(id) {
    // The open text must be stored before the sheet changes. The selection is reset because its
    // names belong to the old sheet.
    commit();
    setSheetId(id);
    setChosen(null);
  }
  function addSheet() {
    const numbers = book.sheets.map(({ name }) => Number(/^Sheet(\d+)$/.exec(name)?.[1] ?? 0));
    const id = crypto.randomUUID();
    // Higher than each existing number and than the count of sheets: Sheet1 and Sheet4 are
    // followed by Sheet5, Costs and Plan by Sheet3.
    const name = `Sheet${Math.max(book.sheets.length, ...numbers) + 1}`;
    records.change({ [`sheet/${id}`]: { name, place: book.sheets.at(-1).record.place + 1 } });
    choose(id);
  }
  function rename(name) {
    // Enter also arrives here, by way of the blur. An empty or taken name closes the field without
    // a change.
    setRenaming(false);
    renameSheet(book, sheet, name);
  }
  const isFrozen = Boolean(sheet.record.frozenRows || sheet.record.frozenCols);
  const mark = (name, label, path) => (
    <Tool label={label} path={path} aria-pressed={Boolean(look[name])} onPress={() => setLook({ [name]: !look[name] })} />
  );
  const align = (side, label, path) => (
    <Tool
      label={label}
      path={path}
      aria-pressed={look.a === side}
      onPress={() => setLook({ a: look.a === side ? undefined : side })}
    />
  );
  const move = (label, change, axis) => (
    <button
      type="button"
      onClick={() => {
        // Store the open text while its row and column are still in place.
        commit();
        // As many lines are inserted or deleted as are selected: with rows 3 to 5 selected, three
        // rows are inserted before row 3.
        const [first, last] = axis === "row" ? [area.top, area.bottom] : [area.left, area.right];
        change(sheet, axis, first, last - first + 1);
        // Select the cells that are at these positions now.
        const now = readBook().sheets.find(({ id }) => id === sheet.id);
        setSelection(selection, now);
        field.current.focus();
      }}
    >
      {label}
    </button>
  );
  // Events from the formula bar and the sheet's name field bubble up to the same element. Without
  // this check, Backspace in them would clear the selected cells.
  const isTyping = (event) => event.target === field.current;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys and the clipboard come from the cell's field
    <div
      className="app"
      onKeyDown={(event) => isTyping(event) && key(event)}
      onCopy={(event) => isTyping(event) && copy(event)}
      onCut={(event) => isTyping(event) && copy(event)}
      onPaste={(event) => isTyping(event) && paste(event)}
    >
      <div className="bar" role="toolbar" aria-label="Format">
        <select
          aria-label="Number format"
          value={look.nf ?? ""}
          onChange={(event) => setLook({ nf: event.target.value || undefined, d: undefined })}
        >
          {FORMATS.map(([name, label]) => (
            <option key={name} value={name}>
              {label}
            </option>
          ))}
        </select>
        {mark("b", "Bold", "M7 5h6a3.500 3.500 0 0 1 0 7H7zM7 12h7a3.500 3.500 0 0 1 0 7H7z")}
        {mark("i", "Italic", "M10 5h7M7 19h7M14 5l-4 14")}
        <Colors label="Text color" path="M7 15 12 4l5 11M9 11h6M5 20h14" colors={INKS} onChoose={(c) => setLook({ c })} />
        <Colors
          label="Fill"
          path="m5 12 7-7 7 7-7 7zM5 12h14M20 17v2"
          colors={GROUNDS}
          onChoose={(bg) => setLook({ bg, c: bg === "#1f2937" ? "#ffffff" : look.c === "#ffffff" ? undefined : look.c })}
        />
        {align("l", "Align left", "M4 6h16M4 12h10M4 18h13")}
        {align("c", "Centre", "M4 6h16M7 12h10M5.500 18h13")}
        {align("r", "Align right", "M4 6h16M10 12h10M7 18h13")}
        {mark("wrap", "Wrap text", "M4 6h16M4 12h13a3 3 0 0 1 0 6h-4M15 15.500 12.500 18l2.500 2.500M4 18h4")}
        <Tool
          label="Keep what is above and left in view"
          path="M4 4h16v16H4zM4 9h16M9 4v16"
          aria-pressed={isFrozen}
          onPress={() =>
            changeSheet(
              sheet,
              isFrozen
                ? { frozenRows: 0, frozenCols: 0 }
                : { frozenRows: Math.max(selection.row - 1, Number(selection.column === 1)), frozenCols: selection.column - 1 },
            )
          }
        />
        <Menu label="Rows and columns" path="M4 4h16v16H4zM12 8v8M8 12h8">
          {move("Insert row above", putIn, "row")}
          {move("Insert column left", putIn, "column")}
          {move("Delete row", takeOut, "row")}
          {move("Delete column", takeOut, "column")}
        </Menu>
      </div>
      <div className="bar formula edits">
        <span>
          {lettersOf(selection.column)}
          {selection.row}
        </span>
        <input
          aria-label="Content of the cell"
          spellCheck={false}
          value={text ?? sheet.shown(there)}
          onChange={(event) => type(event.target.value, true)}
          onKeyDown={(event) => {
            // All other keys edit the text in the formula bar, and `onChange` passes the result to
            // `type`.
            if (event.key !== "Enter" && event.key !== "Escape") return;
            // The focus moves to the cell's field, where the key would replace its text by a line break.
            event.preventDefault();
            if (event.key === "Enter") commit();
            else cancel();
            field.current.focus();
          }}
        />
        <Reading sheet={sheet} area={area} entered={entered} written={written} onChange={readAs} />
      </div>
      <Grid
        key={sheet.id}
        {...{ book, sheet, selection, setSelection, text, there: sheet.shown(there), type, keep, commit, field }}
      />
      <div className="bar tabs" role="tablist" aria-label="Sheets">
        {book.sheets.map(({ id, name }) =>
          renaming && id === sheet.id ? (
            <input
              key={id}
              autoFocus
              aria-label="Name of the sheet"
              defaultValue={name}
              onFocus={(event) => event.target.select()}
              onBlur={(event) => rename(event.target.value.trim())}
              onKeyDown={(event) => event.key === "Enter" && event.currentTarget.blur()}
            />
          ) : (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={id === sheet.id}
              title={id === sheet.id && !isReadOnly ? "Press twice to rename" : undefined}
              onClick={() => id !== sheet.id && choose(id)}
              onDoubleClick={() => setRenaming(!isReadOnly)}
            >
              {name}
            </button>
          ),
        )}
        <Tool label="Add a sheet" className="edits" path="M12 5v14M5 12h14" onPress={addSheet} />
        {book.sheets.length > 1 && (
          <Tool
            label={`Delete “${sheet.name}”`}
            className="edits"
            path="M5 7h14M9 7V4h6v3M7 7l1 13h8l1-13"
            onPress={() => {
              removeSheet(sheet);
              choose("");
            }}
          />
        )}
        <Status />
      </div>
    </div>
  );
}
createRoot(document.body.appendChild(document.createElement("main"))).render(<App />);
