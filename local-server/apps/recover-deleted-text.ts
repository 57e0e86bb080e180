import { diff } from "@codemirror/merge";
import { ChangeSet } from "@codemirror/state";
import * as Y from "yjs";
import { COMPARE_LIMITS } from "../../app/common/changed-lines.ts";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import { changeOf, documentOf, textsOf, writeFile } from "./document.ts";

/**
 * Restores text that was lost in concurrent edits. In Yjs, deleting, renaming or replacing a file removes its text, including text that
 * another person was writing at the same time. And if two files are created under the same name, Yjs keeps only one.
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

/** Consecutive characters of a file that were added and deleted together. */
type Run = { id: Y.ID; text: string };
const typeOf = (file: Y.Item) => (file.content as Y.ContentType).type as Y.Text;
/** The characters of a file in order, including deleted ones. */
function runsIn(file: Y.Item): Run[] {
  const runs: Run[] = [];
  for (let item = typeOf(file)._start; item; item = item.right)
    if (item.content instanceof Y.ContentString) runs.push({ id: item.id, text: item.content.str });
  return runs;
}
const textOf = (runs: Run[]) => runs.map(({ text }) => text).join("");
/** The file that contains a Yjs item, or null. */
const fileAround = (struct: Y.Item | Y.GC) =>
  struct instanceof Y.Item ? (struct.parent as Y.AbstractType<unknown>)._item : null;

/** Whether the change, already applied to the document, deletes a file or edits a deleted one. */
function concernsDeleted({ store }: Y.Doc, update: Uint8Array, before: Iterable<Y.Text>): boolean {
  const { structs, ds } = Y.decodeUpdate(update);
  const isGone = (client: number, clock: number) => {
    if (clock >= Y.getState(store, client)) return false;
    const struct = Y.getItem(store, Y.createID(client, clock)) as Y.Item | Y.GC;
    return struct instanceof Y.GC || Boolean(fileAround(struct)?.deleted);
  };
  return (
    [...before].some(({ _item }) => _item!.deleted) ||
    structs.some(({ id }) => isGone(id.client, id.clock)) ||
    [...ds.clients].some(([client, ranges]) => ranges.some(({ clock }) => isGone(client, clock)))
  );
}

const changesBetween = (old: string, next: string) =>
  ChangeSet.of(
    diff(old, next, COMPARE_LIMITS).map(({ fromA, toA, fromB, toB }) => ({
      from: fromA,
      to: toA,
      insert: next.slice(fromB, toB),
    })),
    old.length,
    "\n",
  );
/** Three-way merge: applies the changes from `base` to `ours` to the file's current text. */
function mergeInto(file: Y.Text, base: string, ours: string) {
  const changes = changesBetween(base, ours).map(changesBetween(base, file.toString()), true);
  changes.iterChanges((from, to, at, _end, inserted) => {
    file.delete(at, to - from);
    file.insert(at, inserted.toString());
  });
}

/** An update that only deletes the file and these characters, so that they count as known from now on. */
function deletionOf(file: Y.Item, runs: Run[]): Uint8Array {
  const ds = Y.createDeleteSet();
  const add = ({ client, clock }: Y.ID, len: number) => {
    if (!ds.clients.has(client)) ds.clients.set(client, []);
    ds.clients.get(client)!.push({ clock, len });
  };
  add(file.id, 1);
  for (const { id, text } of runs) add(id, text.length);
  const snapshot = Y.encodeSnapshot(Y.createSnapshot(Y.mergeDeleteSets([ds]), new Map()));
  // Encode as an update: 0 structs, then the snapshot without its empty state vector at the end.
  return Uint8Array.of(0, ...snapshot.subarray(0, -1));
}

/**
 * Restores text that was lost by a change, with another change after it: in the file that continues the text, otherwise in a file of the
 * old name, or of a similar one if that is taken. Returns the second change, or null.
 */
