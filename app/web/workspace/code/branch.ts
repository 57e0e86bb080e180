import * as Y from "yjs";

/** Marks what came from the server, which is never sent back to it. */
export const SERVER = "server";

/** The code with a chat's changes in it: a document of its own, on top of the accepted one. */
export type Branch = { document: Y.Doc; parts: readonly Uint8Array[] };

export function applyAll(document: Y.Doc, updates: Iterable<Uint8Array>) {
  document.transact(() => {
    for (const update of updates) Y.applyUpdate(document, update, SERVER);
  }, SERVER);
}

/**
 * The branch that holds exactly these parts. The living one goes on wherever it can, so that whoever writes in it keeps their
 * place and their way back; another one comes only when something is gone that it held. `own` are edits that no part has yet.
 */
export function branchWith(
  living: Branch | null,
  base: Y.Doc,
  parts: readonly Uint8Array[],
  {
    own = () => [],
    apply = applyAll,
  }: { own?: () => readonly Uint8Array[]; apply?: (document: Y.Doc, updates: readonly Uint8Array[]) => void } = {},
): Branch {
  if (living) {
    const wanted = new Set(parts);
    if (living.parts.every((part) => wanted.has(part))) {
      const held = new Set(living.parts);
      const more = parts.filter((part) => !held.has(part));
      if (more.length) apply(living.document, more);
      living.parts = parts;
      return living;
    }
  }
  const document = new Y.Doc();
  applyAll(document, [Y.encodeStateAsUpdate(base), ...parts, ...own()]);
  // The same changes can come in other records: accepted, loaded again, or saved as one.
  if (living && Y.equalSnapshots(Y.snapshot(living.document), Y.snapshot(document))) {
    document.destroy();
    living.parts = parts;
    return living;
  }
  return { document, parts };
}
