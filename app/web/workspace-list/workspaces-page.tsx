import { Link } from "@tanstack/react-router";
import { useEffect, useMemo, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { PageHead, PageSearch } from "../studio/page-head.tsx";
import { useChatSearch } from "../studio/palette/chat-search.ts";
import { useSidebarWorkspaces } from "../studio/workspaces.tsx";
import { Button, Dialog, EmptyState, LayoutGrid, Plus, Skeleton } from "../ui/index.ts";
import { FeaturedBlueprints } from "./featured-blueprints.tsx";
import { WorkspaceListRow } from "./workspace-list-row.tsx";
import "./workspace-list.css";

const money = new Intl.NumberFormat("en-US", { minimumFractionDigits: 4, maximumFractionDigits: 4, useGrouping: false });
const formatTotalCost = (amount: number) => `$${money.format(amount)}`;

/** The page of `/workspaces`: everything of the person that lives on the server, and what others share with them. */
export function WorkspacesPage() {
  useDocumentTitle("Workspaces");
  const { authenticatedApi } = useAuthenticatedApi();
  const { favorites, recent, brimlosLoading, brimlosFailed, onReload } = useSidebarWorkspaces();
  // Others invite and remove people.
  useEffect(onReload, [onReload]);
  const [text, setText] = useState("");
  const query = text.trim();
  const [shown, setShown] = useState<BrimloSummary | null>(null);
  const all = useMemo(() => [...favorites, ...recent], [favorites, recent]);
  const { hits, searching, limit } = useChatSearch(authenticatedApi, all, query);

  const passes = ({ id, title }: BrimloSummary) => title.toLowerCase().includes(query.toLowerCase()) || hits.has(id);
  const groups = [favorites, recent].map((group) => (query ? group.filter(passes) : group)).filter((group) => group.length);
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Workspaces">
        {all.length > 0 && (
          <PageSearch label="Search workspaces" placeholder="Search workspaces…" value={text} onChange={setText} />
        )}
        <Button variant="primary" asChild>
          <Link to="/">
            <Plus />
            Create workspace
          </Link>
        </Button>
      </PageHead>
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pt-1 pb-8">
        <p className="mb-4 text-small text-ink-soft">
          Each workspace is an isolated environment with its own conversations, gatekeepers, and outputs.
        </p>
        {groups.map((group) => (
          <ul key={group === groups[0] ? "first" : "rest"} className="workspace-rows">
            {group.map((workspace) => (
              <WorkspaceListRow
                key={workspace.id}
                workspace={workspace}
                snippet={query ? hits.get(workspace.id)?.snippet : undefined}
                onInformation={() => setShown(workspace)}
              />
            ))}
          </ul>
        ))}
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
        {query && !groups.length && all.length > 0 && (
          <p role="status" className="py-8 text-center text-ink-soft">
            {searching ? "Searching messages…" : "No workspaces found"}
          </p>
        )}
        {limit && <p className="py-3 text-small text-ink-soft">{limit}</p>}
      </div>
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
