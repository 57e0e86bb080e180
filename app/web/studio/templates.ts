/*
 * Loads the person's own templates and their library at the same time and folds both into one
 * list, keyed by id. Library entries enter a map first, then the own ones replace or extend them.
 * The result keeps the library's order, followed by templates that are only in the own list;
 * nothing is sorted by `recency` here.
 */
import type { LibraryBlueprint, OwnBlueprint } from "../../../server-api/index.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";

export type TemplateItem = {
  id: string;
  title: string;
  description: string;
  /** In ms since 1970. */
  recency: number;
  pinned: boolean;
  inLibrary: boolean;
  isOwn: boolean;
};

/**
 * Merges the person's own templates with those in their library, without duplicates. For duplicates, the title and description of the own
 * template are used.
 */
export function mergeTemplateItems(own: readonly OwnBlueprint[], library: readonly LibraryBlueprint[]): TemplateItem[] {
  const kept = library.map(({ id, metadata, pinned = false, addedAt }) => ({
    id,
    title: metadata.title,
    description: metadata.description ?? "",
    pinned,
    recency: Number(addedAt),
    inLibrary: true,
    isOwn: false,
  }));
  const items = new Map<string, TemplateItem>(kept.map((item) => [item.id, item]));
  for (const { id, title, description, pinned, lastUpdated } of own) {
    const other = items.get(id);
    // Replacing an existing key keeps its place in the map. The later time wins: 500 in the
    // library and 800 here give 800.
    items.set(id, {
      id,
      title: title || other?.title || "",
      description: description || other?.description || "",
      pinned: pinned || other?.pinned || false,
      recency: Math.max(other?.recency ?? 0, Number(lastUpdated)),
      inLibrary: other !== undefined,
      isOwn: true,
    });
  }
  // The placeholder title comes last, because set earlier it would hide the title of the other
  // list.
  return [...items.values()].map((item) => ({ ...item, title: item.title || "Untitled template" }));
}

export const loadTemplates = async (api: AccountStub) =>
  mergeTemplateItems(...(await Promise.all([api.listOwnBlueprints(), api.listLibraryBlueprints()])));
