import * as Y from "yjs";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Deleting, renaming or replacing a file removes its text, even words that somebody else was just writing there without knowing
 * of it. And of two files that are made under one name at once, the document keeps only one. Words that were lost like this,
 * without anybody who knew them deleting them, are found here and given back.
 */
type Change = {
  update: Uint8Array;
  /** The texts that were there. */
  before: Iterable<Y.Text>;
  /** All that led to them. */
  earlier: () => Uint8Array[];
  /** How much of the code its writer had seen, if not all. The rest doesn't count as their text. */
  seen?: () => Map<number, number>;
};

type DeleteSet = ReturnType<typeof Y.createDeleteSet>;
/** What an update deletes, and which clocks of each writer it brings. */
type Step = { ds: DeleteSet; from: Map<number, number>; to: Map<number, number> };
const stepOf = (update: Uint8Array): Step => ({ ds: Y.decodeUpdate(update).ds, ...Y.parseUpdateMeta(update) });
const brings = ({ from, to }: Step, { client, clock }: Y.ID) =>
  clock >= (from.get(client) ?? Number.POSITIVE_INFINITY) && clock < to.get(client)!;

/** Letters that follow each other in the text and were written one after the other. */
type Stretch = { id: Y.ID; letters: string };
/** A text's letters in their order, also those that are deleted. */
function stretchesIn(file: Y.Item): Stretch[] {
  const stretches: Stretch[] = [];
  for (let part = (file.content as Y.ContentType).type._start; part; part = part.right)
    if (part.content instanceof Y.ContentString) stretches.push({ id: part.id, letters: part.content.str });
  return stretches;
}
const partOf = ({ id, letters }: Stretch, from: number, to: number): Stretch => ({
  id: Y.createID(id.client, id.clock + from),
  letters: letters.slice(from, to),
});
/** For each writer, the places in their letters where something changes, in order. */
type Borders = Map<number, number[]>;
function bordersOf(places: Iterable<[client: number, clock: number]>): Borders {
  const borders: Borders = new Map();
  for (const [client, clock] of places) {
    if (!borders.has(client)) borders.set(client, []);
    borders.get(client)!.push(clock);
  }
  for (const clocks of borders.values()) clocks.sort((one, other) => one - other);
  return borders;
}
function* endsOf({ clients }: DeleteSet): Iterable<[number, number]> {
  for (const [client, ranges] of clients)
    for (const { clock, len } of ranges) {
      yield [client, clock];
      yield [client, clock + len];
    }
}
/** Splits the stretches at the borders, so that all letters of a stretch had the same fate. */
function partedAt(borders: Borders, stretches: Stretch[]): Stretch[] {
  return stretches.flatMap((stretch) => {
    const { id, letters } = stretch;
    const clocks = borders.get(id.client) ?? [];
    let [next, end] = [0, clocks.length];
    while (next < end) {
      const middle = (next + end) >> 1;
      if (clocks[middle]! > id.clock) end = middle;
      else next = middle + 1;
    }
    const parts: Stretch[] = [];
    let from = 0;
    for (; next < clocks.length && clocks[next]! < id.clock + letters.length; next++) {
      const to = clocks[next]! - id.clock;
      if (to > from) parts.push(partOf(stretch, from, to));
      from = to;
    }
    parts.push(from ? partOf(stretch, from, letters.length) : stretch);
    return parts;
  });
}
const lettersOf = (stretches: Stretch[]) => stretches.map(({ letters }) => letters).join("");
const lengthOf = (stretches: Stretch[]) => stretches.reduce((sum, { letters }) => sum + letters.length, 0);

/** Stretches of a file, each with its copy in another file. */
type Pairs = [Stretch, Stretch][];
/** Finds the letters of `part`, in their order, among those of `whole`. */
function pairUp(whole: Stretch[], part: Stretch[]): Pairs {
  const pairs: Pairs = [];
  let [at, from] = [0, 0];
  for (const one of whole) {
    for (let start = 0; start < one.letters.length && at < part.length; ) {
      const other = part[at]!;
      const most = Math.min(one.letters.length - start, other.letters.length - from);
      let same = 0;
      while (same < most && one.letters[start + same] === other.letters[from + same]) same++;
      if (same) pairs.push([partOf(one, start, start + same), partOf(other, from, from + same)]);
      start += same || 1;
      from += same;
      if (from === other.letters.length) [at, from] = [at + 1, 0];
    }
  }
  return pairs;
}
/** The file that something in a text belongs to. */
const fileAround = (struct: Y.Item | Y.GC) =>
  struct instanceof Y.Item ? (struct.parent as Y.AbstractType<unknown>)._item : null;

