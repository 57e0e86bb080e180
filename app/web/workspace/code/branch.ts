import * as Y from "yjs";

/** Transaction origin of updates from the server. They aren't sent back. */
export const SERVER = "server";

/** A chat's version of the code: a separate document, based on the accepted one. `parts` are the updates of the chat. */
export type Branch = { document: Y.Doc; parts: readonly Uint8Array[] };

export function applyAll(document: Y.Doc, updates: Iterable<Uint8Array>) {
  document.transact(() => {
    for (const update of updates) Y.applyUpdate(document, update, SERVER);
  }, SERVER);
}

/**
 * Returns the branch that contains exactly `parts`. Reuses the `living` branch if possible, because it has the person's cursor and undo
 * history. Creates a new one only if a part was removed. `own` are local edits that aren't in any part yet.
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
  // Different updates can have the same content: after accepting, reloading or merging them.
  if (living && Y.equalSnapshots(Y.snapshot(living.document), Y.snapshot(document))) {
    document.destroy();
    living.parts = parts;
    return living;
  }
  return { document, parts };
}
