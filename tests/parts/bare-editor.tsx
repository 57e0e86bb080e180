/** Only the code editor, over the whole page, with a text that isn't shared. */
import { history } from "@codemirror/commands";
import { javascript } from "@codemirror/lang-javascript";
import { EditorView, lineNumbers } from "@codemirror/view";
import { editorLook } from "../../app/web/files/editor-theme.ts";

Object.assign(globalThis, {
  // Each call appends another editor, and `doc` is only its initial text.
  showBareEditor(doc: string) {
    const parent = document.body.appendChild(document.createElement("div"));
    // A right inset of 60% leaves the editor the left 40% of the window, above the rest of the
    // page because of the z-index.
    parent.style.cssText = "position: fixed; inset: 0 60% 0 0; z-index: 9999; background: white";
    const label = EditorView.contentAttributes.of({ "aria-label": "Bare editor" });
    new EditorView({
      parent,
      doc,
      extensions: [editorLook, lineNumbers(), history(), EditorView.lineWrapping, javascript(), label],
    });
  },
});
