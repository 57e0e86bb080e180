/*
 * Shows the person's websites as a searchable grid in the desktop application, and redirects to
 * `/outputs` elsewhere. The loaded outputs are reduced to websites, marked as favorites with the
 * help of the sidebar's workspaces, and then searched, filtered and ordered by `useList` according
 * to `websiteList`. What it finds is drawn as cards; if it finds nothing, the page chooses between
 * loading, no match, failure and an empty start.
 */
import { Link, Navigate } from "@tanstack/react-router";
import { memo, useMemo } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { defineList } from "../foundation/list.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useList } from "../foundation/use-list.ts";
import { OutputFormatThumbnail } from "../studio/output-drawing.tsx";
import "./library.css";
import { outputKey, useOutputs } from "../studio/outputs.ts";
import { PageBody, PageHead, PageSearch } from "../studio/page-head.tsx";
import { useSidebarWorkspaces } from "../studio/workspaces.tsx";
import { Button, EmptyState, Globe, IconButton, LongList, nameHue, Plus, Skeleton, Star } from "../ui/index.ts";

/**
 * The mark comes from the workspace, not from the output: all websites in a favorite workspace
 * carry it.
 */
type Website = OutputEntry & { favorite: boolean };

/** `site` is a published folder, `website` was written by an agent. */
const isSiteOutput = ({ output }: OutputEntry) => output?.id === "site" || output?.id === "website";
/**
 * The filter's "yes" must match the value that the star button passes to `choose`. `newest` puts
 * the larger time first: for times 100 and 200, the comparison gives 200 - 100 = 100, so 200
 * precedes 100.
 */
const websiteList = defineList({
  words: ({ title, workspaceTitle }: Website) => [title, workspaceTitle],
  filters: { favorite: ({ favorite }) => (favorite ? "yes" : "no") },
  orders: { newest: (a, b) => Number(b.lastActive) - Number(a.lastActive) },
});
/**
 * One shared array for the time before outputs arrive. A literal `[]` as the default would be a
 * new array on every render, and the `useMemo` below would recompute each time.
 */
const NONE: never[] = [];

/** The page of `/creations`: websites that were made for the person. Desktop application only. */
export function WebsitesPage() {
  // The hooks are in a separate component, so outputs are requested here only on the desktop.
  // `replace` keeps this address out of the history; otherwise, going back would lead to the
  // redirect again.
  return isDesktop() ? <Websites /> : <Navigate to="/outputs" replace />;
}

function Websites() {
  useDocumentTitle("Websites");
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { outputs = NONE, gathering, failed, reload } = useOutputs(api);
  const { favorites } = useSidebarWorkspaces();
  const websites = useMemo(() => {
    // These are workspace ids, hence the lookup by `workspaceId`. With "a" as the only favorite,
    // two websites in "a" and one in "b" get true, true and false.
    const pinned = new Set(favorites.map(({ id }) => id));
    // Copies each entry instead of writing to it, since the originals belong to the result of
    // `useOutputs`. New copies are made only when `outputs` or `favorites` change, which lets the
    // memoized cards skip other renders, such as typing in the search.
    return outputs.filter(isSiteOutput).map((entry): Website => ({ ...entry, favorite: pinned.has(entry.workspaceId) }));
  }, [outputs, favorites]);
  const { found, search, setSearch, chosen, choose } = useList(websiteList, websites);
  const onlyFavorites = chosen.favorite === "yes";
  // Used by both links to the builder. `as const` keeps the literal types that the router's link
  // checks need.
  const build = { to: "/studio/$kind", params: { kind: "website" } } as const;

  // The order of the cases matters. Websites already found are shown even while others are loading
  // or after a failure. With three websites loaded and a search that matches none, the page says
  // "Nothing matches" once loading has ended, even if `failed` is set; the failure with its retry
  // appears only when there are no websites at all.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Websites">
        <PageSearch label="Search websites" placeholder="Search" value={search} onChange={setSearch} />
        <IconButton
          label="Favorites only"
          aria-pressed={onlyFavorites}
          onClick={() => choose("favorite", onlyFavorites ? "all" : "yes")}
        >
          <Star className={onlyFavorites ? "fill-current" : ""} />
        </IconButton>
        <Button variant="primary" asChild>
          <Link {...build}>
            <Plus />
            New website
          </Link>
        </Button>
      </PageHead>
      <PageBody>
        {found.length > 0 ? (
          <LongList items={found} search={`${search} ${onlyFavorites}`} step={18}>
            {(drawn) => (
              <ul aria-label="Websites" className="output-grid" data-large="">
                {drawn.map((website) => (
                  <WebsiteCard key={outputKey(website)} website={website} />
                ))}
              </ul>
            )}
          </LongList>
        ) : gathering ? (
          <div role="status" aria-label="Loading websites" className="output-grid" data-large="">
            {["a", "b", "c", "d", "e", "f"].map((key) => (
              <Skeleton key={key} className="aspect-8/5" />
            ))}
          </div>
        ) : websites.length > 0 ? (
          <EmptyState icon={<Globe />} title="Nothing matches" />
        ) : failed ? (
          <EmptyState icon={<Globe />} title="Your websites could not be loaded." actionLabel="Try again" onAction={reload} />
        ) : (
          <EmptyState icon={<Globe />} title="No websites yet">
            <Button asChild>
              <Link {...build}>Build a website</Link>
            </Button>
          </EmptyState>
        )}
      </PageBody>
    </div>
  );
}

const WebsiteCard = memo(function WebsiteCard({ website }: { website: Website }) {
  const { workspaceId, workpieceId, title, workspaceTitle, lastActive, address } = website;
  // The hue is computed from this displayed name, so renaming an output can also change the color
  // of its thumbnail.
  const name = title || workspaceTitle || "Untitled";
  // `address` must be an absolute URL if present, because `new URL` throws on a bare host name.
  // Its link is a sibling of the card's link, as links can't be nested. The colored dot is hidden
  // from screen readers because the text beside it says the same.
  return (
    <li className="output-card">
      <OutputFormatThumbnail icon="globe" hue={nameHue(name)} />
      <Link
        to="/workspace/$id"
        params={{ id: workspaceId }}
        search={{ w: workpieceId }}
        className="mt-2.5 flex items-center gap-2 px-0.5"
      >
        <Globe className="text-ink-soft" />
        <strong className="min-w-0 flex-1 truncate" dir="auto">
          {name}
        </strong>
        <span className="text-small text-ink-soft">{formatTimeAgo(lastActive)}</span>
      </Link>
      <p className="mt-0.5 flex items-center gap-2 px-0.5 text-small text-ink-soft">
        <span
          className={`mx-[5px] size-1.5 flex-none rounded-pill ${address ? "bg-good" : "bg-line-strong"}`}
          aria-hidden="true"
        />
        {address ? (
          // Above the card's own link.
          <a href={address} target="_blank" rel="noopener noreferrer" className="relative truncate text-link hover:underline">
            {new URL(address).host}
          </a>
        ) : (
          "Not online"
        )}
      </p>
    </li>
  );
});
