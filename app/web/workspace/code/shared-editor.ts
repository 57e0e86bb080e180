/** Collaborative text editor. Loaded lazily because of its size. */
import { Compartment, EditorSelection, EditorState, type Extension, type StateEffect } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { yCollab, ySyncAnnotation, yUndoManagerKeymap } from "y-codemirror.next";
import * as Y from "yjs";
import { fileId } from "../../../common/code-document.ts";
import { editorKeys } from "../../files/editor-theme.ts";
import { languageForFileName } from "../../files/languages.ts";
import { changedRange } from "../../foundation/changed-range.ts";
import { pastedLines, windowsLines } from "./crlf-lines.ts";
import { codeEditor, foldingByIndent, READ_ONLY } from "./editor-parts.ts";
import { hasRoom } from "./files.ts";

/** Editor state of a text: undo history, cursor and scroll position. */
type EditorMemory = { undo: Y.UndoManager; selection?: EditorSelection; scroll?: StateEffect<unknown> };
const memories = new WeakMap<Y.Text, EditorMemory>();
function memoryOf(text: Y.Text): EditorMemory {
  const memory = memories.get(text) ?? { undo: new Y.UndoManager(text) };
  memories.set(text, memory);
  return memory;
}

/** Maps positions from one text to another one that differs in one range. */
function placesIn(before: string, after: string): (at: number) => number {
  const { start, end, newEnd } = changedRange(before, after);
  return (at) => (at <= start ? at : at >= end ? at + newEnd - end : Math.min(at, newEnd));
}

/** Cursor position of the person, relative to the character before it. Valid in every document that contains this character. */
type CursorPosition = { filename: string; ranges: [anchor: Y.RelativePosition, head: Y.RelativePosition][]; mainIndex: number };
function ownPlace({ text, filename }: Shown, { ranges, mainIndex }: EditorSelection): CursorPosition {
  const behind = (at: number) => Y.createRelativePositionFromTypeIndex(text, at, -1);
  return { filename, ranges: ranges.map(({ anchor, head }) => [behind(anchor), behind(head)]), mainIndex };
}
/** Returns the position in this text. Returns null if one of the characters is missing. */
function findPlace({ text, filename }: Shown, place: CursorPosition | null): EditorSelection | null {
  if (!text.doc || place?.filename !== filename) return null;
  const ranges = [];
  for (const ends of place.ranges) {
    const [anchor, head] = ends.map((end) => Y.createAbsolutePositionFromRelativePosition(end, text.doc!));
    if (anchor?.type !== text || head?.type !== text) return null;
    ranges.push(EditorSelection.range(anchor.index, head.index));
  }
  return EditorSelection.create(ranges, place.mainIndex);
}

/** Blocks edits that exceed the size limit: the server would refuse them and all edits that depend on them. */
const withinSize = (text: Y.Text) =>
  EditorState.transactionFilter.of((change) => {
    if (!change.docChanged || change.annotation(ySyncAnnotation) || !text.doc) return change;
    return hasRoom(text.doc, change.changes.newLength - change.changes.length) ? change : [];
  });

type Shown = { text: Y.Text; filename: string };
/** Ids of the shown files. After a file was deleted, its text no longer has the id. */
const ids = new WeakMap<Y.Text, string>();
type Options = {
  parent: HTMLElement;
  /** Same height for all lines, without wrapping or folding. Needed for the alignment with a second editor. */
  evenLines?: boolean;
  extensions?: Extension;
};
export type SharedEditor = ReturnType<typeof createSharedEditor>;

