/** The person's relation to a template: whether they own it, have it in their library, or marked it as a favorite. */
import { useState } from "react";
import type { BlueprintOrigin } from "../../../server-api/index.ts";
import { openWorkspace } from "../foundation/open-workspace.ts";
import { defineQuery, type Loaded, useQuery } from "../foundation/query-cache.ts";
import { type AdminStub, useAdminApi } from "../foundation/session/admin-api.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { addToast } from "../ui/index.ts";

/** Null for another author's template. */
const originOf = defineQuery((api: AccountStub, id: string): PromiseLike<BlueprintOrigin | null> => api.getOwnBlueprint(id), {
  what: "blueprint user state",
  freshFor: 0,
});
/**
 * The cached value is addressed by the template's id alone, which is why the updates further down
 * pass `[id]` without the stub.
 */
const pinnedOf = defineQuery((api: AccountStub, id: string) => api.isBlueprintPinned(id), {
  what: "blueprint user state",
  freshFor: 0,
});
/**
 * Null means that the template isn't in the library. `uploaded` separates a template that came as
 * a file from one that was added from an existing blueprint.
 */
type LibraryEntry = { uploaded: boolean } | null;
const libraryEntryOf = defineQuery((api: AccountStub, id: string): PromiseLike<LibraryEntry> => api.isBlueprintInLibrary(id), {
  what: "library state",
  freshFor: 0,
});

const featuredOf = defineQuery((admin: AdminStub, id: string) => admin.isBlueprintFeatured(id), {
  what: "admin featured state",
  freshFor: 0,
});

/** A failed request counts as null, so that the page stays usable. */
const orNull = <Value>({ value, failed }: Loaded<Value>) => (value === undefined && failed ? null : value);

/**
 * `name` is what `busy` reports during the action, `done` and `failed` are toast titles, and `log`
 * is the prefix in the console. `send` is a function so that the request starts only once the
 * action is marked as running. Without `done`, a success shows no toast.
 */
type Work = { name: string; send: () => PromiseLike<unknown>; done?: string; failed: string; log: string };

/**
 * Combines three cached answers with the actions that change them. Add, pin and remove write to
 * the cache only after the server has confirmed, so a failure needs no rollback. The hook's `api`
 * may be null, hence each action asks for a stub of its own.
 */
export function useTemplateState(api: AccountStub | null, id: string) {
  const origin = orNull(useQuery(originOf, api, id));
  // Has no loading state for callers, unlike the other two: an unknown value reads as false.
  const { value: pinned = false } = useQuery(pinnedOf, api, id);
  const kept = orNull(useQuery(libraryEntryOf, api, id));
  /** The name of the running action. */
  const [busy, setBusy] = useState<string | null>(null);

  /** Shows the outcome as a toast. Returns whether the action succeeded. */
  async function runAction({ name, send, done, failed, log }: Work): Promise<boolean> {
    setBusy(name);
    try {
      await send();
      if (done) addToast({ title: done, variant: "success" });
      return true;
    } catch (error) {
      console.error(log, error);
      addToast({ title: failed, variant: "error" });
      return false;
    } finally {
      setBusy(null);
    }
  }
  // Puts the new entry straight into the cache, so that the page changes without another request.
  const keep = (next: LibraryEntry) => libraryEntryOf.update([id], () => next);

  return {
    /** Undefined while it loads. */
    origin,
    pinned,
    kept,
    busy,
    async add(api: AccountStub) {
      const added = await runAction({
        name: "add",
        send: () => api.addBlueprintToLibrary(id),
        done: "Template added to library",
        failed: "Failed to add template to library",
        log: "Failed to add blueprint to library:",
      });
      if (added) keep({ uploaded: false });
    },
    async togglePinned(api: AccountStub) {
      const changed = await runAction({
        name: "pin",
        // `pinned` is the value from the render in which the action was called. If it is true, the
        // request sends false, the toast says "unfavorited" and the cache gets false, so all three
        // agree even if the component renders again in between.
        send: () => api.setBlueprintPinned(id, !pinned),
        done: pinned ? "Template unfavorited" : "Template favorited",
        failed: "Failed to update favorite status",
        log: "Failed to update blueprint pin:",
      });
      if (!changed) return;
      pinnedOf.update([id], () => !pinned);
      // Favorites of other authors are added to the library.
      if (!pinned && !origin && !kept) keep({ uploaded: false });
    },
    async removeFromLibrary(api: AccountStub) {
      const removed = await runAction({
        name: "remove",
        send: () => api.removeBlueprintFromLibrary(id),
        done: "Blueprint removed from library",
        failed: "Failed to remove template from library",
        log: "Failed to remove blueprint from library:",
      });
      if (!removed) return;
      keep(null);
      // The favorite is cleared along with the library entry, the counterpart to favoriting, which
      // can add one.
      pinnedOf.update([id], () => false);
    },
    /** Deletes the person's own template, or one that they uploaded. */
    async destroy(api: AccountStub): Promise<boolean> {
      const source = origin?.source;
      // A template that belongs to a workspace is deleted through that workspace, so its stub must
      // stay open until the request has finished.
      const workspace = source?.type === "workspace" ? openWorkspace(api, source.workspaceId) : null;
      const deleted = await runAction({
        name: "delete",
        // Three cases: an own template with a workspace, an own one whose source isn't a
        // workspace, and one without an origin, which was uploaded and exists for this person as a
        // library entry.
        send: () =>
          workspace
            ? workspace.deleteBlueprint(id)
            : origin
              ? api.deleteOrphanedBlueprint(id)
              : api.removeBlueprintFromLibrary(id),
        done: "Template deleted",
        failed: "Failed to delete template",
        log: "Failed to delete blueprint:",
      });
      // A rejected request is caught in runAction and comes back as false, so this line is reached
      // after both outcomes.
      workspace?.[Symbol.dispose]();
      // No cached value changes here; the caller learns the outcome and decides what follows.
      return deleted;
    },
  };
}
export type TemplateState = ReturnType<typeof useTemplateState>;

/** Whether the template is featured, for administrators; null for everyone else. */
export function useFeatured(api: AccountStub | null, id: string) {
  const { admin } = useAdminApi(api);
  // Null also while the state is loading or if the request failed. The toggle does nothing then,
  // since it wouldn't know which value to send.
  const featured = useQuery(featuredOf, admin, id).value ?? null;
  const [busy, setBusy] = useState(false);

  async function toggle() {
    if (!admin || featured === null) return;
    setBusy(true);
    try {
      await admin.setBlueprintFeatured(id, !featured);
      // Follows the confirmed request, so after a failure the old state remains and the toast
      // names the attempted direction: "unfeature" if it was featured.
      featuredOf.update([id], () => !featured);
    } catch (error) {
      console.error("Failed to update featured status:", error);
      addToast({ title: `Failed to ${featured ? "unfeature" : "feature"} template`, variant: "error" });
    } finally {
      setBusy(false);
    }
  }
  return { featured, busy, toggle };
}
