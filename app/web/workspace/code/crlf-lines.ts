/**
 * Support for files with "\r
 * " line endings. Collaborative editing counts characters, so the editor must keep each "\r". These extensions hide it: the cursor skips
 * it, it is deleted with its line, and new lines get one.
 */
import { indentService, language } from "@codemirror/language";
import {
  type ChangeSpec,
  countColumn,
  EditorSelection,
  EditorState,
  type Extension,
  RangeSetBuilder,
  type Text,
  Transaction,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { ySyncAnnotation } from "y-codemirror.next";

const CR = "\r";
const endsInCr = (text: string) => text.endsWith(CR);

/**
 * Returns the changes that make each touched line end with "\r
 * ".
 */
function repairs(doc: Text, from: number, to: number): ChangeSpec[] {
  const changes: ChangeSpec[] = [];
  const last = doc.lineAt(to).number;
  for (let number = doc.lineAt(from).number; number <= last; number++) {
    const line = doc.line(number);
    const endsHere = number < doc.lines;
    for (let at = line.text.indexOf(CR); at >= 0; at = line.text.indexOf(CR, at + 1)) {
      if (!endsHere || at < line.length - 1) changes.push({ from: line.from + at, to: line.from + at + 1 });
    }
    if (endsHere && !endsInCr(line.text)) changes.push({ from: line.to, insert: CR });
  }
  return changes;
}

/**
 * Enter replaces the white space before the cursor, which includes the "\r" of a line whose "
 * " stays. If "\r" was inserted again, "\r" and "
 * " would belong to different edits, and a concurrent edit could get between them.
 */
const keepPairs = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.docChanged || transaction.annotation(ySyncAnnotation)) return transaction;
  const { doc } = transaction.startState;
  const changes: ChangeSpec[] = [];
  const kept: number[] = [];
  transaction.changes.iterChanges((from, to, _from, end, insert) => {
    const isParted = to > from && doc.sliceString(to - 1, to + 1) === "\r\n";
    if (isParted) kept.push(end);
    changes.push({ from, to: isParted ? to - 1 : to, insert });
  });
  if (!kept.length) return transaction;
  const moved = (at: number) => at + kept.filter((end) => end < at).length;
  const { ranges, mainIndex } = transaction.newSelection;
  return {
    changes,
    selection: EditorSelection.create(
      ranges.map(({ anchor, head }) => EditorSelection.range(moved(anchor), moved(head))),
      mainIndex,
    ),
    effects: transaction.effects,
    scrollIntoView: transaction.scrollIntoView,
    userEvent: transaction.annotation(Transaction.userEvent),
  };
});

const keepEnds = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.docChanged || transaction.annotation(ySyncAnnotation)) return transaction;
  const changes: ChangeSpec[] = [];
  let done = -1;
  transaction.changes.iterChangedRanges((_fromA, _toA, from, to) => {
    const start = Math.max(from, done);
    if (start > to) return;
    changes.push(...repairs(transaction.newDoc, start, to));
    done = transaction.newDoc.lineAt(to).to + 1;
  });
  return changes.length ? [transaction, { changes, sequential: true }] : transaction;
});

const keepCursors = EditorState.transactionFilter.of((transaction) => {
  const { newDoc, newSelection } = transaction;
  const before = (at: number) => {
    const line = newDoc.lineAt(at);
    return at === line.to && line.number < newDoc.lines && endsInCr(line.text) ? at - 1 : at;
  };
  if (newSelection.ranges.every(({ anchor, head }) => before(anchor) === anchor && before(head) === head)) return transaction;
  const ranges = newSelection.ranges.map(({ anchor, head }) => EditorSelection.range(before(anchor), before(head)));
  return [transaction, { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true }];
});

const lineEnd = Decoration.mark({});
/**
 * Makes "\r
 * " atomic for cursor movement and deletion.
 */
const wholeEnds = ViewPlugin.fromClass(
  class {
    ends: DecorationSet;
    constructor(view: EditorView) {
      this.ends = this.find(view);
    }
    update(update: ViewUpdate) {
      if (update.docChanged || update.viewportChanged) this.ends = this.find(update.view);
    }
    find({ state, viewport }: EditorView) {
      const found = new RangeSetBuilder<Decoration>();
      for (let at = viewport.from; at <= viewport.to; ) {
        const line = state.doc.lineAt(at);
        if (endsInCr(line.text) && line.number < state.doc.lines) found.add(line.to - 1, line.to + 1, lineEnd);
        at = line.to + 1;
      }
      return found.finish();
    }
  },
  { provide: (plugin) => EditorView.atomicRanges.of((view) => view.plugin(plugin)?.ends ?? Decoration.none) },
);

/** Without a language mode, CodeMirror would count the "\r" of an empty line as indentation. */
const indentOfEmptyLines = indentService.of(({ state }, at) => {
  const { text } = state.doc.lineAt(at);
  if (state.facet(language) || /[^\s]/.test(text)) return undefined;
  return countColumn(text.replace(CR, ""), state.tabSize);
});

/**
 * Extensions for text with "\r
 * " line endings.
 */
export const windowsLines: Extension = [
  indentOfEmptyLines,
  // CodeMirror runs transaction filters from last to first.
  keepCursors,
  keepEnds,
  keepPairs,
  wholeEnds,
];
/**
 * Normalizes pasted line endings to "
 * ". In "\r
 * " text, the filters above add the "\r".
 */
export const pastedLines = EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, "\n"));
