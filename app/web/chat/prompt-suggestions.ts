/** Matches ready-made prompts with typed text. */
import { PROMPT_SUGGESTION_CATALOG, type PromptSuggestion } from "./prompt-catalog.ts";

export const MAX_SUGGESTIONS = 4;
const MIN_SUGGESTION_QUERY = 3;
const MAX_GHOST_CHARS = 48;

export type SuggestionQuery = { text: string; start: number; end: number };

/**
 * Returns the search text and its position. Returns null if the text has several lines, is too short or a command, or if the caret isn't at
 * its end.
 */
export function suggestionQuery(text: string, caret: number): SuggestionQuery | null {
  const query = text.trim();
  if (query.startsWith("/") || text.includes("\n") || query.length < MIN_SUGGESTION_QUERY) return null;
  const start = text.length - text.trimStart().length;
  const end = start + query.length;
  return caret < end ? null : { text: query, start, end };
}

const SUGGESTION_KIND_RANK = { prefix: 0, word: 1, keyword: 2 };
type SuggestionKind = keyof typeof SUGGESTION_KIND_RANK;
const alphanumericTokens = (text: string) => text.toLowerCase().match(/[a-z0-9]+/g) ?? [];

/** Returns how a prompt matches, best match first: at its start, at the start of a word, or by keyword. */
function matchPromptSuggestion({ prompt, keywords = [] }: PromptSuggestion, query: string): SuggestionKind | null {
  const [text, wanted] = [prompt.toLowerCase(), query.toLowerCase()];
  if (text.startsWith(wanted)) return "prefix";
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (/[\s"'(\-/]/.test(text[at - 1] as string)) return "word";
  }
  if (keywords.some((keyword) => keyword.toLowerCase().startsWith(wanted))) return "keyword";
  const words = alphanumericTokens([prompt, ...keywords].join(" "));
  const tokens = alphanumericTokens(query);
  return tokens.length && tokens.every((token) => words.some((word) => word.startsWith(token))) ? "keyword" : null;
}

export function matchCatalog(
  query: string,
  limit = MAX_SUGGESTIONS,
  catalog: readonly PromptSuggestion[] = PROMPT_SUGGESTION_CATALOG,
): (PromptSuggestion & { match: SuggestionKind })[] {
  const wanted = query.trim();
  if (wanted.length < MIN_SUGGESTION_QUERY) return [];
  return catalog
    .flatMap((suggestion) => {
      const match = matchPromptSuggestion(suggestion, wanted);
      return match ? [{ ...suggestion, match }] : [];
    })
    .sort((a, b) => SUGGESTION_KIND_RANK[a.match] - SUGGESTION_KIND_RANK[b.match])
    .slice(0, limit);
}

/** Returns the completion of the typed text, up to a word boundary. Returns "" if no prompt starts with the text. */
export function inlineCompletion(query: string): string {
  const [best] = matchCatalog(query, 1);
  if (best?.match !== "prefix") return "";
  const rest = best.prompt.slice(query.trim().length);
  if (rest.length <= MAX_GHOST_CHARS) return rest;
  const lastSpace = rest.slice(0, MAX_GHOST_CHARS).lastIndexOf(" ");
  if (lastSpace > 0) return rest.slice(0, lastSpace);
  const nextSpace = rest.indexOf(" ", MAX_GHOST_CHARS);
  return nextSpace < 0 ? rest : rest.slice(0, nextSpace);
}
