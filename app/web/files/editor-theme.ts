/**
 * Theme and key bindings of all code editors. Import this file only from modules that are loaded with an editor, because it includes
 * CodeMirror.
 */
import { defaultKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, HighlightStyle, indentOnInput, indentUnit, syntaxHighlighting } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { EditorState, type Extension } from "@codemirror/state";
import { drawSelection, EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";

/**
 * Assigns CSS variables instead of fixed colours, so that a change of the variables recolours open
 * editors without rebuilding them. Lezer lets a tag without a rule use that of its parent: a line
 * comment takes the colour of `tags.comment`. The definition of a variable has a rule, but its
 * plain use has none and keeps the editor's `--ink`.
 */
export const colours = HighlightStyle.define([
  { tag: [tags.comment, tags.meta], color: "var(--ink-faint)" },
  { tag: [tags.keyword, tags.tagName, tags.heading, tags.bool, tags.null], color: "var(--code-word)" },
  { tag: [tags.string, tags.regexp, tags.attributeValue], color: "var(--code-text)" },
  { tag: [tags.propertyName, tags.attributeName, tags.definition(tags.variableName), tags.link], color: "var(--code-name)" },
  { tag: [tags.number, tags.typeName, tags.className, tags.standard(tags.variableName)], color: "var(--code-value)" },
  { tag: tags.strong, fontWeight: "600" },
  { tag: tags.emphasis, fontStyle: "italic" },
]);
/**
 * Rules here have to win against CodeMirror's base theme. The long selection selector repeats the
 * nesting that the base theme uses for a focused editor, because a shorter one would be less
 * specific and lose. `backgroundImage: "none"` removes the default gradient of the buttons, and
 * the wide right padding of the search panel leaves room for its close button.
 */
const theme = EditorView.theme({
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

/** Key bindings of all editors. The binding for the matching bracket is removed, because the side panel uses the same keys. */
export const editorKeys = [...searchKeymap, ...defaultKeymap.filter(({ key }) => key !== "Shift-Mod-\\"), indentWithTab];

/**
 * `tabSize` sets how wide a tab character appears, `indentUnit` what an indentation command
 * inserts, so the Tab key adds two spaces. `drawSelection` has to stay for the cursor and
 * selection rules of the theme, which style the elements it draws. The search panel opens above
 * the text, but its keys are in `editorKeys`, so an editor needs both exports.
 */
export const editorLook: Extension = [
  EditorState.tabSize.of(2),
  indentUnit.of("  "),
  drawSelection(),
  indentOnInput(),
  bracketMatching(),
  search({ top: true }),
  syntaxHighlighting(colours),
  theme,
];
