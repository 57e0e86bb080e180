import * as Y from "yjs";
import { fileId } from "../../app/common/shared-code.ts";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Whoever deletes, renames or replaces a file takes its text away, also what somebody else wrote there meanwhile, on a copy that
 * had not heard of it. And of two files that were made under one name at once, the document keeps one. What is gone like this,
 * though nobody who knew it deleted it, is found here and given back.
 */
type Change = {
  update: Uint8Array;
  /** The texts that were there. */
  before: Iterable<Y.Text>;
  /** All that led to them. */
  earlier: () => Uint8Array[];
  /** How much its writer knew, where that wasn't all: what they had not seen is no part of their text. */
  seen?: () => Map<number, number>;
};

type DeleteSet = ReturnType<typeof Y.createDeleteSet>;
/** What an update deletes, and which clocks of each writer it brings. */
type Step = { ds: DeleteSet; from: Map<number, number>; to: Map<number, number> };
const stepOf = (update: Uint8Array): Step => ({ ds: Y.decodeUpdate(update).ds, ...Y.parseUpdateMeta(update) });
const brings = ({ from, to }: Step, { client, clock }: Y.ID) =>
  clock >= (from.get(client) ?? Number.POSITIVE_INFINITY) && clock < to.get(client)!;

type Letter = { id: Y.ID; letter: string };
/** A text's letters in their order, also those that are deleted. */
function lettersIn(file: Y.Item): Letter[] {
  const letters: Letter[] = [];
  for (let part = (file.content as Y.ContentType).type._start; part; part = part.right)
    if (part.content instanceof Y.ContentString)
      for (const [at, letter] of part.content.str.split("").entries())
        letters.push({ letter, id: Y.createID(part.id.client, part.id.clock + at) });
  return letters;
}
/** The file that something in a text belongs to. */
const fileAround = (struct: Y.Item | Y.GC) =>
  struct instanceof Y.Item ? (struct.parent as Y.AbstractType<unknown>)._item : null;

/**
 * Whether others did something in a file that the change took away, unknown to its maker, or the change does something in one that
 * is gone. The document keeps the letters that it lost last.
 */
