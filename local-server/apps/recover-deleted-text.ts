import * as Y from "yjs";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Restores text that was lost in concurrent edits. In Yjs, deleting, renaming or replacing a file removes its text, including text that
 * another person was writing at the same time. And if two files are created under the same name, Yjs keeps only one. This module finds text
 * that was lost although nobody who knew it deleted it.
 */
type Change = {
  update: Uint8Array;
  /** The `Y.Text` objects before the change. */
  before: Iterable<Y.Text>;
  /** Returns all updates before the change. */
  earlier: () => Uint8Array[];
  /** Returns the Yjs state that the change's author had seen, if not all. Text beyond it isn't attributed to them. */
  seen?: () => Map<number, number>;
};

type DeleteSet = ReturnType<typeof Y.createDeleteSet>;
/** What an update deletes, and the range of clocks that it adds for each client. */
type Step = { ds: DeleteSet; from: Map<number, number>; to: Map<number, number> };
const stepOf = (update: Uint8Array): Step => ({ ds: Y.decodeUpdate(update).ds, ...Y.parseUpdateMeta(update) });
const brings = ({ from, to }: Step, { client, clock }: Y.ID) =>
  clock >= (from.get(client) ?? Number.POSITIVE_INFINITY) && clock < to.get(client)!;

/** Consecutive characters with consecutive ids. */
type Stretch = { id: Y.ID; letters: string };
/** A file's characters in order, including deleted ones. */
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
/** For each client, the sorted clocks at which the fate of its characters may change. */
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
/** Splits the stretches at the borders, so that all characters of a stretch were added and deleted together. */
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
/** Finds the characters of `part` in `whole`, in order. */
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
/** The file that contains a Yjs item, or null. */
const fileAround = (struct: Y.Item | Y.GC) =>
  struct instanceof Y.Item ? (struct.parent as Y.AbstractType<unknown>)._item : null;

/**
 * Whether the change deletes a file with text that its author didn't know, or edits a deleted file. The document must still contain the
 * characters that were deleted last.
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
    // Characters that Yjs has garbage-collected were deleted earlier.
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
 * Finds the file that continues this one's text after it was renamed or restored, with the matching characters. Excludes files in `taken`,
 * so that two files with the same text get different successors.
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
    // Prefer a file of the same name in another folder.
    const isMoved = ({ _item }: Y.Text) => Number(lastPart(_item!.parentSub) === lastPart(file.parentSub));
    made.sort((one, other) => isMoved(other) - isMoved(one));
    const texts: Y.Text[] = successor ? [successor.text] : made;
    for (const text of texts) {
      const brought = partedAt(moment.borders, stretchesIn(text._item!)).filter(({ id }) => brings(ender, id));
      const pairs = pairUp(known, brought);
      const found = lengthOf(pairs.map(([letters]) => letters));
      // An earlier change may have restored only a part.
      const isSame = fileId(text) === idOf(file) || found * 2 >= lengthOf(known);
      const isIt = successor || (brought.length && found === lengthOf(brought) && isSame);
      if (!isIt) continue;
      successor = { text, pairs: [...(successor?.pairs ?? []), ...pairs] };
      break;
    }
    // One change may only have deleted the file, and a later one restored its text.
    if (successor) left = left.filter(({ id }) => !Y.isDeleted(ender.ds, id));
  }
  return successor;
}

/**
 * Finds the file under its current name after several renames. Matches the characters that are the same at the beginning and at the end.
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
/** The stretches between two positions. */
function between(stretches: Stretch[], from: number, to: number): Stretch[] {
  let at = 0;
  return stretches.flatMap((stretch) => {
    const [start, end] = [Math.max(from - at, 0), Math.min(to - at, stretch.letters.length)];
    at += stretch.letters.length;
    return start < end ? [partOf(stretch, start, end)] : [];
  });
}

/** Applies the edits made in a file to its successor. */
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