/** Editor for one shared text at a time. */
export function createSharedEditor({ parent, evenLines = false, extensions = [] }: Options) {
  const view = new EditorView({ parent });
  const locked = new Compartment();
  const language = new Compartment();
  let shown: Shown | null = null;
  /**
   * The person's last cursor position. Stored while a version is shown that doesn't contain it, such as the text that an agent is writing.
   */
  let own: CursorPosition | null = null;
  let wasPlaced = false;
  const placing = EditorView.updateListener.of(({ selectionSet }) => {
    wasPlaced ||= selectionSet;
  });
  const lock = (readOnly: boolean) => locked.reconfigure(readOnly ? READ_ONLY : []);

  function keepPlace() {
    if (!shown) return;
    const { selection } = view.state;
    Object.assign(memoryOf(shown.text), { selection, scroll: view.scrollSnapshot() });
    if (wasPlaced) own = ownPlace(shown, selection);
    wasPlaced = false;
  }
  function open(next: Shown, readOnly: boolean) {
    keepPlace();
    const { text, filename } = next;
    const doc = text.toString();
    const memory = memoryOf(text);
    const last = view.state.sliceDoc();
    // The same file from another document or under a new name: cursor and scroll position stay.
    ids.set(text, fileId(text));
    const isSame = shown && (shown.filename === filename || ids.get(shown.text) === ids.get(text));
    const moved = isSame ? placesIn(last, doc) : null;
    const place = moved ? { selection: view.state.selection, scroll: view.scrollSnapshot() } : memory;
    const clip = (at: number) => Math.min(moved ? moved(at) : at, doc.length);
    const ranges = place.selection?.ranges.map(({ anchor, head }) => EditorSelection.range(clip(anchor), clip(head)));
    const selection = findPlace(next, own) ?? (ranges && EditorSelection.create(ranges, place.selection!.mainIndex));
    const focused = view.hasFocus;
    view.setState(
      EditorState.create({
        doc,
        selection,
        extensions: [
          codeEditor,
          locked.of(readOnly ? READ_ONLY : []),
          evenLines ? [] : [EditorView.lineWrapping, foldingByIndent],
          pastedLines,
          /\r\n/.test(doc) ? windowsLines : [],
          language.of([]),
          withinSize(text),
          yCollab(text, null, { undoManager: memory.undo }),
          keymap.of([...yUndoManagerKeymap, ...editorKeys]),
          EditorView.contentAttributes.of({ "aria-label": filename }),
          placing,
          extensions,
        ],
      }),
    );
    if (place.scroll) view.dispatch({ effects: place.scroll });
    if (focused) view.focus();
    shown = next;
    colour(filename, () => shown?.text === text);
  }

  function colour(filename: string, isStillShown: () => boolean) {
    languageForFileName(filename)?.then(
      (loaded) => isStillShown() && view.dispatch({ effects: language.reconfigure(loaded) }),
      // Continue without syntax highlighting.
      (error) => console.error("Failed to load the syntax highlighting:", error),
    );
  }

  return {
    view,
    /** With `text: null`, the last text stays visible and becomes read-only. */
    show({ text, filename }: { text: Y.Text | null; filename: string }, readOnly: boolean) {
      if (text && (shown?.text !== text || shown.filename !== filename)) open({ text, filename }, readOnly);
      else view.dispatch({ effects: lock(readOnly || !text) });
    },
    /** Shows the last text of a deleted file. When the person types in it, `onWrite` gets the whole text, to restore the file. */
    showEnded(filename: string, onWrite: (content: string) => void) {
      const { selection } = view.state;
      const [doc, focused] = [view.state.sliceDoc(), view.hasFocus];
      view.setState(
        EditorState.create({
          doc,
          selection,
          extensions: [
            codeEditor,
            evenLines ? [] : [EditorView.lineWrapping, foldingByIndent],
            pastedLines,
            /\r\n/.test(doc) ? windowsLines : [],
            locked.of([]),
            language.of([]),
            keymap.of(editorKeys),
            EditorView.contentAttributes.of({ "aria-label": filename }),
            EditorView.updateListener.of(({ docChanged, state }) => {
              // Deferred: CodeMirror doesn't allow changes during an update.
              if (docChanged) queueMicrotask(() => onWrite(state.sliceDoc()));
            }),
            extensions,
          ],
        }),
      );
      if (focused) view.focus();
      colour(filename, () => shown?.filename === filename);
    },
    /** Shows an empty read-only editor, for a file that the shown changes delete. */
    showNothing(filename: string) {
      keepPlace();
      shown = null;
      const label = EditorView.contentAttributes.of({ "aria-label": filename });
      view.setState(EditorState.create({ extensions: [codeEditor, READ_ONLY, language.of([]), label, extensions] }));
      colour(filename, () => shown === null);
    },
    /** The shown text, with its original line endings. */
    content: () => view.state.sliceDoc(),
    close() {
      keepPlace();
      view.destroy();
    },
  };
}