function concernsOthers(document: Y.Doc, update: Uint8Array, before: Iterable<Y.Text>): boolean {
  const { structs, ds } = Y.decodeUpdate(update);
  const isKnown = ({ id }: { id: Y.ID }) => Y.isDeleted(ds, id);
  for (const { _item: file } of before) if (file!.deleted && !(isKnown(file!) && lettersIn(file!).every(isKnown))) return true;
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

type Heir = { text: Y.Text; letters: Map<Letter, Letter> };
const lastPart = (path: string | null) => path?.slice(path.lastIndexOf("/") + 1);
/**
 * The file that went on with this one's text under another name, and which of its letters stand for which. None of `taken`: of two
 * files that read the same, each has its own.
 */
function heirOf(document: Y.Doc, file: Y.Item, letters: Letter[], enders: Step[], taken: Y.Text[]): Heir | null {
  let heir = null as Heir | null;
  let left = letters;
  for (const ender of enders) {
    const known = left.filter(({ id }) => Y.isDeleted(ender.ds, id));
    left = left.filter(({ id }) => !Y.isDeleted(ender.ds, id));
    const made = [...textsOf(document).values()].filter(
      (text) => text.parent === file.parent && brings(ender, text._item!.id) && !taken.includes(text),
    );
    // Moved into another folder.
    const isMoved = ({ _item }: Y.Text) => Number(lastPart(_item!.parentSub) === lastPart(file.parentSub));
    made.sort((one, other) => isMoved(other) - isMoved(one));
    const texts: Y.Text[] = heir ? [heir.text] : made;
    for (const text of texts) {
      const brought = lettersIn(text._item!).filter(({ id }) => brings(ender, id));
      const pairs: [Letter, Letter][] = [];
      for (const letter of known)
        if (letter.letter === brought[pairs.length]?.letter) pairs.push([letter, brought[pairs.length]!]);
      // What was given back there before needn't be all.
      const isIt = heir || (brought.length && pairs.length === brought.length && pairs.length * 2 >= known.length);
      if (!isIt) continue;
      heir = { text, letters: new Map([...(heir?.letters ?? []), ...pairs]) };
      break;
    }
  }
  return heir;
}

/** The file as it is called now, after more than one new name: what both begin and end with stands for the same. */
function presentOf(document: Y.Doc, file: Y.Item, letters: Letter[], enders: Step[]): Heir | null {
  const id = fileId((file.content as Y.ContentType).type as Y.Text);
  const text = [...textsOf(document).values()].find((other) => other.parent === file.parent && fileId(other) === id);
  if (!text) return null;
  const known = letters.filter((letter) => enders.some(({ ds }) => Y.isDeleted(ds, letter.id)));
  const now = lettersIn(text._item!).filter((letter) => !Y.getItem(document.store, letter.id).deleted);
  const pairs = new Map<Letter, Letter>();
  let start = 0;
  for (; start < known.length && known[start]!.letter === now[start]?.letter; start++) pairs.set(known[start]!, now[start]!);
  for (let end = 1; end <= Math.min(known.length, now.length) - start && known.at(-end)!.letter === now.at(-end)!.letter; end++)
    pairs.set(known.at(-end)!, now.at(-end)!);
  return { text, letters: pairs };
}

/** Does in the heir what was done in the file. */
function followIn({ text, letters: heirs }: Heir, letters: Letter[], isAdded: Set<Letter>, isRemoved: Set<Letter>) {
  const indexAfter = ({ id }: Letter) =>
    Y.createAbsolutePositionFromRelativePosition(new Y.RelativePosition(null, null, id, -1), text.doc!)!.index;
  let [last, run]: [Letter | null, string] = [null, ""];
  const insert = () => {
    if (run) text.insert(last ? indexAfter(last) : 0, run);
    run = "";
  };
  for (const letter of letters) {
    if (isAdded.has(letter)) run += letter.letter;
    const heir = heirs.get(letter);
    if (!heir) continue;
    insert();
    last = heir;
    const isThere = !Y.getItem(text.doc!.store, heir.id).deleted;
    if (isRemoved.has(letter) && isThere) text.delete(indexAfter(heir) - 1, 1);
  }
  insert();
}

/** An update that only deletes these: whoever has it knows them. */
function deletionOf(ids: Y.ID[]): Uint8Array {
  const ds = Y.createDeleteSet();
  for (const { client, clock } of ids) {
    if (!ds.clients.has(client)) ds.clients.set(client, []);
    ds.clients.get(client)!.push({ clock, len: 1 });
  }
  const snapshot = Y.encodeSnapshot(Y.createSnapshot(Y.mergeDeleteSets([ds]), new Map()));
  // No new parts; and a snapshot ends with what is known of each writer, which is nothing.
  return Uint8Array.of(0, ...snapshot.subarray(0, -1));
}

/** A change, all that was before it, and what went with it. */
type Moment = { last: Step; steps: Step[]; died: DeleteSet; isNew: (id: Y.ID) => boolean; isSeen: (id: Y.ID) => boolean };
/**
 * What was done in a file that is gone, unknown to those who ended it: letters that came, letters that went, and all that are
 * `left` in the text of whoever did it. Null for nothing.
 */
function unknownWork(file: Y.Item, letters: Letter[], { last, steps, died, isNew, isSeen }: Moment) {
  const wasThere = Y.isDeleted(died, file.id);
  const enders = (wasThere ? [last] : steps).filter(({ ds }) => Y.isDeleted(ds, file.id));
  const deleted = Y.mergeDeleteSets(steps.filter((step) => !enders.includes(step)).map(({ ds }) => ds));
  const stood = (id: Y.ID) => !isNew(id) && !Y.isDeleted(deleted, id);
  const isLast = (id: Y.ID) => Y.isDeleted(last.ds, id);

  // The change itself ended the file, or it comes from somebody who wrote in it.
  const isEnd = wasThere && enders.length > 0;
  const isTheirs = (id: Y.ID) => isNew(id) || (stood(id) && (wasThere || isSeen(id)));
  const isKnown = (id: Y.ID) => (isEnd ? !isNew(id) && isLast(id) : isTheirs(id) && enders.some(({ ds }) => Y.isDeleted(ds, id)));
  const isLeft = (id: Y.ID) => (isEnd ? stood(id) : isTheirs(id) && !isLast(id));
  // Who knew that the file was gone took no single letters out.
  const isAware = !wasThere && isLast(file.id);

  const left = letters.filter(({ id }) => isLeft(id));
  const added = new Set(left.filter(({ id }) => !isKnown(id)));
  const removed = new Set(letters.filter(({ id }) => !isAware && isKnown(id) && !isLeft(id)));
  if ((!added.size && !removed.size) || (!wasThere && wasMadeAnew(file, left, last))) return null;
  return { added, removed, left, enders, isNewToAll: !letters.some(({ id }) => isKnown(id)) };
}

/**
 * Gives back what the document lost with a change, as a change that follows it: in the file that took the other's place, else under
 * its own name, or one like it where that is taken.
 */
export function giveBackLost(document: Y.Doc, { update, before, earlier, seen }: Change): Uint8Array | null {
  if (!concernsOthers(document, update, before)) return null;
  const updates = earlier();
  const history = documentOf(updates, { gc: false });
  const state = Y.decodeStateVector(Y.encodeStateVector(history));
  const known = seen?.();
  const moment: Moment = {
    last: stepOf(update),
    steps: updates.map(stepOf),
    died: Y.createDeleteSet(),
    isNew: ({ client, clock }) => clock >= (state.get(client) ?? 0),
    isSeen: ({ client, clock }) => !known || clock < (known.get(client) ?? 0),
  };
  const files = new Set<Y.Item>();
  history.once("afterTransaction", (transaction: Y.Transaction) => {
    moment.died = transaction.deleteSet;
    for (const ds of [transaction.deleteSet, moment.last.ds])
      Y.iterateDeletedStructs(transaction, ds, (struct) => {
        const file = fileAround(struct);
        if (file?.deleted) files.add(file);
      });
  });
  Y.applyUpdate(history, update);

  const handled: Y.ID[] = [];
  const taken: Y.Text[] = [];
  const change = changeOf(history, () => {
    for (const file of files) {
      const letters = lettersIn(file);
      const work = unknownWork(file, letters, moment);
      if (!work) continue;
      const heir =
        (work.isNewToAll ? null : heirOf(history, file, letters, work.enders, taken)) ??
        presentOf(history, file, letters, work.enders);
      if (heir) {
        followIn(heir, letters, work.added, work.removed);
        taken.push(heir.text);
      } else if (work.added.size) placeText(history, file, work.left.map(({ letter }) => letter).join(""));
      handled.push(file.id, ...letters.map(({ id }) => id));
    }
  });
  if (!change) return null;
  const kept = Y.mergeUpdates([change, deletionOf(handled)]);
  Y.applyUpdate(document, kept);
  return kept;
}

/** Whether the step itself makes the file again with these letters, whatever became of them there. */
function wasMadeAnew(file: Y.Item, letters: Letter[], step: Step): boolean {
  const files = file.parent as Y.Map<unknown>;
  for (let other = files._map.get(file.parentSub!) ?? null; other; other = other.left) {
    if (other === file || !(other.content instanceof Y.ContentType) || !brings(step, other.id)) continue;
    let found = 0;
    for (const { letter } of lettersIn(other)) if (letter === letters[found]?.letter) found++;
    if (found === letters.length) return true;
  }
  return false;
}

/** A path's name and its ending. */
const PARTS = /^(.*?[^/])(\.[^./]*)?$/s;
/** Makes the file again: "utils.ts" becomes "utils-2.ts" where that is taken, or the next number that is free. */
function placeText(document: Y.Doc, { parent, parentSub }: Y.Item, text: string) {
  const root = [...document.share].find(([, files]) => files === parent)![0];
  const file = `${root}/${parentSub}`;
  const texts = textsOf(document);
  for (let number = 1; ; number++) {
    const free = number === 1 ? file : file.replace(PARTS, `$1-${number}$2`);
    const there = texts.get(free);
    if (there?.toString() === text) return;
    if (!there) return writeFile(document, free, text);
  }
}
