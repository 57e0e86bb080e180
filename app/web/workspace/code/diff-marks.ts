/** Renders a diff in the editors of both sides: highlighted lines and words, deleted lines, and spacers that align both sides. */
import { type Language, language } from "@codemirror/language";
import { type EditorState, type Range, RangeSet, StateEffect, StateField, type Text } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  EditorView as Editor,
  type EditorView,
  GutterMarker,
  gutterLineClass,
  lineNumberWidgetMarker,
  WidgetType,
} from "@codemirror/view";
import { highlightCode } from "@lezer/highlight";
import { pluralize } from "../../../common/pluralize.ts";
import { colours } from "../../files/editor-theme.ts";
import { type ColumnSpan, type DiffModel, type DiffRun, forEachChangedSpan, type Side } from "./diff-model.ts";

/**
 * Height of a row in pixels. Spacers are drawn with it, so both sides line up only while the
 * editor's text rows are equally high.
 */
const DIFF_ROW_HEIGHT = 20;
/**
 * A longer deleted block is collapsed to its first and last `DELETED_EDGE_LINES` lines. With 121
 * lines, 121 - 2 * 48 = 25 are hidden; with 120, none are.
 */
const COLLAPSE_DELETED_OVER = 120;
const DELETED_EDGE_LINES = 48;
/**
 * Longer lines get no highlighted words, and a deleted one also turns off syntax colours for the
 * lines that are coloured together with it.
 */
const MAX_INLINE_LINE_LENGTH = 1024;

type Marks = { inText: DecorationSet; inMargin: RangeSet<GutterMarker> };
const NO_MARKS: Marks = { inText: Decoration.none, inMargin: RangeSet.empty };
const setMarks = StateEffect.define<Marks>();
const marksField = StateField.define<Marks>({
  create: () => NO_MARKS,
  update(marks, transaction) {
    // A new drawing replaces all marks. It was computed for the current document, so it isn't
    // mapped.
    for (const effect of transaction.effects) if (effect.is(setMarks)) return effect.value;
    if (!transaction.docChanged) return marks;
    // Between two drawings, the old marks move with the text, so they stay at their lines while
    // the user types.
    return { inText: marks.inText.map(transaction.changes), inMargin: marks.inMargin.map(transaction.changes) };
  },
  provide: (field) => [
    Editor.decorations.from(field, ({ inText }) => inText),
    gutterLineClass.from(field, ({ inMargin }) => inMargin),
  ],
});
/** Extensions that an editor needs for `drawDiff`. */
export const diffMarks = [
  marksField,
  lineNumberWidgetMarker.of((_view, widget) => (widget instanceof Zone ? widget.margin : null)),
];

class LineClass extends GutterMarker {
  override elementClass: string;
  constructor(name: string) {
    super();
    this.elementClass = name;
  }
  /**
   * Lets CodeMirror treat markers with the same class as equal and keep the existing gutter
   * elements.
   */
  override eq(other: GutterMarker) {
    return other instanceof LineClass && other.elementClass === this.elementClass;
  }
}

/** Decorations for each side: line, line number of a changed or new line, and changed words. */
const LOOKS = {
  modified: {
    line: Decoration.line({ class: "brimlos-diff-line-add" }),
    paired: new LineClass("brimlos-diff-num-add brimlos-diff-margin-modified"),
    single: new LineClass("brimlos-diff-num-add brimlos-diff-margin-add"),
    words: Decoration.mark({ class: "brimlos-diff-inline-add" }),
  },
  original: {
    line: Decoration.line({ class: "brimlos-diff-line-delete" }),
    paired: new LineClass("brimlos-diff-num-delete brimlos-diff-margin-delete-modified"),
    single: new LineClass("brimlos-diff-num-delete brimlos-diff-margin-delete"),
    words: Decoration.mark({ class: "brimlos-diff-inline-delete" }),
  },
};

/**
 * Gives the fields of one side common names, so that the functions below work for both sides.
 */
const sideOf = (run: DiffRun, side: Side) =>
  side === "modified"
    ? {
        start: run.modifiedStart,
        count: run.modifiedCount,
        paired: run.pairedModifiedLines,
        spaces: run.whitespaceModifiedRanges,
      }
    : {
        start: run.originalStart,
        count: run.originalCount,
        paired: run.pairedOriginalLines,
        spaces: run.whitespaceOriginalRanges,
      };

