import { diff } from "@codemirror/merge";
import * as Y from "yjs";
import { COMPARE_LIMITS, changedLines } from "../../app/common/changed-lines.ts";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Restores text that was lost in concurrent edits. In Yjs, deleting, renaming or replacing a file removes its text, including text that
 * another person was writing at the same time. And if two files are created under the same name, Yjs keeps only one.
 *
 * A renamed file is a copy of the old one. Yjs gives each character an id, which tells the copied characters from those that were added or
 * deleted beside them. So edits of the old file are repeated at the same place in the copy.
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

/** What an update adds and deletes. */
type Step = Pick<ReturnType<typeof Y.decodeUpdate>, "structs" | "ds">;
/** Ids of files and characters. */
type IdSet = Step["ds"];
/** Consecutive characters of a file that were added and deleted together. */
type Run = { id: Y.ID; text: string };
type Test = (run: Run) => boolean;

/** Characters that this module writes have Yjs client ids from here on. All other client ids are smaller. */
const RECOVERY_CLIENTS = 2 ** 50;

const isIn = (ids: IdSet, { id }: { id: Y.ID }) => Y.isDeleted(ids, id);
const idsOf = (runs: Run[]): IdSet =>
  Y.mergeDeleteSets(runs.map(({ id, text }) => ({ clients: new Map([[id.client, [{ clock: id.clock, len: text.length }]]]) })));
const deletedBy = (steps: Step[]) => Y.mergeDeleteSets(steps.map(({ ds }) => ds));
/** Splits Yjs items so that the characters of each are either all in the set or all outside. */
const splitAt = (transaction: Y.Transaction, ids: IdSet) => Y.iterateDeletedStructs(transaction, ids, () => {});

const typeOf = (file: Y.Item) => (file.content as Y.ContentType).type as Y.Text;
/** The struct with this id. An empty list if it depends on an update that is missing. */
const structAt = ({ store }: Y.Doc, id: Y.ID): (Y.Item | Y.GC)[] =>
  id.clock < Y.getState(store, id.client) ? [Y.getItem(store, id)] : [];
/** The file that contains a Yjs item. Null for items of other types, which a page may have embedded in a file. */
function fileAround(struct: Y.Item | Y.GC): Y.Item | null {
  const file = struct instanceof Y.Item ? (struct.parent as Y.AbstractType<unknown>)._item : null;
  const isFile = file && file.parentSub !== null && !(file.parent as Y.AbstractType<unknown>)._item;
  return isFile ? file : null;
}
/** The characters of a file in order, including deleted ones. */
function runsIn(file: Y.Item): Run[] {
  const runs: Run[] = [];
  for (let item = typeOf(file)._start; item; item = item.right)
    if (item.content instanceof Y.ContentString) runs.push({ id: item.id, text: item.content.str });
  return runs;
}
const textOf = (runs: Run[]) => runs.map(({ text }) => text).join("");
/** Splits the runs so that the characters of each are either all in the set or all outside. */
function splitRuns(runs: Run[], ids: IdSet): Run[] {
  const edges = new Map(
    [...ids.clients].map(([client, ranges]) => [client, ranges.flatMap(({ clock, len }) => [clock, clock + len])]),
  );
  return runs.flatMap(({ id: { client, clock }, text }) => {
    const inClient = edges.get(client) ?? [];
    const parts: Run[] = [];
    let start = 0;
    for (let at = firstAfter(inClient, clock); start < text.length; at++) {
      const end = Math.min((inClient[at] ?? Infinity) - clock, text.length);
      parts.push({ id: Y.createID(client, clock + start), text: text.slice(start, end) });
      start = end;
    }
    return parts;
  });
}
/** The index of the first number that is greater than the limit, in a sorted list. */
function firstAfter(numbers: number[], limit: number): number {
  let [low, high] = [0, numbers.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (numbers[middle]! > limit) high = middle;
    else low = middle + 1;
  }
  return low;
}
/** The characters between two positions. */
function between(runs: Run[], from: number, to: number): Run[] {
  let at = 0;
  return runs.flatMap(({ id, text }) => {
    const [start, end] = [Math.max(from - at, 0), Math.min(to - at, text.length)];
    at += text.length;
    return start < end ? [{ id: Y.createID(id.client, id.clock + start), text: text.slice(start, end) }] : [];
  });
}

