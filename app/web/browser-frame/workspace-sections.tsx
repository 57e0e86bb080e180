/*
 * Renders the workspace part of a sidebar from the lists that useSidebarWorkspaces supplies. A
 * collapsed sidebar gets one flat run of tile links, while an expanded one gets two folding
 * sections whose rows carry a link and an options menu. The router's current path marks the open
 * workspace, and also hides the link to the full list when that list is the current page. Folding
 * and renaming are local state, so they are lost when the section or row unmounts.
 */
import { Link, useRouterState } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { FoldingSection, SidebarRowMenu } from "../studio/sidebar/sidebar-rows.tsx";
import { WorkspaceMenuItems } from "../studio/sidebar/workspace-menu-items.tsx";
import { WorkspaceTile } from "../studio/sidebar/workspace-tile.tsx";
import { WorkspaceTitleField } from "../studio/sidebar/workspace-title-field.tsx";
import { useSidebarWorkspaces } from "../studio/workspaces.tsx";
import { ArrowRight, Row, Skeleton, Star, Tooltip } from "../ui/index.ts";

/**
 * Limits the recent workspaces only, since favorites are listed in full. With 9 recent ones, 6
 * rows appear and the link reads "Show all (9)".
 */
const SIDEBAR_WORKSPACE_PREVIEW = 6;
/**
 * Counts both lists together: 5 favorites and 6 recent workspaces give 5 favorite tiles and the
 * first 3 recent ones.
 */
const MAX_TILES = 8;

/** Favorite and recent workspaces. */
export function SidebarWorkspaceSections({ collapsed }: { collapsed: boolean }) {
  const { favorites, recent, brimlosLoading } = useSidebarWorkspaces();
  const path = useRouterState({ select: ({ location }) => location.pathname });
  if (collapsed) {
    // Favorites come first, so the cut drops recent workspaces before them. The ids serve as keys
    // across the joined list, so a workspace must not be in both.
    return [...favorites, ...recent]
      .slice(0, MAX_TILES)
      .map((workspace) => <WorkspaceSign key={workspace.id} workspace={workspace} />);
  }
  return (
    <>
      <Section name="Favorites" icon={<Star className="rotate-0 opacity-100" />} count={favorites.length}>
        {favorites.length ? (
          favorites.map((workspace) => <SidebarWorkspaceRow key={workspace.id} workspace={workspace} />)
        ) : (
          <p className="px-2.25 py-1.5 text-ink-faint">Favorite a workspace to keep it here.</p>
        )}
      </Section>
      <Section name="Recent workspaces">
        {brimlosLoading ? (
          <div role="status" aria-label="Loading workspaces" className="grid gap-1.5 px-2.25 py-1">
            {[1, 2, 3, 4].map((row) => (
              <Skeleton key={row} className="h-7" />
            ))}
          </div>
        ) : (
          <>
            {recent.slice(0, SIDEBAR_WORKSPACE_PREVIEW).map((workspace) => (
              <SidebarWorkspaceRow key={workspace.id} workspace={workspace} />
            ))}
            {!recent.length ? (
              <p className="px-2.25 py-1.5 text-ink-faint">No workspaces yet.</p>
            ) : path === "/workspaces" ? null : (
              <Row asChild className="text-ink-soft">
                <Link to="/workspaces">
                  <span className="ui-row-label">
                    {recent.length > SIDEBAR_WORKSPACE_PREVIEW ? `Show all (${recent.length})` : "Show all"}
                  </span>
                  <ArrowRight />
                </Link>
              </Row>
            )}
          </>
        )}
      </Section>
    </>
  );
}

function Section(props: { name: string; icon?: ReactNode; count?: number; children: ReactNode }) {
  // Each section folds on its own and starts open. Collapsing the sidebar unmounts both, so they
  // are open again afterwards.
  const [folded, setFolded] = useState(false);
  return <FoldingSection {...props} folded={folded} onFold={setFolded} />;
}

/**
 * Selecting a boolean rerenders the caller only when the answer changes, not on each navigation.
 * The match is exact, so a deeper path does not count as open.
 */
const useIsOpen = (id: string) => useRouterState({ select: ({ location }) => location.pathname === `/workspace/${id}` });

function WorkspaceSign({ workspace: { id, title, pinned } }: { workspace: BrimloSummary }) {
  const name = title || "Untitled workspace";
  return (
    <Tooltip label={name} side="right">
      <Link
        to="/workspace/$id"
        params={{ id }}
        aria-label={name}
        aria-current={useIsOpen(id) ? "page" : undefined}
        className="mx-auto my-1 block w-fit rounded-control"
      >
        <WorkspaceTile title={title} favorite={pinned} size={28} />
      </Link>
    </Tooltip>
  );
}

function SidebarWorkspaceRow({ workspace }: { workspace: BrimloSummary }) {
  const { id, title } = workspace;
  const [renaming, setRenaming] = useState(false);
  // Must stay above the early return for renaming, because hooks have to run in the same order on
  // each render.
  const open = useIsOpen(id);
  const tile = <WorkspaceTile title={title} favorite={false} size={24} />;
  // The field replaces the link and its menu until it calls onClose.
  if (renaming) {
    return (
      <div className="flex items-center gap-2 py-0.5 pl-2.25">
        {tile}
        <WorkspaceTitleField workspace={workspace} onClose={() => setRenaming(false)} className="h-7" />
      </div>
    );
  }
  return (
    <SidebarRowMenu
      label={`Options for ${title || "Untitled workspace"}`}
      items={<WorkspaceMenuItems workspace={workspace} onRename={() => setRenaming(true)} />}
    >
      <Row asChild selected={open}>
        <Link to="/workspace/$id" params={{ id }} aria-current={open ? "page" : undefined}>
          {tile}
          <span className="ui-row-label" dir="auto">
            {title || "Untitled workspace"}
          </span>
        </Link>
      </Row>
    </SidebarRowMenu>
  );
}