/** Changed column ranges of each line on this side, sorted and merged. */
function changedSpans(run: DiffRun, side: Side): Map<number, ColumnSpan[]> {
  const { paired, spaces } = sideOf(run, side);
  const found = new Map<number, ColumnSpan[]>();
  const add = (line: number, startCol: number, endCol: number) => {
    // Lines without a counterpart are skipped: they are marked as a whole, so highlighted words
    // would add nothing.
    if (paired.has(line)) found.set(line, [...(found.get(line) ?? []), { startCol, endCol }]);
  };
  for (const change of run.charChanges) forEachChangedSpan(change, side, add);
  for (const [line, spans] of spaces) for (const { startCol, endCol } of spans) add(line, startCol, endCol);
  for (const [line, spans] of found) {
    const joined: ColumnSpan[] = [];
    for (const span of spans.sort((a, b) => a.startCol - b.startCol)) {
      // Columns exclude the end, so spans that overlap or touch are joined: 1-4 and 3-6 become
      // 1-6, and so do 1-4 and 4-6. This needs the sorting by start.
      const last = joined.at(-1);
      if (last && span.startCol <= last.endCol) last.endCol = Math.max(last.endCol, span.endCol);
      else joined.push({ ...span });
    }
    found.set(line, joined);
  }
  return found;
}

function markLines(doc: Text, run: DiffRun, side: Side, inText: Range<Decoration>[], inMargin: Range<GutterMarker>[]) {
  const { start, count, paired } = sideOf(run, side);
  const look = LOOKS[side];
  const words = changedSpans(run, side);
  // Line numbers start at 1. The second condition stops at the end of the document, because
  // `doc.line` throws for a number beyond it.
  for (let number = start; number < start + count && number <= doc.lines; number++) {
    const line = doc.line(number);
    inText.push(look.line.range(line.from));
    inMargin.push((paired.has(number) ? look.paired : look.single).range(line.from));
    if (line.length > MAX_INLINE_LINE_LENGTH) continue;
    for (const { startCol, endCol } of words.get(number) ?? []) {
      // Columns start at 1 and offsets at 0. In a line that starts at offset 10, columns 3 to 6
      // become offsets 12 to 15. The end is limited to the line, so a mark never runs into the
      // next one.
      const [from, to] = [line.from + startCol - 1, Math.min(line.from + endCol - 1, line.to)];
      // CodeMirror throws for a mark decoration without content.
      if (from < to) inText.push(look.words.range(from, to));
    }
  }
}

/** Rows between the lines of an editor that aren't part of its text. */
abstract class Zone extends WidgetType {
  abstract rows: number;
  abstract margin: GutterMarker;
  override get estimatedHeight() {
    return this.rows * DIFF_ROW_HEIGHT;
  }
  after(doc: Text, line: number): Range<Decoration> {
    const last = Math.min(Math.max(line, 0), doc.lines);
    return last === 0
      ? Decoration.widget({ widget: this, block: true, side: -1 }).range(0)
      : Decoration.widget({ widget: this, block: true, side: 1 }).range(doc.line(last).to);
  }
}

const element = (name: keyof HTMLElementTagNameMap, className: string, text = "") => {
  const made = document.createElement(name);
  made.className = className;
  // Assigned as text, so markup in a file's code is displayed and not interpreted.
  made.textContent = text;
  return made;
};

/**
 * Gutter content for a zone. The rows come from a function, so they are built when the gutter is
 * drawn and not when the marks are computed.
 */
