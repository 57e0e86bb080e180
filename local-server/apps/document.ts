import { createHash } from "node:crypto";
import * as Y from "yjs";
import { CONNECTIONS_FILE, connectionsText } from "./app-connections.ts";

/**
 * The code of all apps of a workspace is one Yjs document: a map per app, named by the app's id, with a `Y.Text` per file. The keys here
 * combine both, as in "12/server.js".
 */
export type Files = ReadonlyMap<string, string>;

export const fileKey = (brimloId: number, filename: string) => `${brimloId}/${filename}`;

export function filesOf(document: Y.Doc): Files {
  const files = new Map<string, string>();
  for (const root of [...document.share.keys()].sort()) {
    for (const [name, text] of document.getMap(root)) if (text instanceof Y.Text) files.set(`${root}/${name}`, text.toString());
  }
  return files;
}

/** The `Y.Text` objects, to check whether a file is still the same one. */
export function textsOf(document: Y.Doc): Map<string, Y.Text> {
  const roots = [...document.share.keys()];
  return new Map(
    roots.flatMap((root) =>
      [...document.getMap(root)].flatMap(([name, text]) => (text instanceof Y.Text ? [[`${root}/${name}`, text]] : [])),
    ),
  );
}

/** Total number of characters in all files. */
export const sizeOf = (document: Y.Doc) => [...textsOf(document).values()].reduce((sum, text) => sum + text.length, 0);

/** The names of entries that aren't text: neither pages nor apps could read them. */
export function unreadableIn(document: Y.Doc): string[] {
  return [...document.share.keys()].flatMap((root) =>
    [...document.getMap(root)].flatMap(([name, value]) => (value instanceof Y.Text ? [] : [`${root}/${name}`])),
  );
}

/** The files of one app, without the app's id in their names. */
export function filesOfApp(files: Files, brimloId: number): Map<string, string> {
  const root = fileKey(brimloId, "");
  return new Map([...files].flatMap(([key, text]) => (key.startsWith(root) ? [[key.slice(root.length), text]] : [])));
}

/** The ids of the apps that the files belong to. */
export const appsOf = (files: string[]) => new Set(files.map((file) => Number(file.split("/", 1)[0])));

/** The files that differ or exist in only one of the two. */
export function changedFiles(before: Files, after: Files): string[] {
  return [...new Set([...before.keys(), ...after.keys()])].filter((key) => before.get(key) !== after.get(key));
}

/** Applies the update to the document. Returns the ids of the apps that it changed. */
export function touchedApps(document: Y.Doc, update: Uint8Array): number[] {
  const apps: number[] = [];
  document.once("afterTransaction", ({ changed }: Y.Transaction) => {
    for (let type of changed.keys()) {
      while (type.parent) type = type.parent;
      apps.push(Number(Y.findRootTypeKey(type)));
    }
  });
  Y.applyUpdate(document, update);
  return apps;
}

/** A new document with these updates. */
export function documentOf(updates: Iterable<Uint8Array>, options?: { gc: boolean }): Y.Doc {
  const document = new Y.Doc(options);
  // Each new Yjs document has a random client id. Two documents that are edited in parallel must never share one.
  document.transact(() => {
    for (const update of updates) Y.applyUpdate(document, update);
  });
  return document;
}

/**
 * Creates a file by an edit that is identical wherever the server makes it. If two chats create the same file, they write in one `Y.Text`.
 * Otherwise Yjs would keep only one of two files.
 */
function begin(document: Y.Doc, brimloId: number, filename: string): Y.Text {
  const text = new Y.Text(filename === CONNECTIONS_FILE ? connectionsText({}) : "");
  const own = document.clientID;
  // Above the range of random client ids (32 bits). If the file was created and deleted before, use the next free id.
  let author = 2 ** 32 + createHash("sha256").update(fileKey(brimloId, filename)).digest().readUIntBE(0, 6);
  while (Y.getState(document.store, author)) author++;
  document.clientID = author;
  document.getMap(String(brimloId)).set(filename, text);
  document.clientID = own;
  return text;
}

/** The document as if the updates in `gone` had never been applied. Those before and after them remain. */
export function documentWithout(gone: Uint8Array[], before: Uint8Array[], after: Uint8Array): Y.Doc {
  const document = documentOf(before, { gc: false });
  const undo = new Y.UndoManager(document, { trackedOrigins: new Set([gone]) });
  document.transact(() => {
    for (const update of gone) Y.applyUpdate(document, update);
  }, gone);
  Y.applyUpdate(document, after);
  undo.undo();
  return document;
}

/**
 * Removes the edits that Yjs keeps until it gets others on which they are based, such as a person's offline edits after their chat's code was
 * discarded. Returns a function that adds them again.
 */
export function withoutPending(document: Y.Doc): () => void {
  const pending = document.store.pendingStructs;
  document.store.pendingStructs = null;
  return () => void (pending && Y.applyUpdateV2(document, pending.update));
}

/** Changes a file's text with the smallest possible edit, so that concurrent edits of others are preserved. Null deletes the file. */
export function writeText(document: Y.Doc, brimloId: number, filename: string, next: string | null) {
  const files = document.getMap<Y.Text>(String(brimloId));
  if (next === null) return files.delete(filename);
  const text = files.get(filename) instanceof Y.Text ? files.get(filename)! : begin(document, brimloId, filename);
  const old = text.toString();
  let start = 0;
  while (start < old.length && old[start] === next[start]) start++;
  let end = 0;
  while (end < Math.min(old.length, next.length) - start && old.at(-1 - end) === next.at(-1 - end)) end++;
  // Don't split a surrogate pair.
  if (/[\ud800-\udbff]/.test(old[start - 1] ?? "")) start--;
  if (/[\udc00-\udfff]/.test(old.at(-end) ?? "") && end > 0) end--;
  if (old.length - end > start) text.delete(start, old.length - end - start);
  if (next.length - end > start) text.insert(start, next.slice(start, next.length - end));
}

/** The same for a file named with its app's id, as in "12/server.js". */
export function writeFile(document: Y.Doc, file: string, next: string | null) {
  const end = file.indexOf("/");
  writeText(document, Number(file.slice(0, end)), file.slice(end + 1), next);
}

/** Runs the work as one transaction. Returns its update, or null if nothing changed. */
export function changeOf(document: Y.Doc, work: (transaction: Y.Transaction) => void): Uint8Array | null {
  const updates: Uint8Array[] = [];
  const collect = (update: Uint8Array) => void updates.push(update);
  document.on("update", collect);
  document.transact(work);
  document.off("update", collect);
  return updates.length ? Y.mergeUpdates(updates) : null;
}
