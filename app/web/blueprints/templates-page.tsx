/*
 * Shows the person's templates as a searchable list, with favorites, removal and upload of an
 * archive. The items come from a cached query, pass through the list definition for filtering and
 * ordering, and end up as rows or as one of four substitutes: no match, nothing yet, failed,
 * loading. Toggling a favorite edits the cached items around the request, while removal waits for
 * the server before it edits them. An upload edits nothing locally and reloads the query instead.
 */
import { Link } from "@tanstack/react-router";
import { useRef, useState } from "react";
import { formatTimeAgo } from "../../common/amounts.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineList } from "../foundation/list.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useList } from "../foundation/use-list.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import { loadTemplates, type TemplateItem } from "../studio/templates.ts";
import {
  addToast,
  Button,
  Clock,
  Ellipsis,
  EmptyState,
  LayoutTemplate,
  LongList,
  Menu,
  MenuItem,
  nameHue,
  SingleFileInput,
  Skeleton,
  Star,
  Upload,
  X,
} from "../ui/index.ts";
import { DeleteTemplateDialog } from "./delete-template-dialog.tsx";

/**
 * The query needs nothing but the session's API, which is why the cache edits in the page address
 * its entry with an empty argument list, `[]`.
 */
const templates = defineQuery(loadTemplates, { what: "blueprints", freshFor: 0 });
/**
 * Favorites come first, then the most recent. With `a` unpinned at recency 200 and `b` pinned at
 * recency 100, the first difference is 1 - 0 = 1, so `b` goes ahead. When both are pinned or both
 * are not, it is 0 and `||` falls through to the recency.
 */
const templateList = defineList({
  words: ({ title, description }: TemplateItem) => [title, description],
  orders: { favorites: (a, b) => Number(b.pinned) - Number(a.pinned) || b.recency - a.recency },
});
/**
 * One shared array stands in until the items have loaded. A literal `[]` in the component would be
 * a new object on each render and would look like a changed list to memoized code.
 */
const NONE: never[] = [];

/**
 * Builds an updater for the cached items. It copies the array and the matching item and keeps the
 * other items' identity; an unknown id leaves the contents as they were.
 */
const change = (id: string, changes: Partial<TemplateItem>) => (items: TemplateItem[]) =>
  items.map((item) => (item.id === id ? { ...item, ...changes } : item));

/** The page of `/blueprints`: templates that the person published or added to their library. */
export function TemplatesPage() {
  useDocumentTitle("Templates");
  const { authenticatedApi: api } = useAuthenticatedApi();
  // `items` is undefined until a load has succeeded, which differs from an empty array: the first
  // leads to the placeholders or the failure, the second to the invitation to create something.
  const { value: items, failed, reload } = useQuery(templates, api);
  const { found, search, setSearch } = useList(templateList, items ?? NONE);
  const upload = useUpload(api, reload);
  const [deleted, setDeleted] = useState<TemplateItem | null>(null);

  // Both directions write a fixed value taken from the item as it was drawn, instead of flipping
  // whatever the cache holds. For an unpinned item, `now` writes true, the server gets true, and
  // `undo` writes false again. Undo touches just `pinned`, so other fields stay as it finds them.
  // Errors end here because the row discards the promise.
  async function togglePinned({ id, pinned }: TemplateItem) {
    try {
      await templates.change([], {
        now: change(id, { pinned: !pinned }),
        undo: change(id, { pinned }),
        send: () => api.setBlueprintPinned(id, !pinned),
      });
    } catch (error) {
      console.error("Failed to update blueprint pin:", error);
      addToast({ title: "Failed to update favorite", variant: "error" });
    }
  }
  // Shared by the direct removal and the one confirmed in the dialog, so both report a failure
  // alike.
  function failedToRemove(error: unknown) {
    console.error("Failed to remove blueprint from library:", error);
    addToast({ title: "Failed to remove template", variant: "error" });
  }
  // The server goes first: if it rejects, the error leaves this function before the list or the
  // success message is touched. Callers must handle that rejection. An own template stays listed
  // with `inLibrary` false, which takes the removal entry out of its menu; somebody else's
  // disappears from the list.
  async function removeTemplate({ id, isOwn }: TemplateItem) {
    await api.removeBlueprintFromLibrary(id);
    templates.update([], (items) => (isOwn ? change(id, { inLibrary: false })(items) : items.filter((item) => item.id !== id)));
    addToast({ title: "Removed from library", variant: "success" });
  }
  // Asks the server about the upload state at the moment of the click, since the list item isn't
  // consulted for it. A missing answer counts as not uploaded and leads to direct removal. The
  // `await` in the `else` branch matters: without it, a failed removal would bypass this `catch`.
  async function remove(item: TemplateItem) {
    try {
      // An uploaded template exists only here: confirm before it is deleted.
      if ((await api.isBlueprintInLibrary(item.id))?.uploaded) setDeleted(item);
      else await removeTemplate(item);
    } catch (error) {
      failedToRemove(error);
    }
  }

  // The order of the cases below carries their meaning. No rows but a nonempty `items` means that
  // the search hid everything; an empty array is still truthy and means an empty library. `failed`
  // is tested after both, so a failure replaces the list only when there are no items to show. The
  // file chooser stands outside these cases because the buttons in the head and in the empty state
  // share it.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Templates">
        {items && items.length > 0 && (
          <>
            <PageSearch label="Search blueprints" placeholder="Search blueprints…" value={search} onChange={setSearch} />
            <Button asChild>
              <Link to="/explore">Explore</Link>
            </Button>
            <Button disabled={upload.busy} title="Upload an app archive (.brimlo)" onClick={upload.choose}>
              <Upload />
              {upload.busy ? "Uploading…" : "Upload"}
            </Button>
          </>
        )}
      </PageHead>
      {upload.chooser}
      <PageBody about="Reusable starting points you've published or saved. Spin up a workspace from any of them.">
        {found.length > 0 ? (
          <LongList items={found} search={search}>
            {(drawn) => (
              <ul aria-label="Templates" className="ui-things" data-tall="">
                {drawn.map((item) => (
                  <TemplateRow
                    key={item.id}
                    item={item}
                    onTogglePinned={() => void togglePinned(item)}
                    onRemove={() => void remove(item)}
                  />
                ))}
              </ul>
            )}
          </LongList>
        ) : items?.length ? (
          <EmptyState icon={<LayoutTemplate />} title="No blueprints found" />
        ) : items ? (
          <EmptyState
            icon={<LayoutTemplate />}
            title="No blueprints yet"
            description="Publish a workspace as a blueprint, or add one from Explore."
          >
            <Button variant="primary" asChild>
              <Link to="/explore">Explore blueprints</Link>
            </Button>
            <Button disabled={upload.busy} onClick={upload.choose}>
              <Upload />
              {upload.busy ? "Uploading…" : "Upload archive"}
            </Button>
          </EmptyState>
        ) : failed ? (
          <EmptyState
            icon={<LayoutTemplate />}
            title="Something went wrong loading your blueprints."
            actionLabel="Try again"
            onAction={reload}
          />
        ) : (
          <div role="status" aria-label="Loading blueprints" className="grid gap-3">
            {["a", "b", "c"].map((key) => (
              <Skeleton key={key} className="h-11" />
            ))}
          </div>
        )}
      </PageBody>
      {deleted && (
        <DeleteTemplateDialog
          title={deleted.title}
          isOwn={false}
          onClose={() => setDeleted(null)}
          onDelete={() =>
            removeTemplate(deleted).catch((error) => {
              // Reported and then thrown again, so that the promise handed to the dialog rejects
              // and a failed deletion can't pass for a finished one.
              failedToRemove(error);
              throw error;
            })
          }
        />
      )}
    </div>
  );
}

