/** Normalizes text for searching: lower case, without accents. */
const plain = (text: string) => text.normalize("NFKD").replace(/\p{M}/gu, "").toLowerCase();

/** The items whose text contains `words`, with the position of the match. */
export function findMatches<Item>(items: readonly Item[], textOf: (item: Item) => string, words: string) {
  const wanted = plain(words);
  return items.flatMap((item) => {
    const text = textOf(item);
    const place = plain(text).indexOf(wanted);
    if (place < 0) return [];
    let at = 0;
    for (let passed = 0; passed < place; at++) passed += plain(text[at]!).length;
    return [{ item, text, at }];
  });
}
