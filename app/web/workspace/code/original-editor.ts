/*
 * Shows one file at a time in an editor that the person can't change. Another file name replaces
 * the whole editor state, while new text under the same name only replaces the document. Syntax
 * highlighting is loaded separately and put into a compartment once it arrives.
 */
import { Compartment, EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { languageForFileName } from "../../files/languages.ts";
import { codeEditor, READ_ONLY } from "./editor-parts.ts";

/** Read-only editor for the original side of a diff. */
export function createOriginalEditor(parent: HTMLElement, extensions: Extension) {
  const view = new EditorView({ parent });
  const language = new Compartment();
  let file: string | null = null;
  return {
    view,
    show(text: string, filename: string) {
      if (filename === file) {
        // Equal text causes no transaction. Read-only mode blocks typing, but not changes
        // dispatched by code.
        if (view.state.sliceDoc() !== text) view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text } });
        return;
      }
      file = filename;
      const label = EditorView.contentAttributes.of({ "aria-label": `${filename}, as accepted` });
      view.setState(
        EditorState.create({
          doc: text,
          extensions: [codeEditor, READ_ONLY, EditorView.editable.of(false), label, language.of([]), extensions],
        }),
      );
      // A language that finishes loading after another file was shown is dropped, so it can't
      // highlight the wrong file.
      languageForFileName(filename)?.then(
        (loaded) => filename === file && view.dispatch({ effects: language.reconfigure(loaded) }),
        // Continue without syntax highlighting.
        (error) => console.error("Failed to load the syntax highlighting:", error),
      );
    },
    close: () => view.destroy(),
  };
}