/** Uploads a template file. */
function useUpload(api: AccountStub, onDone: () => void) {
  // Connects `choose` to the rendered `chooser`. The caller has to render that element: while the
  // ref is null, `choose` does nothing.
  const input = useRef<HTMLInputElement>(null);
  const [busy, setBusy] = useState(false);
  // `onDone` runs after a successful import, so a failure doesn't reload the list. `finally`
  // clears `busy` on both outcomes; otherwise the upload buttons would stay disabled after an
  // error.
  async function send(file: File) {
    setBusy(true);
    try {
      await api.importBlueprint(file.stream());
      addToast({ title: "Template uploaded", variant: "success" });
      onDone();
    } catch (error) {
      console.error("Failed to upload blueprint:", error);
      const description = errorMessageOr(error, "Please try again.");
      addToast({ title: "Failed to upload template", description, variant: "error" });
    } finally {
      setBusy(false);
    }
  }
  return {
    busy,
    choose: () => input.current?.click(),
    chooser: <SingleFileInput ref={input} accept=".brimlo" onFile={send} />,
  };
}

/**
 * The menu is a sibling of the link, not its child, so using it doesn't open the template. With
 * `inLibrary` false, the menu offers just the favorite entry.
 */
function TemplateRow({
  item: { id, title, description, recency, pinned, inLibrary },
  onTogglePinned,
  onRemove,
}: {
  item: TemplateItem;
  onTogglePinned: () => void;
  onRemove: () => void;
}) {
  // The tile's colours derive from the title, so renaming a template can change them. Lightness
  // and chroma are fixed for both colour schemes and just the hue varies, which keeps the contrast
  // between icon and tile similar from row to row.
  const hue = nameHue(title);
  return (
    <li className="ui-thing">
      <Link to="/blueprint/$id" params={{ id }} className="ui-thing-main">
        <span
          aria-hidden="true"
          className="grid size-8 flex-none place-content-center rounded-control"
          style={{
            background: `light-dark(oklch(94% 0.022 ${hue}), oklch(30% 0.03 ${hue}))`,
            color: `light-dark(oklch(45% 0.09 ${hue}), oklch(84% 0.06 ${hue}))`,
          }}
        >
          <LayoutTemplate />
        </span>
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1.5">
            {pinned && <Star role="img" aria-hidden={false} aria-label="Favorite" className="size-3.5 fill-current" />}
            <strong className="truncate font-medium" dir="auto">
              {title}
            </strong>
          </span>
          {description && (
            <span className="block truncate text-small text-ink-soft" dir="auto">
              {description}
            </span>
          )}
        </span>
        <span className="flex w-22 flex-none items-center gap-1.5 text-small text-ink-soft">
          <Clock className="size-3.5" />
          {formatTimeAgo(new Date(recency))}
        </span>
      </Link>
      <Menu
        align="end"
        trigger={
          <Button variant="quiet" data-square="" aria-label={`Options for ${title}`} title="Options" className="mr-1">
            <Ellipsis />
          </Button>
        }
      >
        <MenuItem icon={<Star className={pinned ? "fill-current" : ""} />} onSelect={onTogglePinned}>
          {pinned ? "Unfavorite" : "Favorite"}
        </MenuItem>
        {inLibrary && (
          <MenuItem icon={<X />} danger onSelect={onRemove}>
            Remove from library
          </MenuItem>
        )}
      </Menu>
    </li>
  );
}
