/** Shared extensions of the code editors. Import this module only from lazily loaded code. */
import { codeFolding, foldGutter, foldKeymap, foldService } from "@codemirror/language";
import { EditorSelection, EditorState, type Extension } from "@codemirror/state";
import { EditorView, highlightSpecialChars, keymap, lineNumbers } from "@codemirror/view";
import { editorLook } from "../../files/editor-theme.ts";

const theme = EditorView.theme({
  "&": { fontSize: "13px" },
  ".cm-scroller": { lineHeight: "20px", letterSpacing: "0" },
  ".cm-gutters": { backgroundColor: "var(--surface)" },
  // Width of four digits.
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "calc(4ch + 16px)" },
  ".cm-content": { padding: "12px 0 16px" },
  ".cm-foldGutter .cm-gutterElement": { opacity: "0", cursor: "pointer", transition: "opacity var(--fast)" },
  ".cm-gutters:hover .cm-foldGutter .cm-gutterElement": { opacity: "1" },
});

/** Folds a line together with all following lines that are indented further. */
const foldByIndent = foldService.of((state, from) => {
  const indentOf = (text: string) => (/\S/.test(text) ? text.search(/\S/) : null);
  const first = state.doc.lineAt(from);
  const own = indentOf(first.text);
  if (own === null) return null;
  let end = first.to;
  for (let number = first.number + 1; number <= state.doc.lines; number++) {
    const line = state.doc.line(number);
    const indent = indentOf(line.text);
    if (indent === null) continue;
    if (indent <= own) break;
    end = line.to;
  }
  return end > first.to ? { from: first.to, to: end } : null;
});
/** Only for editors with wrapped lines. In diffs, folding would misalign both sides. */
export const foldingByIndent: Extension = [codeFolding(), foldGutter(), foldByIndent, keymap.of(foldKeymap)];

const numbers = lineNumbers({
  // No number for the empty line after the last line break.
  formatNumber: (number, { doc }) => (number === doc.lines && doc.line(number).length === 0 ? "" : String(number)),
  domEventHandlers: {
    mousedown(view, { from, to }, event) {
      if ((event as MouseEvent).button !== 0) return false;
      view.dispatch({ selection: EditorSelection.range(from, Math.min(to + 1, view.state.doc.length)) });
      view.focus();
      return true;
    },
  },
});

/** Renders "\r" as nothing, and other invisible characters as a placeholder. */
function signFor(code: number, description: string, placeholder: string): HTMLElement {
  const sign = document.createElement("span");
  if (code === 13) return sign;
  sign.className = "cm-specialChar";
  sign.textContent = placeholder;
  sign.title = description;
  sign.setAttribute("aria-label", description);
  return sign;
}

export const codeEditor: Extension = [
  // Collaborative editing counts characters, so "\r
  // " must not be converted.
  EditorState.lineSeparator.of("\n"),
  theme,
  editorLook,
  numbers,
  // Blocks the browser's Save dialog. Edits are saved automatically.
  keymap.of([{ key: "Mod-s", run: () => true }]),
  highlightSpecialChars({ render: (code, description, placeholder) => signFor(code, description ?? "", placeholder) }),
];
export const READ_ONLY: Extension = EditorState.readOnly.of(true);