/**
 * Whether the change removes a file in which others wrote something that its maker didn't know, or writes in a file that is gone.
 * The document still has the letters that it lost last.
 */
function concernsOthers(document: Y.Doc, update: Uint8Array, before: Iterable<Y.Text>): boolean {
  const { structs, ds } = Y.decodeUpdate(update);
  const isKnown = ({ id }: { id: Y.ID }) => Y.isDeleted(ds, id);
  const borders = bordersOf(endsOf(ds));
  for (const { _item: file } of before)
    if (file!.deleted && !(isKnown(file!) && partedAt(borders, stretchesIn(file!)).every(isKnown))) return true;
  const isGone = (client: number, clock: number) => {
    if (clock >= Y.getState(document.store, client)) return false;
    const struct = Y.getItem(document.store, Y.createID(client, clock)) as Y.Item | Y.GC;
    const file = fileAround(struct);
    // Letters that are no longer known were deleted before.
    return struct instanceof Y.GC || Boolean(file?.deleted && !(isKnown(file) && struct.content instanceof Y.ContentString));
  };
  return (
    structs.some(
      ({ id, ...struct }) => "content" in struct && struct.content instanceof Y.ContentString && isGone(id.client, id.clock),
    ) || [...ds.clients].some(([client, ranges]) => ranges.some(({ clock }) => isGone(client, clock)))
  );
}

type Successor = { text: Y.Text; pairs: Pairs };
const lastPart = (path: string | null) => path?.slice(path.lastIndexOf("/") + 1);
const idOf = (file: Y.Item) => fileId((file.content as Y.ContentType).type as Y.Text);
/**
 * The file in which this one's text goes on, renamed or given back, and which letters correspond. Never one of `taken`, so that
 * two files with the same text each get their own.
 */
function successorOf(
  document: Y.Doc,
  file: Y.Item,
  stretches: Stretch[],
  moment: Moment,
  enders: Step[],
  taken: Y.Text[],
): Successor | null {
  let successor = null as Successor | null;
  let left = stretches;
  for (const ender of enders) {
    const known = left.filter(({ id }) => Y.isDeleted(ender.ds, id));
    const made = [...textsOf(document).values()].filter(
      (text) => text.parent === file.parent && brings(ender, text._item!.id) && !taken.includes(text),
    );
    // Moved into another folder.
    const isMoved = ({ _item }: Y.Text) => Number(lastPart(_item!.parentSub) === lastPart(file.parentSub));
    made.sort((one, other) => isMoved(other) - isMoved(one));
    const texts: Y.Text[] = successor ? [successor.text] : made;
    for (const text of texts) {
      const brought = partedAt(moment.borders, stretchesIn(text._item!)).filter(({ id }) => brings(ender, id));
      const pairs = pairUp(known, brought);
      const found = lengthOf(pairs.map(([letters]) => letters));
      // An earlier change may have given back only a part.
      const isSame = fileId(text) === idOf(file) || found * 2 >= lengthOf(known);
      const isIt = successor || (brought.length && found === lengthOf(brought) && isSame);
      if (!isIt) continue;
      successor = { text, pairs: [...(successor?.pairs ?? []), ...pairs] };
      break;
    }
    // If one change only deleted the file, a later one may have given its letters back.
    if (successor) left = left.filter(({ id }) => !Y.isDeleted(ender.ds, id));
  }
  return successor;
}

/**
 * The file under its present name, after it was renamed more than once. The letters at its beginning and end that are the same
 * correspond.
 */
function presentOf(document: Y.Doc, file: Y.Item, stretches: Stretch[], enders: Step[]): Successor | null {
  const text = [...textsOf(document).values()].find((other) => other.parent === file.parent && fileId(other) === idOf(file));
  if (!text) return null;
  const known = stretches.filter(({ id }) => enders.some(({ ds }) => Y.isDeleted(ds, id)));
  const now: Stretch[] = [];
  for (let part = text._start; part; part = part.right)
    if (!part.deleted && part.content instanceof Y.ContentString) now.push({ id: part.id, letters: part.content.str });
  const [old, present] = [lettersOf(known), lettersOf(now)];
  const most = Math.min(old.length, present.length);
  let start = 0;
  while (start < most && old[start] === present[start]) start++;
  let end = 0;
  while (end < most - start && old[old.length - 1 - end] === present[present.length - 1 - end]) end++;
  const begin = (all: Stretch[]) => between(all, 0, start);
  const rest = (all: Stretch[], length: number) => between(all, length - end, length);
  return {
    text,
    pairs: [...pairUp(begin(known), begin(now)), ...pairUp(rest(known, old.length), rest(now, present.length))],
  };
}
/** The letters from one place to another. */
function between(stretches: Stretch[], from: number, to: number): Stretch[] {
  let at = 0;
  return stretches.flatMap((stretch) => {
    const [start, end] = [Math.max(from - at, 0), Math.min(to - at, stretch.letters.length)];
    at += stretch.letters.length;
    return start < end ? [partOf(stretch, start, end)] : [];
  });
}

