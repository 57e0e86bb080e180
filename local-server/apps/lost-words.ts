import * as Y from "yjs";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Whoever deletes, renames or replaces a file takes its text away with all words in it, also those that somebody else wrote there
 * and that never reached them. And of two files that were made under one name at once, the document keeps one. What is gone like
 * this, though nobody who knew it deleted it, is found here, so that it can be given back.
 */
type Lost = {
  file: string;
  text: string;
  /** The text without the words that nobody deleted. */
  known: string;
  /** The file that took this one's place under another name, unless it was changed since. */
  heir: string | undefined;
};
type Update = ReturnType<typeof Y.decodeUpdate>;

const isLetters = (struct: Y.Item | Y.GC | Y.Skip): struct is Y.Item =>
  struct instanceof Y.Item && struct.content instanceof Y.ContentString;
const fileOfLetters = (item: Y.Item) => (item.parent as Y.AbstractType<unknown>)._item;

/** Whether a change may have taken words away: a file is gone that was there, or words came for one that is. */
function mayLose(document: Y.Doc, update: Uint8Array, before: Iterable<Y.Text>): boolean {
  for (const text of before) if (text._item!.deleted) return true;
  return Y.decodeUpdate(update).structs.some((struct) => {
    if (!isLetters(struct) || struct.id.clock >= Y.getState(document.store, struct.id.client)) return false;
    const item = Y.getItem(document.store, struct.id);
    return !(item instanceof Y.Item) || fileOfLetters(item)?.deleted;
  });
}

/**
 * The files that lost words with the update, which came after `earlier`. Of a file that was gone before, only those words count
 * that its writer had seen, where `seen` tells them.
 */
function lostWith(update: Uint8Array, earlier: Uint8Array[], seen?: Map<number, number>): Lost[] {
  const document = documentOf(earlier, { gc: false });
  const before = Y.decodeStateVector(Y.encodeStateVector(document));
  const last = Y.decodeUpdate(update);
  const gone = new Map<Y.Item, { wasThere: boolean }>();
  document.once("afterTransaction", (transaction: Y.Transaction) => {
    Y.iterateDeletedStructs(transaction, transaction.deleteSet, (struct) => {
      if (!isLetters(struct)) return;
      const file = fileOfLetters(struct);
      if (file && lettersOf(struct).some(({ id }) => !Y.isDeleted(last.ds, id)))
        gone.set(file, { wasThere: Y.isDeleted(transaction.deleteSet, file.id) });
    });
  });
  Y.applyUpdate(document, update);
  if (!gone.size) return [];

  const all = [...earlier.map((step) => Y.decodeUpdate(step)), last];
  return [...gone].map(([item, { wasThere }]) => {
    const enders = all.filter(({ ds }) => Y.isDeleted(ds, item.id));
    const deleted = Y.mergeDeleteSets(all.filter((step) => !enders.includes(step)).map(({ ds }) => ds));
    const isNew = ({ client, clock }: Y.ID) => clock >= (before.get(client) ?? 0);
    const isSeen = (id: Y.ID) => wasThere || !seen || isNew(id) || id.clock < (seen.get(id.client) ?? 0);
    let [text, known] = ["", ""];
    for (let part = (item.content as Y.ContentType).type._start; part; part = part.right) {
      if (!isLetters(part)) continue;
      for (const { id, letter } of lettersOf(part)) {
        if (Y.isDeleted(deleted, id) || !isSeen(id)) continue;
        text += letter;
        if (wasThere ? Y.isDeleted(last.ds, id) : !isNew(id)) known += letter;
      }
    }
    const root = [...document.share].find(([, files]) => files === item.parent)![0];
    const heir = [...textsOf(document)].find(
      ([file, other]) => file.startsWith(`${root}/`) && other.toString() === known && enders.some((step) => brings(step, other)),
    );
    return { file: `${root}/${item.parentSub}`, text, known, heir: known ? heir?.[0] : undefined };
  });
}
const lettersOf = ({ id, content }: Y.Item) =>
  (content as Y.ContentString).str.split("").map((letter, at) => ({ letter, id: Y.createID(id.client, id.clock + at) }));
const brings = ({ structs }: Update, { _item }: Y.Text) =>
  structs.some(
    ({ id, length }) => id.client === _item!.id.client && id.clock <= _item!.id.clock && _item!.id.clock < id.clock + length,
  );

type Change = {
  update: Uint8Array;
  /** The texts that were there. */
  before: Iterable<Y.Text>;
  /** All that led to them. */
  earlier: () => Uint8Array[];
  seen?: () => Map<number, number>;
};
/**
 * Gives back what the document lost with a change, as a change that follows it: in the file that took the other's place, else under
 * its own name, or one like it where that is taken.
 */
export function giveBackLost(document: Y.Doc, { update, before, earlier, seen }: Change): Uint8Array | null {
  if (!mayLose(document, update, before)) return null;
  return changeOf(document, () => {
    for (const { file, text, known, heir } of lostWith(update, earlier(), seen?.())) {
      const place = heir ?? placeFor(file, text, known, document);
      if (place) writeFile(document, place, text);
    }
  });
}

/** A path's name and its ending. */
const PARTS = /^(.*?[^/])(\.[^./]*)?$/s;
/**
 * "utils.ts" becomes "utils-2.ts", or the next number that is free, or whose file was given back already and lacks only the last
 * words; null when one of these is the same file.
 */
function placeFor(file: string, text: string, known: string, document: Y.Doc): string | null {
  const texts = textsOf(document);
  for (let number = 1; ; number++) {
    const place = number === 1 ? file : file.replace(PARTS, `$1-${number}$2`);
    const there = texts.get(place)?.toString();
    if (there === undefined || (known && there === known)) return place;
    if (there === text) return null;
  }
}
