/*
 * Drives the removal of a collaborator or the revocation of a share link. `begin` opens a removal
 * and loads who is affected, `keep` stores the set to spare, and `confirm` sends both to the
 * server, closes the removal and refreshes the lists. Both kinds share one state, so beginning
 * another removal replaces the one shown.
 */
import { useRef, useState } from "react";
import type { Dependent } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";

/** A person or link that is being removed, with a preview of who is affected. */
export type Removal = {
  kind: "remove" | "revoke";
  id: string;
  dependents: Dependent[];
  /** Apps that use connections of the removed person. */
  apps: string[];
  /** True until the preview has loaded. */
  previewing: boolean;
  /**
   * Starts empty, is replaced as a whole by `keep`, and is sent along as an array on confirmation.
   */
  keepSet: ReadonlySet<string>;
};

const FAILURES = {
  remove: { preview: "Failed to preview collaborator removal.", confirm: "Failed to remove collaborator." },
  revoke: { preview: "Failed to preview share-link revocation.", confirm: "Failed to revoke share link." },
};

/** Removes one person or link at a time: first a preview, then the confirmation. */
export function useRemoval(
  overseer: WorkspaceStub,
  { refresh, onRevoked }: { refresh: () => unknown; onRevoked: (linkId: string) => void },
) {
  const [removal, show] = useState<Removal | null>(null);
  const [confirming, setConfirming] = useState(false);
  // Marks the latest preview request by object identity. If A is begun and then B, the answer for
  // A finds B's marker and is dropped; after `cancel` it finds null.
  const current = useRef<object | null>(null);

  async function begin(kind: Removal["kind"], id: string) {
    const request = {};
    current.current = request;
    show({ kind, id, dependents: [], apps: [], previewing: true, keepSet: new Set() });
    try {
      const found: Dependent[] = await (kind === "remove"
        ? overseer.previewRemoveCollaborator(id)
        : overseer.previewRevokeShareLink(id));
      if (current.current !== request) return;
      // The preview of a removal may list the removed person too. That entry is split off: its
      // apps go to `apps`, and the others become `dependents`. For "revoke" nothing matches, so
      // everyone found stays a dependent and `apps` is empty.
      const removed = found.find(({ profile }) => kind === "remove" && profile.id === id);
      const dependents = found.filter((one) => one !== removed);
      // Spreads the current state, so a `keepSet` chosen while the preview was loading survives.
      show((removal) => removal && { ...removal, dependents, apps: removed?.apps ?? [], previewing: false });
    } catch (error) {
      if (current.current !== request) return;
      cancel();
      addToast({ title: errorMessageOr(error, FAILURES[kind].preview), variant: "error" });
    }
  }
  function cancel() {
    current.current = null;
    show(null);
  }
  async function confirm() {
    // Nothing is sent before the preview has loaded, or while an earlier confirmation is running.
    if (!removal || removal.previewing || confirming) return;
    const { kind, id, keepSet } = removal;
    setConfirming(true);
    try {
      if (kind === "remove") {
        const lost = await overseer.removeCollaborator(id, [...keepSet]);
        addToast({
          title: lost.length
            ? "Collaborator removed."
            : "Your direct grant was removed. This collaborator still has access through another source.",
          variant: "success",
        });
      } else {
        await overseer.revokeShareLink(id, [...keepSet]);
        onRevoked(id);
        addToast({ title: "Share link revoked.", variant: "success" });
      }
      cancel();
      setConfirming(false);
      await refresh();
    } catch (error) {
      addToast({ title: errorMessageOr(error, FAILURES[kind].confirm), variant: "error" });
    } finally {
      setConfirming(false);
    }
  }
  const keep = (keepSet: ReadonlySet<string>) => show((removal) => removal && { ...removal, keepSet });
  return { removal, confirming, begin, cancel, confirm, keep };
}