/** Repeats in the successor what was done in the file. */
function followIn(
  { text, pairs }: Successor,
  stretches: Stretch[],
  isAdded: (id: Y.ID) => boolean,
  isRemoved: (id: Y.ID) => boolean,
) {
  const { store } = text.doc!;
  const indexAfter = ({ client, clock }: Y.ID) =>
    Y.createAbsolutePositionFromRelativePosition(new Y.RelativePosition(null, null, Y.createID(client, clock), -1), text.doc!)!
      .index;
  const keyOf = ({ client, clock }: Y.ID) => `${client}:${clock}`;
  const counterparts = new Map(pairs.map(([{ id }, counterpart]) => [keyOf(id), counterpart]));
  const borders = bordersOf(
    pairs.flatMap(([{ id, letters }]): [number, number][] => [
      [id.client, id.clock],
      [id.client, id.clock + letters.length],
    ]),
  );
  let [last, run]: [Y.ID | null, string] = [null, ""];
  const insert = () => {
    if (run) text.insert(last ? indexAfter(last) : 0, run);
    run = "";
  };
  for (const { id, letters } of partedAt(borders, stretches)) {
    if (isAdded(id)) run += letters;
    const counterpart = counterparts.get(keyOf(id));
    if (!counterpart) continue;
    insert();
    const { client, clock } = counterpart.id;
    const end = clock + counterpart.letters.length;
    last = Y.createID(client, end - 1);
    if (!isRemoved(id)) continue;
    for (let at = clock; at < end; ) {
      const first = Y.createID(client, at);
      const part = Y.getItem(store, first) as Y.Item;
      const length = Math.min(part.id.clock + part.length, end) - at;
      if (!part.deleted) text.delete(indexAfter(first) - 1, length);
      at += length;
    }
  }
  insert();
}

/** An update that only deletes these letters, so that they count as known from now on. */
function deletionOf(file: Y.Item, stretches: Stretch[]): Uint8Array {
  const ds = Y.createDeleteSet();
  const add = ({ client, clock }: Y.ID, len: number) => {
    if (!ds.clients.has(client)) ds.clients.set(client, []);
    ds.clients.get(client)!.push({ clock, len });
  };
  add(file.id, 1);
  for (const { id, letters } of stretches) add(id, letters.length);
  const snapshot = Y.encodeSnapshot(Y.createSnapshot(Y.mergeDeleteSets([ds]), new Map()));
  // No new parts; and a snapshot ends with what is known of each writer, which is nothing.
  return Uint8Array.of(0, ...snapshot.subarray(0, -1));
}

/** A change, all that was before it, and what went with it. */
type Moment = {
  last: Step;
  steps: Step[];
  died: DeleteSet;
  borders: Borders;
  isNew: (id: Y.ID) => boolean;
  isSeen: (id: Y.ID) => boolean;
};
/**
 * What somebody did in a file that is gone, unknown to those who removed it: letters added, letters removed, and all that are
 * `left` in that person's text. Null for nothing.
 */
function unknownWork(file: Y.Item, stretches: Stretch[], { last, steps, died, isNew, isSeen }: Moment) {
  const wasThere = Y.isDeleted(died, file.id);
  const enders = (wasThere ? [last] : steps).filter(({ ds }) => Y.isDeleted(ds, file.id));
  const deleted = Y.mergeDeleteSets(steps.filter((step) => !enders.includes(step)).map(({ ds }) => ds));
  const stood = (id: Y.ID) => !isNew(id) && !Y.isDeleted(deleted, id);
  const isLast = (id: Y.ID) => Y.isDeleted(last.ds, id);

  // Either the change itself removed the file, or it was made by somebody who wrote in it.
  const isEnd = wasThere && enders.length > 0;
  const isTheirs = (id: Y.ID) => isNew(id) || (stood(id) && (wasThere || isSeen(id)));
  const isKnown = (id: Y.ID) => (isEnd ? !isNew(id) && isLast(id) : isTheirs(id) && enders.some(({ ds }) => Y.isDeleted(ds, id)));
  const isLeft = (id: Y.ID) => (isEnd ? stood(id) : isTheirs(id) && !isLast(id));
  // Somebody who knew that the file was gone didn't remove single letters from it.
  const isAware = !wasThere && isLast(file.id);

  const isAdded = (id: Y.ID) => isLeft(id) && !isKnown(id);
  const isRemoved = (id: Y.ID) => !isAware && isKnown(id) && !isLeft(id);
  const left = stretches.filter(({ id }) => isLeft(id));
  const isAnything = stretches.some(({ id }) => isAdded(id) || isRemoved(id));
  if (!isAnything || (!wasThere && wasMadeAnew(file, left, last))) return null;
  return { isAdded, isRemoved, left, enders, isNewToAll: !stretches.some(({ id }) => isKnown(id)) };
}

