/** Separates blocks. Can't occur in their text. */
const BREAK = "</>";
/** Splits text or HTML into words. A tag, a number such as 3.50 and each punctuation character is one word. */
export const wordsOf = (text) => text.match(/<(?:"[^"]*"|[^">])*>|&\w+;|[\p{L}\p{M}\p{N}]+(?:(?<=\p{N})[.,:]\p{N}+)*|./gsu) ?? [];
const isTag = (part) => part.startsWith("<");
const isWord = (part) => /^[\p{L}\p{M}\p{N}]/u.test(part ?? "");
const lettersOf = (word) => (isTag(word) || word.startsWith("&") ? [word] : [...word]);

/**
 * Three-way merge of blocks, each an HTML element as a string. Merges by blocks and, where both people changed the same block, by words. No
 * written text is lost.
 */
export function merge(base, mine, theirs) {
  const settleBlocks = (...blocks) => blocksIn(weave(blocks.map(wordsIn), settleWords));
  return weave([base, mine, theirs], settleBlocks, (before, after) => landmarks(wordsIn(before), wordsIn(after)).length > 0);
}
/**
 * Undoes the change from `before` to `after` in the current blocks `now`. Leaves a block unchanged if other people have changed the same
 * part since.
 */
export function unmake(before, after, now) {
  return join([after, before, now], (there, back, since) => {
    if (!there.length && !areAgainIn(since, back)) return [...since, ...back];
    let isLeft = false;
    const words = join([there, back, since].map(wordsIn), () => {
      isLeft = true;
      return [];
    });
    return isLeft ? since : blocksIn(words);
  });
}
/** Whether deleted lines have already been restored by a merge, because another person had edited them, possibly within a word. */
function areAgainIn(blocks, deleted) {
  const [there, words] = [blocks, deleted].map((list) => wordsIn(list).filter(isWord));
  return words.filter((word) => there.some((other) => other.startsWith(word))).length > words.length / 2;
}
const blocksIn = (words) => words.join("").split(BREAK).filter(Boolean).map(closed);
const wordsIn = (blocks) => wordsOf(blocks.join(BREAK));
/** Repairs the end tag, for example if one person turned a block into a heading and the other split it. */
const closed = (block) => block.replace(/^<(\w+)(.*)<\/\w+>$/s, "<$1$2</$1>");
/**
 * Merges two changes of the same words. If both changed the same word or number, keeps both versions side by side: a mixture would say
 * something that nobody wrote.
 */
function settleWords(...parts) {
  const letters = parts.map((list) => list.flatMap(lettersOf));
  const [base, mine, theirs] = letters;
  const [own, other] = [changes(base, mine), changes(base, theirs)];
  // An insertion directly before a word begins a new word.
  const areApart = (one, next) => one.to < next.from || next.to < one.from || (!one.to && !next.to);
  const isApart = own.every((one) => other.every((next) => areApart(one, next)));
  const isAddedTo = [own, other].some((edits) => edits.every(isInsertion)) && !/\p{N}/u.test(letters.flat().join(""));
  if (parts.flat().some(isTag) || (isApart && isAddedTo)) return weave(letters, keepBoth);
  return sideBySide(parts[2], parts[1]);
}
/** Keeps both insertions. Only of two tags for the same text, one must be dropped. */
const keepBoth = (_base, mine, theirs) =>
  mine.length === 1 && theirs.length === 1 && isTag(mine[0]) && isTag(theirs[0]) ? mine : [...theirs, ...mine];
const sideBySide = (one, other) => [...one, ...(isWord(one.at(-1)) && isWord(other[0]) ? [" "] : []), ...other];

/**
 * Merges the changes of two lists. `settle` resolves conflicts. It is also called for an insertion into a part that the other person
 * changed, as long as the part is recognizable (`areKnown`).
 */
function weave(lists, settle, areKnown = () => false) {
  return join(lists, (before, own, other, ownPut, otherPut) => {
    if ((ownPut || otherPut) && areKnown(before, ownPut ? other : own)) return settle(before, own, other);
    if (ownPut) return sideBySide(other, ownPut);
    if (otherPut) return sideBySide(own, otherPut);
    return own.length && other.length ? settle(before, own, other) : [...own, ...other];
  });
}
/**
 * Merges the changes of two lists. `settle` resolves conflicts. It also gets the inserted items of each side that only inserted something.
 */
