/** Syntax highlighting. Each grammar is loaded when the first code block in its language is shown. */

import type { LanguageFn } from "highlight.js";
import highlighter from "highlight.js/lib/core";

type Grammar = () => Promise<{ default: LanguageFn }>;
const GRAMMARS: Record<string, Grammar> = {
  javascript: () => import("highlight.js/lib/languages/javascript"),
  typescript: () => import("highlight.js/lib/languages/typescript"),
  json: () => import("highlight.js/lib/languages/json"),
  xml: () => import("highlight.js/lib/languages/xml"),
  css: () => import("highlight.js/lib/languages/css"),
  python: () => import("highlight.js/lib/languages/python"),
  yaml: () => import("highlight.js/lib/languages/yaml"),
  markdown: () => import("highlight.js/lib/languages/markdown"),
  graphql: () => import("highlight.js/lib/languages/graphql"),
  sql: () => import("highlight.js/lib/languages/sql"),
  bash: () => import("highlight.js/lib/languages/bash"),
  diff: () => import("highlight.js/lib/languages/diff"),
  ini: () => import("highlight.js/lib/languages/ini"),
  hcl: () => import("./hcl-grammar.ts"),
};

/** Grammars of each language, main grammar first. */
const LANGUAGES: Record<string, readonly string[]> = {
  javascript: ["javascript", "xml"],
  typescript: ["typescript", "xml"],
  jsx: ["javascript", "xml"],
  tsx: ["typescript", "xml"],
  json: ["json"],
  jsonc: ["json"],
  html: ["xml", "css", "javascript"],
  css: ["css"],
  python: ["python"],
  yaml: ["yaml"],
  markdown: ["markdown"],
  graphql: ["graphql"],
  sql: ["sql"],
  bash: ["bash"],
  shell: ["bash"],
  diff: ["diff"],
  hcl: ["hcl"],
  toml: ["ini"],
};
const ALIASES: Record<string, string> = {
  js: "javascript",
  cjs: "javascript",
  mjs: "javascript",
  ts: "typescript",
  cts: "typescript",
  mts: "typescript",
  sh: "bash",
  zsh: "bash",
  yml: "yaml",
  py: "python",
  md: "markdown",
  gql: "graphql",
};
/** Maximum number of characters. Longer code isn't highlighted, because that would block the page. */
const MAX_LENGTH = 200_000;

/** Returns the main name of a language. Returns null if it isn't supported. */
export const knownLanguage = (language: string): string | null => {
  const name = ALIASES[language] ?? language;
  return Object.hasOwn(LANGUAGES, name) ? name : null;
};

const isLoaded = (language: string) => LANGUAGES[language]!.every((grammar) => highlighter.getLanguage(grammar));

/**
 * Returns the code as escaped HTML. Returns null if the code is too long or its grammar isn't loaded. `language` is a result of
 * `knownLanguage`.
 */
export function highlightNow(code: string, language: string): string | null {
  if (code.length > MAX_LENGTH || !isLoaded(language)) return null;
  return highlighter.highlight(code, { language: LANGUAGES[language]![0]!, ignoreIllegals: true }).value;
}

/** Loads the grammars of a supported language. */
export async function loadGrammars(language: string): Promise<void> {
  const missing = LANGUAGES[language]!.filter((grammar) => !highlighter.getLanguage(grammar));
  await Promise.all(missing.map(async (grammar) => highlighter.registerLanguage(grammar, (await GRAMMARS[grammar]!()).default)));
}
