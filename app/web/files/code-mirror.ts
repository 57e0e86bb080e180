/** The code editor. Its code is large, so `code-editor.tsx` loads it when the first file is opened. */
import { history, historyField, historyKeymap } from "@codemirror/commands";
import { Compartment, EditorState, type Extension } from "@codemirror/state";
import { EditorView, highlightSpecialChars, keymap, lineNumbers } from "@codemirror/view";
import { baseName } from "../engine/paths.ts";
import { changedRange } from "../foundation/changed-range.ts";
import { editorKeys, editorLook } from "./editor-theme.ts";
import { languageForFileName } from "./languages.ts";
import { lineEndOf, restoreLineEndings } from "./line-endings.ts";

/** Undo history of closed editors, by path. */
export type EditorMemory = Map<string, unknown>;
type Options = {
  parent: HTMLElement;
  path: string;
  text: string;
  memory: EditorMemory;
  onChange: (text: string) => void;
  onSave: () => void;
};

export function createEditor({ parent, path, text, memory, onChange, onSave }: Options) {
  const language = new Compartment();
  /** Text with the file's original line endings. */
  let current = text;
  let lineEnd = lineEndOf(text);
  const extensions: Extension = [
    editorLook,
    lineNumbers(),
    highlightSpecialChars(),
    history(),
    language.of([]),
    keymap.of([
      {
        key: "Mod-s",
        preventDefault: true,
        run: () => {
          onSave();
          return true;
        },
      },
      ...historyKeymap,
      ...editorKeys,
    ]),
    EditorView.contentAttributes.of({ "aria-label": path }),
    EditorView.updateListener.of((update) => {
      if (!update.docChanged) return;
      current = restoreLineEndings(current, update.state.sliceDoc(), lineEnd);
      onChange(current);
    }),
  ];
  const fresh = EditorState.create({ doc: text, extensions });
  const kept = memory.get(path) as { doc?: string } | undefined;
  const state = kept?.doc === fresh.sliceDoc() ? EditorState.fromJSON(kept, { extensions }, { history: historyField }) : fresh;

  const view = new EditorView({ parent, state });
  languageForFileName(baseName(path))?.then(
    (loaded) => view.dispatch({ effects: language.reconfigure(loaded) }),
    // Ignore errors: the file can be edited without syntax highlighting.
    (error) => console.error("Failed to load syntax highlighting:", error),
  );
  return {
    /** Replaces the text after an external change. Only the differing part is replaced, which preserves the cursor position. */
    setText(text: string) {
      if (text === current) return;
      current = text;
      lineEnd = lineEndOf(text);
      const { state } = view;
      const next = state.toText(text);
      const { start, end, newEnd } = changedRange(state.doc.toString(), next.toString());
      view.dispatch({ changes: { from: start, to: end, insert: next.slice(start, newEnd) } });
    },
    reveal(line: number) {
      const { from } = view.state.doc.line(Math.min(Math.max(1, line), view.state.doc.lines));
      view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: "center" }) });
      view.focus();
    },
    close() {
      memory.set(path, view.state.toJSON({ history: historyField }));
      view.destroy();
    },
  };
}