export function recoverDeletedText(document: Y.Doc, { update, before, earlier, seen }: Change): Uint8Array | null {
  if (!concernsDeleted(document, update, before)) return null;
  const updates = earlier();
  const history = documentOf(updates, { gc: false });
  const state = Y.decodeStateVector(Y.encodeStateVector(history));
  const isNew = ({ client, clock }: Y.ID) => clock >= (state.get(client) ?? 0);
  const known = seen?.();
  const deletions = [...updates, update].map((step) => Y.decodeUpdate(step).ds);

  /** The deleted files that the change concerns. `isEnded`: they existed until this change. */
  const files = new Map<Y.Item, { runs: Run[]; isEnded: boolean }>();
  history.transact((transaction) => {
    Y.applyUpdate(history, update);
    const ended = Y.mergeDeleteSets([transaction.deleteSet]);
    const found = new Set<Y.Item>();
    const find = (struct: Y.Item | Y.GC) => {
      const file = fileAround(struct);
      if (file?.deleted) found.add(file);
    };
    for (const ds of [ended, deletions.at(-1)!]) Y.iterateDeletedStructs(transaction, ds, find);
    // Splits the Yjs items wherever a deletion begins or ends.
    for (const ds of deletions) Y.iterateDeletedStructs(transaction, ds, () => {});
    for (const file of found) files.set(file, { runs: runsIn(file), isEnded: Y.isDeleted(ended, file.id) });
  });

  const handled: Uint8Array[] = [];
  const change = changeOf(history, () => {
    for (const [file, { runs, isEnded }] of files) {
      const hasFile = (ds: DeleteSet) => Y.isDeleted(ds, file.id);
      const withFile = Y.mergeDeleteSets(deletions.filter(hasFile));
      const single = Y.mergeDeleteSets(deletions.filter((ds) => !hasFile(ds)));
      // If the file was deleted earlier, its successor already lacks the characters that were deleted before this change.
      const earlierSingle = Y.mergeDeleteSets(isEnded ? [] : deletions.slice(0, -1).filter((ds) => !hasFile(ds)));
      // The merge's base is the text that was known when the file was deleted. `ours` lacks only what was deleted by itself.
      const base = runs.filter(({ id }) => Y.isDeleted(withFile, id) && !Y.isDeleted(earlierSingle, id));
      const ours = runs.filter(({ id }) => !Y.isDeleted(single, id));
      const isSeen = ({ id }: Run) => isEnded || !known || isNew(id) || id.clock < (known.get(id.client) ?? 0);

      // An author who knew nothing of the file's text created a file of their own under the same name.
      const successor = base.some(isSeen) && successorOf(history, file, textOf(base), ({ id }) => isEnded && isNew(id));
      if (successor) mergeInto(successor, textOf(base), textOf(ours));
      if (ours.every(({ id }) => Y.isDeleted(withFile, id))) continue;
      const left = textOf(ours.filter(isSeen));
      if (!successor && !wasMadeAnew(file, left, isNew)) placeText(history, file, left);
      handled.push(deletionOf(file, ours));
    }
  });
  if (!change && !handled.length) return null;
  const kept = Y.mergeUpdates([...(change ? [change] : []), ...handled]);
  Y.applyUpdate(document, kept);
  return kept;
}

/** Finds the file that continues this one after a rename: it has the same id, or was created with the same text by this change. */
function successorOf(document: Y.Doc, file: Y.Item, text: string, isCreated: (file: Y.Item) => boolean): Y.Text | undefined {
  const id = fileId(typeOf(file));
  const texts = [...textsOf(document).values()].filter(({ parent }) => parent === file.parent);
  const known = texts.find((other) => fileId(other) === id);
  const renamed = known ?? texts.find((other) => isCreated(other._item!) && !other._map.size && other.toString() === text);
  // Later edits in the deleted file find its successor by the id.
  if (renamed && !known) keepFileId(renamed, id);
  return renamed;
}

/** Whether the change itself creates the file again with this text, even if it was deleted later. */
function wasMadeAnew(file: Y.Item, text: string, isNew: (id: Y.ID) => boolean): boolean {
  for (let later = file.right; later; later = later.right)
    if (isNew(later.id) && later.content instanceof Y.ContentType && textOf(runsIn(later)).includes(text)) return true;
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
    return keepFileId(textsOf(document).get(free)!, fileId(typeOf(ended)));
  }
}