/** An update that only deletes these characters, so that they count as known from now on. */
function deletionOf(file: Y.Item, stretches: Stretch[]): Uint8Array {
  const ds = Y.createDeleteSet();
  const add = ({ client, clock }: Y.ID, len: number) => {
    if (!ds.clients.has(client)) ds.clients.set(client, []);
    ds.clients.get(client)!.push({ clock, len });
  };
  add(file.id, 1);
  for (const { id, letters } of stretches) add(id, letters.length);
  const snapshot = Y.encodeSnapshot(Y.createSnapshot(Y.mergeDeleteSets([ds]), new Map()));
  // Encode as an update: 0 structs, then the snapshot without its empty state vector at the end.
  return Uint8Array.of(0, ...snapshot.subarray(0, -1));
}

/** A change with the history before it. `died` contains everything that was deleted by applying it. */
type Moment = {
  last: Step;
  steps: Step[];
  died: DeleteSet;
  borders: Borders;
  isNew: (id: Y.ID) => boolean;
  isSeen: (id: Y.ID) => boolean;
};
/**
 * Finds edits in a deleted file that were unknown to the person who deleted it: added and removed characters, and all characters that were
 * `left` in the editor's text. Null if there are none.
 */
function unknownWork(file: Y.Item, stretches: Stretch[], { last, steps, died, isNew, isSeen }: Moment) {
  const wasThere = Y.isDeleted(died, file.id);
  const enders = (wasThere ? [last] : steps).filter(({ ds }) => Y.isDeleted(ds, file.id));
  const deleted = Y.mergeDeleteSets(steps.filter((step) => !enders.includes(step)).map(({ ds }) => ds));
  const stood = (id: Y.ID) => !isNew(id) && !Y.isDeleted(deleted, id);
  const isLast = (id: Y.ID) => Y.isDeleted(last.ds, id);

  // Either this change deleted the file, or this change edits a file that was already deleted.
  const isEnd = wasThere && enders.length > 0;
  const isTheirs = (id: Y.ID) => isNew(id) || (stood(id) && (wasThere || isSeen(id)));
  const isKnown = (id: Y.ID) => (isEnd ? !isNew(id) && isLast(id) : isTheirs(id) && enders.some(({ ds }) => Y.isDeleted(ds, id)));
  const isLeft = (id: Y.ID) => (isEnd ? stood(id) : isTheirs(id) && !isLast(id));
  // The author knew that the file was deleted, so the deletions aren't edits of single characters.
  const isAware = !wasThere && isLast(file.id);

  const isAdded = (id: Y.ID) => isLeft(id) && !isKnown(id);
  const isRemoved = (id: Y.ID) => !isAware && isKnown(id) && !isLeft(id);
  const left = stretches.filter(({ id }) => isLeft(id));
  const isAnything = stretches.some(({ id }) => isAdded(id) || isRemoved(id));
  if (!isAnything || (!wasThere && wasMadeAnew(file, left, last))) return null;
  return { isAdded, isRemoved, left, enders, isNewToAll: !stretches.some(({ id }) => isKnown(id)) };
}

/**
 * Restores text that was lost by a change, with another change after it: in the file that continues the text, otherwise in a file of the
 * old name, or of a similar one if that is taken. Returns the second change, or null.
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
      // Mark text that was deleted there as known: it has no copy, even if the same words were written again.
      handled.push(deletionOf(file, work.left));
    }
  });
  if (!change) return null;
  const kept = Y.mergeUpdates([change, ...handled]);
  Y.applyUpdate(document, kept);
  return kept;
}

/** Whether the step itself creates the file again with these characters, even if they were deleted later. */
function wasMadeAnew(file: Y.Item, stretches: Stretch[], step: Step): boolean {
  const files = file.parent as Y.Map<unknown>;
  for (let other = files._map.get(file.parentSub!) ?? null; other; other = other.left) {
    if (other === file || !(other.content instanceof Y.ContentType) || !brings(step, other.id)) continue;
    if (lengthOf(pairUp(stretchesIn(other), stretches).map(([found]) => found)) === lengthOf(stretches)) return true;
  }
  return false;
}

/** Splits a path into the name and the extension. */
const PARTS = /^(.*?[^/])(\.[^./]*)?$/s;
/** Creates the file again. If its name is taken, adds the next free number: "utils.ts" becomes "utils-2.ts". */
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
    // Keep the file's id, so that pending edits and open editors find it.
    return keepFileId(textsOf(document).get(free)!, idOf(ended));
  }
}
