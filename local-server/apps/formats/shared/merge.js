/** Stands between two blocks; nobody can write it. */
const BREAK = "</>";
/** Of a text or of HTML: an element's tag is one, and so is a number like 3.50, and each sign between the words. */
export const wordsOf = (text) => text.match(/<(?:"[^"]*"|[^">])*>|&\w+;|[\p{L}\p{M}\p{N}]+(?:(?<=\p{N})[.,:]\p{N}+)*|./gsu) ?? [];
const isTag = (part) => part.startsWith("<");
const isWord = (part) => /^[\p{L}\p{M}\p{N}]/u.test(part ?? "");
const lettersOf = (word) => (isTag(word) || word.startsWith("&") ? [word] : [...word]);

/**
 * What two people made of the same blocks, each an HTML element as text, with the changes of both: by blocks, and where they wrote
 * in one block by words. What either of them wrote stays.
 */
export function merge(base, mine, theirs) {
  const settleBlocks = (...blocks) => blocksIn(weave(blocks.map(wordsIn), settleWords));
  return weave([base, mine, theirs], settleBlocks, (before, after) => landmarks(wordsIn(before), wordsIn(after)).length > 0);
}
/**
 * What the blocks are `now` without what once made `after` of `before`. A block in which others changed the same place since is left
 * as it is.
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
/** Deleted lines come back by themselves when somebody else wrote in them, maybe in the middle of a word. */
function areAgainIn(blocks, deleted) {
  const [there, words] = [blocks, deleted].map((list) => wordsIn(list).filter(isWord));
  return words.filter((word) => there.some((other) => other.startsWith(word))).length > words.length / 2;
}
const blocksIn = (words) => words.join("").split(BREAK).filter(Boolean).map(closed);
const wordsIn = (blocks) => wordsOf(blocks.join(BREAK));
/** One may have made it a heading, and the other parted it. */
const closed = (block) => block.replace(/^<(\w+)(.*)<\/\w+>$/s, "<$1$2</$1>");
/** Two corrections of one word or number stand side by side: mixed, they would say what nobody wrote. */
function settleWords(...parts) {
  const letters = parts.map((list) => list.flatMap(lettersOf));
  const [base, mine, theirs] = letters;
  const [own, other] = [changes(base, mine), changes(base, theirs)];
  // Whoever writes right before a word has begun another one.
  const areApart = (one, next) => one.to < next.from || next.to < one.from || (!one.to && !next.to);
  const isApart = own.every((one) => other.every((next) => areApart(one, next)));
  const isAddedTo = [own, other].some((edits) => edits.every(isInsertion)) && !/\p{N}/u.test(letters.flat().join(""));
  if (parts.flat().some(isTag) || (isApart && isAddedTo)) return weave(letters, keepBoth);
  return sideBySide(parts[2], parts[1]);
}
/** Only of two styles for the same text there can be but one. */
const keepBoth = (_base, mine, theirs) =>
  mine.length === 1 && theirs.length === 1 && isTag(mine[0]) && isTag(theirs[0]) ? mine : [...theirs, ...mine];
const sideBySide = (one, other) => [...one, ...(isWord(one.at(-1)) && isWord(other[0]) ? [" "] : []), ...other];

/**
 * Joins the changes of two lists. Where they meet, `settle` decides, also about what was put into a part that the other changed,
 * while its parts are known again.
 */
function weave(lists, settle, areKnown = () => false) {
  return join(lists, (before, own, other, ownPut, otherPut) => {
    if ((ownPut || otherPut) && areKnown(before, ownPut ? other : own)) return settle(before, own, other);
    if (ownPut) return sideBySide(other, ownPut);
    if (otherPut) return sideBySide(own, otherPut);
    return own.length && other.length ? settle(before, own, other) : [...own, ...other];
  });
}
/** Joins the changes of two lists. Where they meet, `settle` decides. It is told, too, what either of them only put there. */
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

/** What makes one list of the other: in place of `from` to `to` comes `put`. */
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
/** A single letter, a tag or an empty block is like any other. */
const isTelling = (part) => part.length > 1 && /(?:^|>)[^<&]|<img/.test(part);
/** Where the lists agree: the most parts in the same order of those that each has once, and that tell where they belong. */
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
  // As many blocks as before are most likely the same ones.
  const [breaks, others] = [old, put].map((list) => list.flatMap((part, place) => (part === BREAK ? [place] : [])));
  return breaks.length === others.length ? breaks.map((place, at) => [place, others[at]]) : [];
}

const LEVELS = [(text) => text.split(/(?=\n)/), wordsOf, (text) => text.split("")];
/** What makes one text of the other, letter by letter. */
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
/** Where carets stand after such changes: between the same letters. */
export const movedAlong = (carets, edits) =>
  carets.map((caret) =>
    edits
      .filter(({ from }) => from < caret)
      .reduce((place, { from, to, put }) => place + put.length - (Math.min(to, caret) - from), caret),
  );