/** Whether the change, already applied to the document, deletes text that its author didn't know, or edits a deleted file. */
function concernsOthers(document: Y.Doc, update: Uint8Array, before: Iterable<Y.Text>): boolean {
  const { structs, ds } = Y.decodeUpdate(update);
  const isKnown = (item: { id: Y.ID }) => isIn(ds, item);
  const isGone = (struct: Y.Item | Y.GC) => {
    const file = fileAround(struct);
    // Yjs has removed the content of characters that were deleted earlier.
    if (!(struct instanceof Y.Item)) return true;
    return file?.deleted && (!isKnown(file) || struct.content instanceof Y.ContentDeleted);
  };
  return document.transact((transaction) => {
    const touched = structs.flatMap(({ id }) => structAt(document, id));
    Y.iterateDeletedStructs(transaction, ds, (struct) => void touched.push(struct));
    const ended = [...before].map(({ _item }) => _item!).filter(({ deleted }) => deleted);
    return touched.some(isGone) || ended.some((file) => ![file, ...runsIn(file)].every(isKnown));
  });
}

/** The files that a step creates, each with the text that it had from the beginning. */
function createdBy({ structs }: Step, document: Y.Doc): { made: Y.Item; text: Run[] }[] {
  const items = structs.filter((struct) => struct instanceof Y.Item);
  // Only the first item in a file names the file as its parent. Others name their neighbours.
  const first = items.filter(({ parent, content }) => parent instanceof Y.ID && content instanceof Y.ContentString);
  return items.flatMap(({ id, content }) => {
    if (!(content instanceof Y.ContentType)) return [];
    const own = first.filter(({ parent }) => Y.compareIDs(parent as Y.ID, id));
    const text = own.map((item) => ({ id: item.id, text: (item.content as Y.ContentString).str }));
    return structAt(document, id).map((made) => ({ made: made as Y.Item, text }));
  });
}

/** A file that continues a deleted one. The copied characters of the old file have the same order as their copies. */
type Copy = { file: Y.Item; copied: IdSet; isCopy: Test };
/** Finds the copy of a deleted file, for example after a rename. The copy may be deleted, too. */
function copyOf(transaction: Y.Transaction, file: Y.Item, steps: Step[]): Copy | null {
  const { doc } = transaction;
  const id = fileId(typeOf(file));
  const enders = steps.filter(({ ds }) => isIn(ds, file));
  for (const [at, step] of enders.entries()) {
    const created = createdBy(step, doc).filter(({ made }) => made.parent === file.parent);
    // Of two deleted files that were created in one update, either may be the older one.
    const isSameAge = created.some(({ made }) => made === file);
    // Prefer a file of the same name in another folder.
    const isMoved = ({ made }: { made: Y.Item }) => Number(lastPart(made.parentSub!) === lastPart(file.parentSub!));
    const known = textOf(splitRuns(runsIn(file), step.ds).filter((run) => isIn(step.ds, run)));
    const copy = created
      .sort((one, other) => isMoved(other) - isMoved(one))
      .find(({ made, text }) => {
        if (isSameAge && made.deleted) return false;
        // Only pages give a renamed file the id of the old one.
        return typeOf(made)._map.size ? fileId(typeOf(made)) === id : isMostOf(textOf(text), known);
      });
    if (!copy) continue;
    return pairUp(transaction, file, copy.made, deletedBy(enders.slice(at)), copiedIn(transaction, copy.text));
  }
  // If two people renamed the file, one of the new files continues the other.
  const twin = [...textsOf(doc).values()].find((text) => text.parent === file.parent && fileId(text) === id);
  if (!twin) return null;
  const created = steps.flatMap((step) => createdBy(step, doc));
  const firstTextOf = (item: Y.Item) => created.find(({ made }) => made === item)?.text ?? [];
  // If both have the same name, no update deletes the file: Yjs kept only one of them.
  const known = enders.length ? deletedBy(enders) : idsOf(firstTextOf(file));
  return pairUp(transaction, file, twin._item!, known, copiedIn(transaction, firstTextOf(twin._item!)), { areSeparate: true });
}
/** Tells which characters of a file were copied from another: those that it was created with, and those that were restored in it. */
function copiedIn(transaction: Y.Transaction, first: Run[]): Test {
  const copied = idsOf(first);
  splitAt(transaction, copied);
  return (run) => isIn(copied, run) || run.id.client >= RECOVERY_CLIENTS;
}
const lastPart = (path: string) => path.slice(path.lastIndexOf("/") + 1);
/** Whether the part has at least half of the text's characters, in order. */
function isMostOf(part: string, text: string): boolean {
  let found = 0;
  for (let at = 0; at < text.length; at++) if (text[at] === part[found]) found++;
  return part.length > 0 && found === part.length && part.length * 2 >= text.length;
}
/** `areSeparate` means that two people may have changed the copied text, each in one of the files. */
type Origin = { areSeparate?: boolean };
/** Pairs the known characters of the deleted file with those that were copied to the new one. */
function pairUp(transaction: Y.Transaction, file: Y.Item, made: Y.Item, known: IdSet, isCopy: Test, origin: Origin = {}): Copy {
  const old = splitRuns(runsIn(file), known).filter((run) => isIn(known, run));
  const edited = idsOf(editedIn(old, runsIn(made).filter(isCopy), origin));
  splitAt(transaction, edited);
  const isSame: Test = (run) => !isIn(edited, run);
  return { file: made, copied: idsOf(splitRuns(old, edited).filter(isSame)), isCopy: (run) => isCopy(run) && isSame(run) };
}
/**
 * The characters that only one of the two has. There are some if one update contains a rename and other edits of the same person. Compares
 * lines before characters, because parts of similar lines match by chance.
 */