class Rows extends GutterMarker {
  #className: string;
  #rows: () => HTMLElement[];
  constructor(className: string, rows: () => HTMLElement[] = () => []) {
    super();
    this.#className = className;
    this.#rows = rows;
    this.elementClass = className;
  }
  override toDOM() {
    const margin = element("div", `${this.#className}-rows`);
    margin.append(...this.#rows());
    return margin;
  }
}

/** Spacer that aligns this side with additional lines on the other side. */
class Blank extends Zone {
  rows: number;
  margin = new Rows("brimlos-diff-blank-margin");
  constructor(rows: number) {
    super();
    this.rows = rows;
  }
  /**
   * Spacers of equal height are interchangeable, so CodeMirror can keep the element on a new
   * drawing.
   */
  override eq(other: Blank) {
    return other.rows === this.rows;
  }
  toDOM() {
    const zone = element("div", "brimlos-diff-blank-zone");
    zone.style.height = `${this.estimatedHeight}px`;
    return zone;
  }
}

type Piece = { text: string; className: string };
/** Syntax highlighting for deleted lines. */
function colouredLines(lines: readonly string[], spoken: Language | null): Piece[][] {
  if (!spoken || lines.some((line) => line.length > MAX_INLINE_LINE_LENGTH))
    return lines.map((text) => [{ text, className: "" }]);
  // Parsed as one text, so that a comment or string that spans several lines is coloured
  // correctly.
  const code = lines.join("\n");
  // Starts with one empty line because the last callback runs at each line break. The result
  // therefore has one entry per input line, also for empty ones.
  const found: Piece[][] = [[]];
  highlightCode(
    code,
    spoken.parser.parse(code),
    colours,
    (text, className) => found.at(-1)!.push({ text, className }),
    () => found.push([]),
  );
  return found;
}

/** Renders a line and highlights the characters inside `spans`. */
function renderDeletedLine(row: HTMLElement, pieces: readonly Piece[], spans: readonly ColumnSpan[]) {
  let at = 0;
  for (const { text, className } of pieces) {
    const end = at + text.length;
    // Cuts a piece wherever a changed span starts or ends inside it. For "const" at 0 and columns
    // 3 to 5, the cuts are 2 and 4, which gives "co", "ns" and "t" with "ns" highlighted. The cuts
    // ascend because `changedSpans` returns sorted, merged spans.
    const cuts = spans.flatMap(({ startCol, endCol }) => [startCol - 1, endCol - 1]).filter((cut) => cut > at && cut < end);
    let from = at;
    for (const to of [...cuts, end]) {
      // After cutting, a part lies either completely inside a span or completely outside, so
      // comparing its two ends is enough.
      const isChanged = spans.some(({ startCol, endCol }) => from >= startCol - 1 && to <= endCol - 1);
      const classes = [className, isChanged && "brimlos-diff-inline-delete"].filter(Boolean).join(" ");
      row.append(element("span", classes, text.slice(from - at, to - at)));
      from = to;
    }
    at = end;
  }
}

/** The deleted lines of a run, shown above its new lines. */
class DeletedBlock extends Zone {
  rows: number;
  margin: GutterMarker;
  #run: DiffRun;
  #spoken: Language | null;
  #expand: () => void;
  #hidden: number;
  constructor(run: DiffRun, isExpanded: boolean, spoken: Language | null, expand: () => void) {
    super();
    this.#run = run;
    this.#spoken = spoken;
    this.#expand = expand;
    const { originalCount, originalStart, pairedOriginalLines } = run;
    this.#hidden = !isExpanded && originalCount > COLLAPSE_DELETED_OVER ? originalCount - 2 * DELETED_EDGE_LINES : 0;
    // The additional row is the button that stands for the hidden lines: 121 lines give 121 - 25 +
    // 1 = 97 rows.
    this.rows = originalCount - this.#hidden + (this.#hidden ? 1 : 0);
    this.margin = new Rows("brimlos-deleted-margin", () =>
      this.#shown((at) => {
        if (at === null) return element("div", "brimlos-deleted-num-row brimlos-deleted-omitted-row", "...");
        const line = originalStart + at;
        // A replaced line gets an empty margin row, and just a line without a counterpart shows
        // its old number.
        return pairedOriginalLines.has(line)
          ? element("div", "brimlos-deleted-num-row brimlos-replacement-num-row")
          : element("div", "brimlos-deleted-num-row", String(line));
      }),
    );
  }
  /** Returns one element per row. `null` stands for the collapsed lines. */
  #shown(make: (at: number | null) => HTMLElement): HTMLElement[] {
    const rows: HTMLElement[] = [];
    for (let at = 0; at < this.#run.originalCount; at++) {
      // With 121 lines, of which 25 are hidden, this adds the row for `null` at 48 and continues
      // with 73, the first of the last 48 lines. Code and margin both use this method, so their
      // rows correspond.
      if (this.#hidden && at === DELETED_EDGE_LINES) {
        rows.push(make(null));
        at += this.#hidden;
      }
      rows.push(make(at));
    }
    return rows;
  }
  /**
   * Equal blocks keep their element on a new drawing. Comparing `rows` detects that a block was
   * expanded, and comparing the language gives it new colours when the language mode changes.
   */
  override eq(other: DeletedBlock) {
    const [a, b] = [this.#run, other.#run];
    return (
      this.rows === other.rows &&
      this.#spoken === other.#spoken &&
      a.key === b.key &&
      a.deletedText.every((line, at) => line === b.deletedText[at]) &&
      JSON.stringify(a.charChanges) === JSON.stringify(b.charChanges)
    );
  }
  toDOM() {
    const { deletedText, originalStart } = this.#run;
    const words = changedSpans(this.#run, "original");
    const edge = this.#hidden ? DELETED_EDGE_LINES : deletedText.length;
    // Colours just the visible lines. The two ends of a collapsed block are parsed separately
    // because they aren't adjacent.
    const lines = [...colouredLines(deletedText.slice(0, edge), this.#spoken)];
    if (this.#hidden) lines.push(...colouredLines(deletedText.slice(-DELETED_EDGE_LINES), this.#spoken));
    const zone = element("div", "brimlos-deleted-code-zone");
    zone.append(
      ...this.#shown((at) => {
        if (at === null) {
          const label = `Show ${pluralize(this.#hidden, "hidden deleted line")}`;
          const button = element("button", "brimlos-deleted-omitted-row", label);
          button.setAttribute("type", "button");
          button.addEventListener("click", this.#expand);
          return button;
        }
        const row = element("div", "brimlos-deleted-code-row");
        const isLong = deletedText[at]!.length > MAX_INLINE_LINE_LENGTH;
        renderDeletedLine(row, lines[at < edge ? at : at - this.#hidden]!, isLong ? [] : (words.get(originalStart + at) ?? []));
        return row;
      }),
    );
    return zone;
  }
  /**
   * Leaves events inside the block to the browser, so that the editor doesn't handle a click on
   * the button as one in its text.
   */
  override ignoreEvent() {
    return true;
  }
}

type Drawing = {
  model: DiffModel;
  side: Side;
  /** True: two editors side by side, aligned by spacers. False: one editor, with deleted lines above the new ones. */
  split: boolean;
  /**
   * Keys of the runs whose deleted lines are shown completely. The caller owns this set: after
   * `onExpand` it has to add the key and draw again.
   */
  expanded: ReadonlySet<string>;
  onExpand: (key: string) => void;
};

function marksFor(state: EditorState, { model, side, split, expanded, onExpand }: Drawing): Marks {
  const { doc } = state;
  const spoken = state.facet(language);
  const inText: Range<Decoration>[] = [];
  const inMargin: Range<GutterMarker>[] = [];
  for (const run of model.changes) {
    markLines(doc, run, side, inText, inMargin);
    const { start, count } = sideOf(run, side);
    if (split) {
      // The shorter side gets the difference. If 2 lines became 5, the original side needs 3 blank
      // rows and the modified side none.
      const missing = Math.max(run.modifiedCount, run.originalCount) - count;
      // Goes below the last line of the run on this side. For a run without lines here, that is
      // the line before its start.
      if (missing > 0) inText.push(new Blank(missing).after(doc, start + count - 1));
    } else if (run.originalCount) {
      const block = new DeletedBlock(run, expanded.has(run.key), spoken, () => onExpand(run.key));
      inText.push(block.after(doc, run.modifiedStart - 1));
    }
  }
  // `true` sorts the ranges. They were added run by run, with lines, words and zones mixed, while
  // a range set needs them in order of position.
  return { inText: Decoration.set(inText, true), inMargin: RangeSet.of(inMargin, true) };
}

/** Replaces the previous diff decorations. */
export const drawDiff = (view: EditorView, drawing: Drawing) =>
  view.dispatch({ effects: setMarks.of(marksFor(view.state, drawing)) });
