/*
 * Shows the featured blueprints as a searchable grid or list. The query supplies the blueprints,
 * the list hook narrows them by the search text, and the view setting picks cards or rows. Loaded
 * data takes precedence over the state of the request: the skeleton and the error message appear
 * only while there is no value, so results already present stay visible during a reload or after a
 * failed one.
 */
import type { Blueprint } from "../../../server-api/index.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { defineList } from "../foundation/list.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, oneOf, useSetting } from "../foundation/setting.ts";
import { useList } from "../foundation/use-list.ts";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import { EmptyState, LayoutTemplate, Skeleton, ViewToggle } from "../ui/index.ts";
import { BlueprintCard, BlueprintRow, featuredBlueprints } from "./featured.tsx";

/**
 * The markup below compares with "list" and treats everything else as the grid, so a third view
 * would need a change at each of those comparisons.
 */
const viewSetting = defineSetting("explore-view", oneOf("grid", "list"));
/**
 * The search covers these two texts only; the name of an author, for example, isn't matched.
 */
const blueprintList = defineList({ words: ({ metadata }: Blueprint) => [metadata.title, metadata.description] });
/**
 * One array for all renders without data. A literal inside the component would be a new array each
 * time, and code that compares the list by identity would see a change.
 */
const NONE: never[] = [];
/**
 * Used for both the skeleton and the results, so that cards appear where their placeholders were.
 * With the usual 16px for gap-4, a width of 1100px fits four columns: 4 × 260 + 3 × 16 = 1088, and
 * the remaining 12px are shared among them.
 */
const GRID = "grid grid-cols-[repeat(auto-fill,minmax(260px,1fr))] gap-4";

/** The page of `/explore`: the featured templates of this server. */
export function ExplorePage() {
  useDocumentTitle("Explore");
  const { authenticatedApi: api } = useAuthenticatedApi();
  // An undefined value means that nothing has loaded, whereas an empty array is a valid answer and
  // leads to the empty state.
  const { value: blueprints, loading, failed, reload } = useQuery(featuredBlueprints, api);
  // May be undefined while the cards are already on screen; they accept that, so the page doesn't
  // wait for it.
  const { value: vendors } = useGatekeeperVendors(api);
  const [view, setView] = useSetting(viewSetting);
  // `narrowed` tells a search without matches from a server without featured blueprints, which get
  // different texts.
  const { found, search, setSearch, narrowed } = useList(blueprintList, blueprints ?? NONE);

  return (
    <div className="flex h-full flex-col">
      <PageHead title="Explore">
        <PageSearch label="Search blueprints" placeholder="Search blueprints…" value={search} onChange={setSearch} />
        <ViewToggle view={view} onChange={setView} />
      </PageHead>
      <PageBody about="Discover featured blueprints to use as starting points. Open one to create a workspace from it, or save it to reuse later.">
        {!blueprints && loading && (
          <div role="status" aria-label="Loading featured blueprints" className={view === "list" ? "grid gap-3" : GRID}>
            {Array.from({ length: view === "list" ? 5 : 6 }, (_, index) => (
              <Skeleton key={index} className={view === "list" ? "h-9" : "aspect-4/3"} />
            ))}
          </div>
        )}
        {!blueprints && failed && (
          <EmptyState
            icon={<LayoutTemplate />}
            title="The featured blueprints couldn’t be loaded."
            actionLabel="Try again"
            onAction={reload}
          />
        )}
        {blueprints && !found.length && (
          <EmptyState
            icon={<LayoutTemplate />}
            title={narrowed ? "No blueprints match" : "No featured blueprints yet"}
            description={
              narrowed
                ? "Try a different search term."
                : "Featured blueprints will appear here when they’re published. You can still create blueprints from your own workspaces."
            }
          />
        )}
        {found.length > 0 && (
          <ul aria-label="Featured" className={view === "list" ? "" : GRID}>
            {found.map((blueprint) => (
              <li key={blueprint.id} className={view === "list" ? "" : "grid"}>
                {view === "list" ? (
                  <BlueprintRow blueprint={blueprint} vendors={vendors} />
                ) : (
                  <BlueprintCard blueprint={blueprint} vendors={vendors} />
                )}
              </li>
            ))}
          </ul>
        )}
      </PageBody>
    </div>
  );
}