function editedIn(old: Run[], copy: Run[], { areSeparate }: Origin): Run[] {
  if (textOf(old) === textOf(copy)) return [];
  const [before, after] = [old, copy].map((runs) => textOf(runs).split(/(?<=\n)/)) as [string[], string[]];
  const startsOf = (lines: string[], at = 0) => [0, ...lines.map((line) => (at += line.length))];
  const [from, to] = [startsOf(before), startsOf(after)];
  return changedLines(before, after).flatMap(({ a, aEnd, b, bEnd }) => {
    const [one, other] = [between(old, from[a]!, from[aEnd]!), between(copy, to[b]!, to[bEnd]!)];
    const changes = diff(textOf(one), textOf(other), COMPARE_LIMITS);
    // Lines that two people changed differently are both kept whole, as their characters would be mixed.
    const isAddition = changes.length === 1 && changes.some(({ fromA, toA, fromB, toB }) => fromA === toA || fromB === toB);
    if (areSeparate && !isAddition) return [...one, ...other];
    return changes.flatMap(({ fromA, toA, fromB, toB }) => [...between(one, fromA, toA), ...between(other, fromB, toB)]);
  });
}

/** Repeats edits of a file in its copy. Returns the characters that it deleted there. */
function editCopy(transaction: Y.Transaction, runs: Run[], copy: Copy, isAdded: Test, isRemoved: Test): Run[] {
  const { store, clientID } = transaction.doc;
  const text = typeOf(copy.file);
  const removed: Run[] = [];
  let left: Y.Item | null = null;
  const next = (): Y.Item | null => (left ? left.right : text._start);
  for (const run of runs) {
    if (isIn(copy.copied, run)) {
      for (let length = run.text.length; length > 0; ) {
        left = next()!;
        const { id, content } = left;
        if (!(content instanceof Y.ContentString) || !copy.isCopy({ id, text: content.str })) continue;
        if (left.length > length) Y.getItemCleanEnd(transaction, store, Y.createID(id.client, id.clock + length - 1));
        length -= left.length;
        if (!isRemoved(run)) continue;
        removed.push({ id, text: content.str });
        left.delete(transaction);
      }
    } else if (isAdded(run)) {
      // `Y.Text` has no method for inserting in a deleted file, whose own copy gets these characters next.
      const [id, right] = [Y.createID(clientID, Y.getState(store, clientID)), next()];
      left = new Y.Item(id, left, left?.lastId ?? null, right, right?.id ?? null, text, null, new Y.ContentString(run.text));
      left.integrate(transaction, 0);
    }
  }
  return removed;
}

/**
 * Restores text that was lost by a change, with another change after it: in the file that continues the text, otherwise in a file of the
 * old name, or of a similar one if that is taken. Returns the second change, or null.
 */
