/** Fuzzy search in names, and highlighting of the matched characters. */

export type FuzzyMatch = {
  score: number;
  /** Indexes of the matched characters in the text. */
  indices: number[];
};

/**
 * Scores how well the text contains the query's characters in order. Returns null if it doesn't. Word starts and consecutive characters
 * score highest.
 */
export function fuzzyScore(text: string, query: string): FuzzyMatch | null {
  const [label, wanted] = [text.toLowerCase(), query.toLowerCase()];
  const indices: number[] = [];
  let [score, run, previous] = [0, 0, -2];
  for (const character of wanted.split("")) {
    const at = label.indexOf(character, Math.max(0, previous + 1));
    if (at < 0) return null;
    run = at === previous + 1 ? run + 1 : 0;
    score += run ? 5 + run : 1;
    if (at === 0 || /[\s\-_/]/.test(label.charAt(at - 1))) score += 10;
    indices.push(at);
    previous = at;
  }
  return { score: score - (indices[0] ?? 0), indices };
}

/** Returns the items whose names match, best first. An empty query returns all items in their order. */
export function matching<Item>(items: readonly Item[], nameOf: (item: Item) => string, query: string) {
  return items
    .flatMap((item) => {
      const match = fuzzyScore(nameOf(item), query);
      return match ? [{ item, ...match }] : [];
    })
    .sort((a, b) => (query ? b.score - a.score : 0));
}

export type TextRun = { text: string; marked: boolean };

/** Splits a text into runs and marks the characters at the given indexes. */
export function highlightMatches(text: string, indices: readonly number[]): TextRun[] {
  const places = new Set(indices);
  const runs: TextRun[] = [];
  for (let at = 0; at < text.length; at++) {
    const marked = places.has(at);
    const last = runs.at(-1);
    if (last?.marked === marked) last.text += text.charAt(at);
    else runs.push({ text: text.charAt(at), marked });
  }
  return runs;
}

/** Splits a text into runs and marks each occurrence of the query, ignoring case. */
export function splitHighlightMatches(text: string, query: string): TextRun[] {
  const wanted = query.trim();
  if (!wanted) return [{ text, marked: false }];
  const pattern = new RegExp(`(${wanted.replace(/[.*+?^${}()|[\]\\]/g, "\\$&")})`, "gi");
  return text
    .split(pattern)
    .map((part, index) => ({ text: part, marked: index % 2 === 1 }))
    .filter((run) => run.text);
}
