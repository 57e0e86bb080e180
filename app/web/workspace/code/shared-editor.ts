/** The editor of a shared text. It is large, so it is fetched with the first file that is shown. */
import { Compartment, EditorSelection, EditorState, type Extension, type StateEffect } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { yCollab, ySyncAnnotation, yUndoManagerKeymap } from "y-codemirror.next";
import * as Y from "yjs";
import { fileId } from "../../../common/code-document.ts";
import { editorKeys } from "../../files/editor-theme.ts";
import { languageForFileName } from "../../files/languages.ts";
import { pastedLines, windowsLines } from "./crlf-lines.ts";
import { codeEditor, foldingByIndent, READ_ONLY } from "./editor-parts.ts";
import { hasRoom } from "./files.ts";

/** What an editor left of a text: the way back, the cursor, and where it was scrolled to. */
type Memory = { undo: Y.UndoManager; selection?: EditorSelection; scroll?: StateEffect<unknown> };
const memories = new WeakMap<Y.Text, Memory>();
function memoryOf(text: Y.Text): Memory {
  const memory = memories.get(text) ?? { undo: new Y.UndoManager(text) };
  memories.set(text, memory);
  return memory;
}

/** Where a place of one text is in another that differs from it in one stretch. */
function placesIn(before: string, after: string): (at: number) => number {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return (at) =>
    at <= start ? at : at >= before.length - end ? at + after.length - before.length : Math.min(at, after.length - end);
}

/** Where somebody put the cursor: each end behind a letter, which every document knows that has this code. */
type OwnPlace = { filename: string; ranges: [anchor: Y.RelativePosition, head: Y.RelativePosition][]; mainIndex: number };
function ownPlace({ text, filename }: Shown, { ranges, mainIndex }: EditorSelection): OwnPlace {
  const behind = (at: number) => Y.createRelativePositionFromTypeIndex(text, at, -1);
  return { filename, ranges: ranges.map(({ anchor, head }) => [behind(anchor), behind(head)]), mainIndex };
}
/** The place in this text, or null where one of its letters is missing. */
function findPlace({ text, filename }: Shown, place: OwnPlace | null): EditorSelection | null {
  if (!text.doc || place?.filename !== filename) return null;
  const ranges = [];
  for (const ends of place.ranges) {
    const [anchor, head] = ends.map((end) => Y.createAbsolutePositionFromRelativePosition(end, text.doc!));
    if (anchor?.type !== text || head?.type !== text) return null;
    ranges.push(EditorSelection.range(anchor.index, head.index));
  }
  return EditorSelection.create(ranges, place.mainIndex);
}

/** What no longer fits into the code isn't written: one edit that is too large would hold up all that follow it. */
const withinSize = (text: Y.Text) =>
  EditorState.transactionFilter.of((change) => {
    if (!change.docChanged || change.annotation(ySyncAnnotation) || !text.doc) return change;
    return hasRoom(text.doc, change.changes.newLength - change.changes.length) ? change : [];
  });

type Shown = { text: Y.Text; filename: string };
/** The ids of the files that were shown: a text that is gone can't be asked. */
const ids = new WeakMap<Y.Text, string>();
type Options = {
  parent: HTMLElement;
  /** Lines of one height, without folds: what stands beside them counts on it. */
  evenLines?: boolean;
  extensions?: Extension;
};
export type SharedEditor = ReturnType<typeof createSharedEditor>;

/** Shows one shared text at a time; what is typed goes into it, and what others write appears. */
export function createSharedEditor({ parent, evenLines = false, extensions = [] }: Options) {
  const view = new EditorView({ parent });
  const locked = new Compartment();
  const language = new Compartment();
  let shown: Shown | null = null;
  /** Stays while a text is shown that lacks what was typed there, such as the one that an agent is writing. */
  let own: OwnPlace | null = null;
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
    // The same file out of another document, or under another name: whoever reads or writes it stays where they are.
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
      // Without its colours a file can still be edited.
      (error) => console.error("The editor has no colours for this file:", error),
    );
  }

  return {
    view,
    /** Without a text it goes on showing the last one, which nobody can write in then. */
    show({ text, filename }: { text: Y.Text | null; filename: string }, readOnly: boolean) {
      if (text && (shown?.text !== text || shown.filename !== filename)) open({ text, filename }, readOnly);
      else view.dispatch({ effects: lock(readOnly || !text) });
    },
    /** The last text of a file that is gone. Whoever writes on in it wants it back: `onWrite` gets all that it holds then. */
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
              // The editor is still at work on the letter.
              if (docChanged) queueMicrotask(() => onWrite(state.sliceDoc()));
            }),
            extensions,
          ],
        }),
      );
      if (focused) view.focus();
      colour(filename, () => shown?.filename === filename);
    },
    /** Nobody can write in a file that the changes on show delete. */
    showNothing(filename: string) {
      keepPlace();
      shown = null;
      const label = EditorView.contentAttributes.of({ "aria-label": filename });
      view.setState(EditorState.create({ extensions: [codeEditor, READ_ONLY, language.of([]), label, extensions] }));
      colour(filename, () => shown === null);
    },
    /** What it shows, as it stands in the file. */
    content: () => view.state.sliceDoc(),
    close() {
      keepPlace();
      view.destroy();
    },
  };
}