export function recoverDeletedText(document: Y.Doc, { update, before, earlier, seen }: Change): Uint8Array | null {
  if (!concernsOthers(document, update, before)) return null;
  const updates = earlier();
  const history = documentOf(updates, { gc: false });
  history.clientID += RECOVERY_CLIENTS;
  const state = Y.decodeStateVector(Y.encodeStateVector(history));
  const isNew = ({ client, clock }: Y.ID) => clock >= (state.get(client) ?? 0);
  const known: IdSet | undefined = seen && {
    clients: new Map([...seen()].map(([client, clock]) => [client, [{ clock: 0, len: clock }]])),
  };
  const last = Y.decodeUpdate(update);
  const steps: Step[] = [...updates.map((step) => Y.decodeUpdate(step)), last];

  const files = new Set<Y.Item>();
  let died = Y.createDeleteSet();
  history.once("afterTransaction", (transaction: Y.Transaction) => {
    died = transaction.deleteSet;
    for (const ids of [died, last.ds])
      Y.iterateDeletedStructs(transaction, ids, (struct) => {
        const file = fileAround(struct);
        if (file?.deleted) files.add(file);
      });
  });
  Y.applyUpdate(history, update);

  const change = changeOf(history, (transaction) => {
    const queue = [...files];
    for (const file of queue) {
      const [all, single] = [deletedBy(steps), deletedBy(steps.filter(({ ds }) => !isIn(ds, file)))];
      const isAdded: Test = (run) => !isIn(all, run);
      const isRemoved: Test = (run) => isIn(single, run);
      const isSeen: Test = (run) => isIn(died, file) || !known || isIn(known, run) || isNew(run.id);
      const sets = known ? [all, single, known] : [all, single];
      const parts = sets.reduce(splitRuns, runsIn(file));
      if (!parts.some((run) => isAdded(run) || isRemoved(run))) continue;

      const copy = copyOf(transaction, file, steps);
      const runs = copy ? splitRuns(parts, copy.copied) : parts;
      let handled = runs.filter(isAdded);
      const copied = copy && runs.filter((run) => isIn(copy.copied, run));
      // An author who knew none of the copied text created another file under the same name.
      if (copied && (!copied.length || copied.some(isSeen))) {
        const removed = editCopy(transaction, runs, copy, isAdded, isRemoved);
        if (copy.file.deleted) {
          steps.push({ structs: [], ds: idsOf(removed) });
          queue.push(copy.file);
        }
      } else if (handled.length) {
        handled = runs.filter((run) => !isRemoved(run) && isSeen(run));
        if (!wasMadeAnew(file, textOf(handled), isNew)) placeText(history, file, textOf(handled));
      }
      if (!handled.length) continue;
      // From now on, these characters count as deleted together with the file.
      const ds = idsOf([{ id: file.id, text: " " }, ...handled]);
      steps.push({ structs: [], ds });
      transaction.deleteSet = Y.mergeDeleteSets([transaction.deleteSet, ds]);
    }
  });
  if (change) Y.applyUpdate(document, change);
  return change;
}

/** Whether the change itself creates the file again with this text, even if it was deleted later. */
function wasMadeAnew(file: Y.Item, text: string, isNew: (id: Y.ID) => boolean): boolean {
  for (let later = file.right; later; later = later.right)
    if (isNew(later.id) && later.content instanceof Y.ContentType && textOf(runsIn(later)).includes(text)) return true;
  return false;
}

/** The extension at the end of a path, which may be empty. */
const EXTENSION = /((?<=[^/])\.[^./]*)?$/;
/** Creates the file again. If its name is taken, adds the next free number: "utils.ts" becomes "utils-2.ts". */
function placeText(document: Y.Doc, ended: Y.Item, text: string) {
  const file = `${Y.findRootTypeKey(ended.parent as Y.Map<unknown>)}/${ended.parentSub}`;
  const texts = textsOf(document);
  for (let number = 1; ; number++) {
    const free = number === 1 ? file : file.replace(EXTENSION, `-${number}$1`);
    const there = texts.get(free);
    if (there?.toString() === text) return;
    if (there) continue;
    writeFile(document, free, text);
    // Keep the file's id, so that pending edits and open editors find it.
    return keepFileId(textsOf(document).get(free)!, fileId(typeOf(ended)));
  }
}