/**
 * Gives back what the document lost with a change, by another change after it: in the file in which the text goes on, else in a
 * file of the old name, or of a similar one where that is taken.
 */
export function recoverDeletedText(document: Y.Doc, { update, before, earlier, seen }: Change): Uint8Array | null {
  if (!concernsOthers(document, update, before)) return null;
  const updates = earlier();
  const history = documentOf(updates, { gc: false });
  const state = Y.decodeStateVector(Y.encodeStateVector(history));
  const known = seen?.();
  const steps = updates.map(stepOf);
  const last = stepOf(update);
  const all = [...steps, last];
  const states = [state, known ?? [], ...all.flatMap(({ from, to }) => [from, to])];
  const moment: Moment = {
    last,
    steps,
    died: Y.createDeleteSet(),
    borders: bordersOf([...all.flatMap(({ ds }) => [...endsOf(ds)]), ...states.flatMap((clocks) => [...clocks])]),
    isNew: ({ client, clock }) => clock >= (state.get(client) ?? 0),
    isSeen: ({ client, clock }) => !known || clock < (known.get(client) ?? 0),
  };
  const files = new Set<Y.Item>();
  history.once("afterTransaction", (transaction: Y.Transaction) => {
    moment.died = transaction.deleteSet;
    for (const ds of [transaction.deleteSet, last.ds])
      Y.iterateDeletedStructs(transaction, ds, (struct) => {
        const file = fileAround(struct);
        if (file?.deleted) files.add(file);
      });
  });
  Y.applyUpdate(history, update);

  const handled: Uint8Array[] = [];
  const taken: Y.Text[] = [];
  const change = changeOf(history, () => {
    for (const file of files) {
      const stretches = partedAt(moment.borders, stretchesIn(file));
      const work = unknownWork(file, stretches, moment);
      if (!work) continue;
      const successor =
        (work.isNewToAll ? null : successorOf(history, file, stretches, moment, work.enders, taken)) ??
        presentOf(history, file, stretches, work.enders);
      if (successor) {
        followIn(successor, stretches, work.isAdded, work.isRemoved);
        taken.push(successor.text);
      } else if (work.left.some(({ id }) => work.isAdded(id))) placeText(history, file, lettersOf(work.left));
      // What was deleted there before has no copy, even where the same words were written again.
      handled.push(deletionOf(file, work.left));
    }
  });
  if (!change) return null;
  const kept = Y.mergeUpdates([change, ...handled]);
  Y.applyUpdate(document, kept);
  return kept;
}

/** Whether the step itself makes the file again with these letters, whatever became of them there. */
function wasMadeAnew(file: Y.Item, stretches: Stretch[], step: Step): boolean {
  const files = file.parent as Y.Map<unknown>;
  for (let other = files._map.get(file.parentSub!) ?? null; other; other = other.left) {
    if (other === file || !(other.content instanceof Y.ContentType) || !brings(step, other.id)) continue;
    if (lengthOf(pairUp(stretchesIn(other), stretches).map(([found]) => found)) === lengthOf(stretches)) return true;
  }
  return false;
}

/** A path's name and its ending. */
const PARTS = /^(.*?[^/])(\.[^./]*)?$/s;
/** Makes the file again: "utils.ts" becomes "utils-2.ts" where that is taken, or the next number that is free. */
function placeText(document: Y.Doc, ended: Y.Item, text: string) {
  const { parent, parentSub } = ended;
  const root = [...document.share].find(([, files]) => files === parent)![0];
  const file = `${root}/${parentSub}`;
  const texts = textsOf(document);
  for (let number = 1; ; number++) {
    const free = number === 1 ? file : file.replace(PARTS, `$1-${number}$2`);
    const there = texts.get(free);
    if (there?.toString() === text) return;
    if (there) continue;
    writeFile(document, free, text);
    // It goes on as the same file: what is still on its way to that one, and whoever writes in it, find it.
    return keepFileId(textsOf(document).get(free)!, idOf(ended));
  }
}
