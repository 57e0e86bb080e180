/*
 * Turns code samples into highlighted HTML, using the highlighter's core build with just the
 * languages registered here; plain text goes around the highlighter.
 */
import highlighter from "highlight.js/lib/core";
import bash from "highlight.js/lib/languages/bash";
import javascript from "highlight.js/lib/languages/javascript";
import json from "highlight.js/lib/languages/json";
import powershell from "highlight.js/lib/languages/powershell";
import python from "highlight.js/lib/languages/python";
import { html, Markup } from "./html.ts";

/**
 * The keys are both the names registered below and the members of CodeLanguage, so adding a
 * grammar here is enough to make it usable.
 */
const GRAMMARS = { bash, javascript, json, powershell, python };
export type CodeLanguage = keyof typeof GRAMMARS | "text";
// Runs on import, before `coloured` can be called; highlight.js throws for a language it doesn't
// know.
for (const [name, grammar] of Object.entries(GRAMMARS)) highlighter.registerLanguage(name, grammar);

/** Syntax highlighting at build time, so that pages need no script for it. */
export const coloured = (language: CodeLanguage, code: string) =>
  language === "text" ? html`${code}` : new Markup(highlighter.highlight(code, { language }).value);

/** A code block with a caption. */
export const codeBlock = (language: CodeLanguage, code: string, name = "") =>
  html`<figure class="code">${name && html`<figcaption>${name}</figcaption>`}<pre tabindex="0"><code>${coloured(language, code)}</code></pre></figure>`;