function join([base, mine, theirs], settle) {
  const sides = [changes(base, mine), changes(base, theirs)];
  const woven = [];
  let done = 0;
  for (;;) {
    const [first] = sides.flatMap(([next]) => next ?? []).sort((one, other) => one.from - other.from || one.to - other.to);
    if (!first) return [...woven, base.slice(done)].flat();
    const { from } = first;
    let { to } = first;
    const meets = (next) => next && (next.from < to || (next.from === from && next.to === to));
    const met = [[], []];
    while (sides.some(([next]) => meets(next)))
      for (const [side, edits] of sides.entries())
        while (meets(edits[0])) {
          to = Math.max(to, edits[0].to);
          met[side].push(edits.shift());
        }
    woven.push(base.slice(done, from));
    const [own, other] = met.map((edits) => withChanges(base, edits, from, to));
    const puts = met.map((edits) => edits.every(isInsertion) && edits.flatMap(({ put }) => put));
    if (!met[0].length || String(own) === String(other)) woven.push(other);
    else if (!met[1].length) woven.push(own);
    else woven.push(settle(base.slice(from, to), own, other, ...puts));
    done = to;
  }
}
const isInsertion = ({ from, to }) => from === to;
function withChanges(base, edits, from, to) {
  const parts = [];
  for (const edit of edits) {
    parts.push(base.slice(from, edit.from), edit.put);
    from = edit.to;
  }
  return [...parts, base.slice(from, to)].flat();
}

/** Diff of two lists: replaces the items `from` to `to` with `put`. */
export function changes(before, after, offset = 0) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const [old, put] = [before, after].map((list) => list.slice(start, list.length - end));
  if (!old.length && !put.length) return [];
  const from = offset + start;
  const marks = landmarks(old, put);
  if (!marks.length) {
    if (old.length !== put.length) return [{ from, to: from + old.length, put }];
    return put.flatMap((part, at) => (part === old[at] ? [] : { from: from + at, to: from + at + 1, put: [part] }));
  }
  let [oldAt, putAt] = [0, 0];
  return [...marks, [old.length, put.length]].flatMap(([oldMark, putMark]) => {
    const between = changes(old.slice(oldAt, oldMark), put.slice(putAt, putMark), from + oldAt);
    [oldAt, putAt] = [oldMark + 1, putMark + 1];
    return between;
  });
}
/** Whether a part is distinctive enough to align the lists. Single characters, tags and empty blocks aren't. */
const isTelling = (part) => part.length > 1 && /(?:^|>)[^<&]|<img/.test(part);
/** Aligns two lists: the longest common sequence of distinctive parts that occur once in each. */
function landmarks(old, put) {
  const [inOld, inPut] = [old, put].map((list) => {
    const places = new Map();
    for (const [place, part] of list.entries()) places.set(part, places.has(part) ? -1 : place);
    return places;
  });
  const ends = [];
  for (const [part, place] of inOld) {
    const other = inPut.get(part) ?? -1;
    if (place < 0 || other < 0 || !isTelling(part)) continue;
    const last = ends.findLastIndex(({ pair }) => pair[1] < other);
    ends[last + 1] = { pair: [place, other], previous: ends[last] };
  }
  const found = [];
  for (let end = ends.at(-1); end; end = end.previous) found.unshift(end.pair);
  if (found.length) return found;
  // With the same number of blocks, align them by position.
  const [breaks, others] = [old, put].map((list) => list.flatMap((part, place) => (part === BREAK ? [place] : [])));
  return breaks.length === others.length ? breaks.map((place, at) => [place, others[at]]) : [];
}

const LEVELS = [(text) => text.split(/(?=\n)/), wordsOf, (text) => text.split("")];
/** Diff of two texts by characters. */
export function changedLetters(before, after, [partsOf, ...finer] = LEVELS, offset = 0) {
  const old = partsOf(before);
  let [start, done] = [offset, 0];
  return changes(old, partsOf(after)).flatMap(({ from, to, put }) => {
    start += old.slice(done, from).join("").length;
    done = from;
    const [gone, added] = [old.slice(from, to).join(""), put.join("")];
    return finer.length ? changedLetters(gone, added, finer, start) : { from: start, to: start + gone.length, put: added };
  });
}
/** The positions of carets after the changes. */
export const movedAlong = (carets, edits) =>
  carets.map((caret) =>
    edits
      .filter(({ from }) => from < caret)
      .reduce((place, { from, to, put }) => place + put.length - (Math.min(to, caret) - from), caret),
  );
