/** The code editor itself. It is large, so `code-editor.tsx` fetches it with the first file that is shown. */
import { defaultKeymap, history, historyField, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, HighlightStyle, indentOnInput, indentUnit, syntaxHighlighting } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { Compartment, EditorState, type Extension } from "@codemirror/state";
import { drawSelection, EditorView, highlightSpecialChars, keymap, lineNumbers } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { languageForFileName } from "./languages.ts";
import { keepLineEnds, lineEndOf } from "./line-ends.ts";
import { baseName } from "./open-files.ts";

const colours = HighlightStyle.define([
  { tag: [tags.comment, tags.meta], color: "var(--ink-faint)" },
  { tag: [tags.keyword, tags.tagName, tags.heading, tags.bool, tags.null], color: "var(--code-word)" },
  { tag: [tags.string, tags.regexp, tags.attributeValue], color: "var(--code-text)" },
  { tag: [tags.propertyName, tags.attributeName, tags.definition(tags.variableName), tags.link], color: "var(--code-name)" },
  { tag: [tags.number, tags.typeName, tags.className, tags.standard(tags.variableName)], color: "var(--code-value)" },
  { tag: tags.strong, fontWeight: "600" },
  { tag: tags.emphasis, fontStyle: "italic" },
]);
const look = EditorView.theme({
  "&": { height: "100%", fontSize: "12.5px", color: "var(--ink)", backgroundColor: "transparent" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "var(--font-mono)", lineHeight: "19px", fontVariantLigatures: "none" },
  ".cm-gutters": { color: "var(--ink-faint)", backgroundColor: "var(--ground)", border: "none" },
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "4ch", padding: "0 10px 0 6px" },
  ".cm-cursor": { borderLeftColor: "var(--ink)" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground": {
    backgroundColor: "color-mix(in oklab, var(--live) 26%, transparent)",
  },
  ".cm-matchingBracket, &.cm-focused .cm-matchingBracket": { backgroundColor: "var(--tint)" },
  ".cm-panels": { color: "var(--ink)", backgroundColor: "var(--sunken)", borderColor: "var(--line)" },
  ".cm-panel.cm-search": { padding: "6px 28px 6px 8px", fontFamily: "var(--font-sans)" },
  ".cm-panel.cm-search label": { display: "inline-flex", alignItems: "center", gap: "4px", fontSize: "12px" },
  ".cm-panel.cm-search [name=close]": { top: "6px", right: "8px", fontSize: "18px" },
  ".cm-textfield, .cm-button": {
    height: "26px",
    padding: "0 8px",
    fontSize: "12px",
    border: "1px solid var(--line-strong)",
    borderRadius: "6px",
    color: "var(--ink)",
    backgroundColor: "var(--surface)",
    backgroundImage: "none",
  },
  ".cm-button:active": { backgroundImage: "none", backgroundColor: "var(--tint)" },
  ".cm-searchMatch": { backgroundColor: "var(--warn-tint)" },
  ".cm-searchMatch-selected": { backgroundColor: "color-mix(in oklab, var(--warn) 40%, transparent)" },
});

/** What could be undone when a file's editor was last closed. */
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
  /** The text with the line ends of its file. */
  let current = text;
  let lineEnd = lineEndOf(text);
  const extensions: Extension = [
    EditorState.tabSize.of(2),
    indentUnit.of("  "),
    lineNumbers(),
    highlightSpecialChars(),
    history(),
    drawSelection(),
    indentOnInput(),
    bracketMatching(),
    search({ top: true }),
    syntaxHighlighting(colours),
    look,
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
      ...searchKeymap,
      ...historyKeymap,
      ...defaultKeymap,
      indentWithTab,
    ]),
    EditorView.contentAttributes.of({ "aria-label": path }),
    EditorView.updateListener.of((update) => {
      if (!update.docChanged) return;
      current = keepLineEnds(current, update.state.sliceDoc(), lineEnd);
      onChange(current);
    }),
  ];
  const fresh = EditorState.create({ doc: text, extensions });
  const kept = memory.get(path) as { doc?: string } | undefined;
  const state = kept?.doc === fresh.sliceDoc() ? EditorState.fromJSON(kept, { extensions }, { history: historyField }) : fresh;

  const view = new EditorView({ parent, state });
  languageForFileName(baseName(path))?.then(
    (loaded) => view.dispatch({ effects: language.reconfigure(loaded) }),
    // Without its colours a file can still be edited.
    (error) => console.error("The editor has no colours for this file:", error),
  );
  return {
    /** Takes a text from outside. Only what differs is replaced, so that the cursor stays where it is. */
    setText(text: string) {
      if (text === current) return;
      current = text;
      lineEnd = lineEndOf(text);
      const { state } = view;
      const next = state.toText(text);
      const [old, wanted] = [state.doc.toString(), next.toString()];
      const shorter = Math.min(old.length, wanted.length);
      let start = 0;
      while (start < shorter && old[start] === wanted[start]) start++;
      let end = 0;
      while (end < shorter - start && old.at(-1 - end) === wanted.at(-1 - end)) end++;
      view.dispatch({ changes: { from: start, to: old.length - end, insert: next.slice(start, wanted.length - end) } });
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
