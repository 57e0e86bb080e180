/*
 * Lists the person's workspaces, favorites first, and searches them by title and by the text of
 * their chats. Both kinds of matches are merged into one list, which is then split into a group of
 * favorites and a group of the others. A row reports a request for information back to the page,
 * which shows the details in a single shared dialog. Loading, failure, having no workspaces and
 * finding nothing each have their own view below the list.
 */
import { Link } from "@tanstack/react-router";
import { useEffect, useMemo, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useList } from "../foundation/use-list.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import { useChatSearch } from "../studio/palette/chat-search.ts";
import { useSidebarWorkspaces, workspacesByName } from "../studio/workspaces.tsx";
import { Button, Dialog, EmptyState, LayoutGrid, LongList, Plus, Search, Skeleton } from "../ui/index.ts";
import { FeaturedBlueprints } from "./featured-blueprints.tsx";
import { WorkspaceListRow } from "./workspace-list-row.tsx";

/**
 * Four decimals keep small costs visible: 0.0123 would otherwise be rounded to 0.01. Without
 * grouping, 1234.5 becomes 1234.5000.
 */
const money = new Intl.NumberFormat("en-US", { minimumFractionDigits: 4, maximumFractionDigits: 4, useGrouping: false });
const formatTotalCost = (amount: number) => `$${money.format(amount)}`;

/** The page of `/workspaces`: cloud workspaces that the person owns or that are shared with them. */
export function WorkspacesPage() {
  useDocumentTitle("Workspaces");
  const { authenticatedApi } = useAuthenticatedApi();
  // The effect below runs again whenever `onReload` changes, so it needs a stable identity; a new
  // function on each render would reload on each render.
  const { favorites, recent, brimlosLoading, brimlosFailed, onReload } = useSidebarWorkspaces();
  // Reload on opening: other people may have added or removed this person.
  useEffect(onReload, [onReload]);
  // The workspace whose details are open, or null when the dialog is closed. It holds the object
  // from the time of the click, so a later reload of the list doesn't change an open dialog.
  const [shown, setShown] = useState<BrimloSummary | null>(null);
  // Memoized because the merged list below depends on it: a new array on each render would compute
  // that again each time. Favorites come first, an order that the filter below keeps.
  const all = useMemo(() => [...favorites, ...recent], [favorites, recent]);
  const { found, search, setSearch, narrowed } = useList(workspacesByName, all);
  const { hits, searching, limit } = useChatSearch(authenticatedApi, all, search);
  // A workspace is listed if its title or one of its chats matches. With A, B and C in `all`, C
  // found by title and A by a chat, the result is A, C. Filtering `all` lists a workspace once
  // even if it matches both ways.
  const listed = useMemo(() => {
    // A set compares objects by identity, so `found` has to hold the same objects as `all`. Chat
    // hits are looked up by id instead.
    const named = new Set(found);
    // Without chat hits, `found` is used as it is, in its own order and with its own array
    // identity.
    return hits.size ? all.filter((workspace) => named.has(workspace) || hits.has(workspace.id)) : found;
  }, [all, found, hits]);
  // The rows are split by `pinned` after LongList has chosen which to draw, and an empty group is
  // dropped so that it leaves no bare list. Failure and the blueprints appear only while there are
  // no workspaces at all, so a failed reload keeps the rows that are already there. While chats
  // are still being searched, a search without matches says so, rather than claiming too early
  // that nothing was found.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Workspaces">
        {all.length > 0 && (
          <PageSearch label="Search workspaces" placeholder="Search workspaces…" value={search} onChange={setSearch} />
        )}
        <Button variant="primary" asChild>
          <Link to="/">
            <Plus />
            Create workspace
          </Link>
        </Button>
      </PageHead>
      <PageBody about="Each workspace is an isolated environment with its own conversations, gatekeepers, and outputs.">
        <LongList items={listed} search={search}>
          {(drawn) =>
            [true, false]
              .map((favorite) => drawn.filter(({ pinned }) => pinned === favorite))
              .filter((group) => group.length)
              .map((group, index) => (
                <ul key={index} className="ui-things">
                  {group.map((workspace) => (
                    <WorkspaceListRow
                      key={workspace.id}
                      workspace={workspace}
                      snippet={hits.get(workspace.id)?.snippet}
                      onInformation={setShown}
                    />
                  ))}
                </ul>
              ))
          }
        </LongList>
        {brimlosLoading && (
          <div role="status" aria-label="Loading workspaces" className="grid gap-3">
            <Skeleton className="h-8" />
            <Skeleton className="h-8" />
            <Skeleton className="h-8" />
          </div>
        )}
        {!all.length && brimlosFailed && (
          <EmptyState
            icon={<LayoutGrid />}
            title="Something went wrong loading your workspaces."
            actionLabel="Try again"
            onAction={onReload}
          />
        )}
        {!all.length && !brimlosLoading && !brimlosFailed && <FeaturedBlueprints />}
        {narrowed && !listed.length && all.length > 0 && (
          <div role="status">
            {searching ? (
              <p className="py-8 text-center text-ink-soft">Searching messages…</p>
            ) : (
              <EmptyState icon={<Search />} title="No workspaces found" />
            )}
          </div>
        )}
        {limit && <p className="py-3 text-small text-ink-soft">{limit}</p>}
      </PageBody>
      <Dialog
        open={shown !== null}
        onOpenChange={() => setShown(null)}
        title={shown?.title || "Untitled Workspace"}
        footer={<Button onClick={() => setShown(null)}>Close</Button>}
      >
        {shown && (
          <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-2 [&_dt]:text-ink-soft">
            <dt>Author</dt>
            <dd>{shown.owner?.name ?? "You"}</dd>
            {shown.totalCost !== undefined && (
              <>
                <dt>Total cost</dt>
                <dd>{formatTotalCost(shown.totalCost)}</dd>
              </>
            )}
            {shown.created && (
              <>
                <dt>Created</dt>
                <dd>{shown.created.toLocaleString()}</dd>
              </>
            )}
            <dt>Last active</dt>
            <dd>{shown.lastActive.toLocaleString()}</dd>
          </dl>
        )}
      </Dialog>
    </div>
  );
}
