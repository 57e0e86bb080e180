/** What the editors of a workspace's code are made of. Only what is loaded with an editor may import it. */
import { codeFolding, foldGutter, foldKeymap, foldService } from "@codemirror/language";
import { EditorSelection, EditorState, type Extension } from "@codemirror/state";
import { EditorView, highlightSpecialChars, keymap, lineNumbers } from "@codemirror/view";
import { editorLook } from "../../files/editor-theme.ts";

const theme = EditorView.theme({
  "&": { fontSize: "13px" },
  ".cm-scroller": { lineHeight: "20px", letterSpacing: "0" },
  ".cm-gutters": { backgroundColor: "var(--surface)" },
  // Room for four digits.
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "calc(4ch + 16px)" },
  ".cm-content": { padding: "12px 0 16px" },
  ".cm-foldGutter .cm-gutterElement": { opacity: "0", cursor: "pointer", transition: "opacity var(--fast)" },
  ".cm-gutters:hover .cm-foldGutter .cm-gutterElement": { opacity: "1" },
});

/** A line folds over all that follow it further in. */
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
/** For an editor whose lines wrap: its rows line up with nothing beside them. */
export const foldingByIndent: Extension = [codeFolding(), foldGutter(), foldByIndent, keymap.of(foldKeymap)];

const numbers = lineNumbers({
  // What follows the last line's end is no line of the file.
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

/** The "\r" of a line from Windows takes no room; other characters that nobody sees are shown by a sign. */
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
  // A shared text counts every character, so no other line end may become one.
  EditorState.lineSeparator.of("\n"),
  theme,
  editorLook,
  numbers,
  // What is typed is saved already; the browser would save its page.
  keymap.of([{ key: "Mod-s", run: () => true }]),
  highlightSpecialChars({ render: (code, description, placeholder) => signFor(code, description ?? "", placeholder) }),
];
export const READ_ONLY: Extension = EditorState.readOnly.of(true);
