import * as Y from "yjs";
import { changeOf, type Files, textsOf, writeFile } from "./document.ts";

/**
 * Two people, or two chats, can each make a file of one name before they hear of each other, and the document keeps one of them.
 * Here the other one is found, so that it can be given back.
 */
type Lost = [file: string, text: string][];
/** What was there before an update: the texts, their words, and how much of the document was known. */
export type Before = { texts: Map<string, Y.Text>; files: Files; state: Map<number, number> };

export const beforeOf = (document: Y.Doc, files: Files): Before => ({
  texts: textsOf(document),
  files,
  state: Y.decodeStateVector(Y.encodeStateVector(document)),
});

/** The files that the update pushed out, without its maker knowing them. */
export function pushedOut(document: Y.Doc, update: Uint8Array, before: Before): Lost {
  const { ds } = Y.decodeUpdate(update);
  const now = textsOf(document);
  return [...before.texts].flatMap(
    ([file, text]): Lost =>
      now.has(file) && now.get(file) !== text && !Y.isDeleted(ds, text._item!.id) ? [[file, before.files.get(file)!]] : [],
  );
}

/** The files that came with the update and did not get their name. The document must keep what is deleted. */
export function turnedAway(document: Y.Doc, update: Uint8Array, before: Before): Lost {
  const { ds, structs } = Y.decodeUpdate(update);
  const now = textsOf(document);
  return structs.flatMap((struct): Lost => {
    const { client, clock } = struct.id;
    if (!(struct instanceof Y.Item && struct.content instanceof Y.ContentType) || clock < (before.state.get(client) ?? 0))
      return [];
    const item = Y.getItem(document.store, struct.id);
    if (!(item instanceof Y.Item && item.deleted && item.parentSub) || Y.isDeleted(ds, item.id)) return [];
    const root = [...document.share].find(([, files]) => files === item.parent)?.[0];
    const file = `${root}/${item.parentSub}`;
    return now.has(file) ? [[file, wordsOf(item, ds)]] : [];
  });
}
function wordsOf(item: Y.Item, ds: ReturnType<typeof Y.decodeUpdate>["ds"]): string {
  let words = "";
  for (let part = (item.content as Y.ContentType).type._start; part; part = part.right) {
    const { client, clock } = part.id;
    if (part.content instanceof Y.ContentString)
      for (const [at, unit] of part.content.str.split("").entries())
        if (!Y.isDeleted(ds, Y.createID(client, clock + at))) words += unit;
  }
  return words;
}

/**
 * Where a chat and others changed the same files: those of either side that one deleted or replaced while the other wrote in them.
 * `own` is the chat's code without what the others did.
 */
export function leftBehind(document: Y.Doc, own: Y.Doc, before: Before, files: string[]): Lost {
  const [mine, now] = [textsOf(own), textsOf(document)];
  return files.flatMap((file): Lost => {
    const lost: Lost = [];
    const [text, theirs, left] = [mine.get(file), before.texts.get(file), now.get(file)];
    const isLeft = (other: Y.Text) => left !== undefined && Y.compareIDs(other._item!.id, left._item!.id);
    if (theirs && !isLeft(theirs)) lost.push([file, before.files.get(file)!]);
    // The page where it was written may have given it a free name already.
    const isKept = left && mine.has(file.replace(PARTS, "$1-2$2"));
    if (text && !isLeft(text) && !isKept) lost.push([file, text.toString()]);
    return lost;
  });
}

/** Gives them back: under their own names where these are free. */
export function giveBack(document: Y.Doc, lost: Lost): Uint8Array | null {
  return changeOf(document, () => {
    for (const [file, text] of lost) {
      const free = text && freeName(file, text, document);
      if (free) writeFile(document, free, text);
    }
  });
}

/** A path's name and its ending. */
const PARTS = /^(.*?[^/])(\.[^./]*)?$/s;
/** "utils.ts" becomes "utils-2.ts", or the next number that is free; null when one of these is the same file. */
function freeName(file: string, text: string, document: Y.Doc): string | null {
  const texts = textsOf(document);
  for (let number = 1; ; number++) {
    const free = number === 1 ? file : file.replace(PARTS, `$1-${number}$2`);
    const there = texts.get(free);
    if (!there) return free;
    if (there.toString() === text) return null;
  }
}
