/*
 * Draws one workspace as a row that links to it, and swaps the link for a text field while its
 * title is edited. The same menu items serve the context menu and the options button. Renaming is
 * state of the row itself, while a request for information is passed up to the parent with the
 * workspace. The row is memoized, so it renders again only when a prop or its own state changes.
 */
import { Link } from "@tanstack/react-router";
import { memo, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { WorkspaceMenuItems } from "../studio/sidebar/workspace-menu-items.tsx";
import { WorkspaceTile } from "../studio/sidebar/workspace-tile.tsx";
import { WorkspaceTitleField } from "../studio/sidebar/workspace-title-field.tsx";
import { Button, Clock, ContextMenu, Ellipsis, Menu, Search } from "../ui/index.ts";

/** A workspace in the list, with its menu. `snippet` is the matching text of a chat. */
export const WorkspaceListRow = memo(function WorkspaceListRow({
  workspace,
  snippet,
  onInformation,
}: {
  workspace: BrimloSummary;
  snippet?: string;
  /**
   * Should keep its identity between renders, or the memoization has no effect. A state setter, as
   * the workspaces page passes, does.
   */
  onInformation: (workspace: BrimloSummary) => void;
}) {
  // Set by the menu's rename item and cleared when the title field closes. It also decides whether
  // the closing menu may take the focus back.
  const [renaming, setRenaming] = useState(false);
  const { id, title, pinned, owner, lastActive } = workspace;
  // Built once and placed in both menus below, so that right-clicking and the options button offer
  // the same actions.
  const items = (
    <WorkspaceMenuItems
      workspace={workspace}
      onRename={() => setRenaming(true)}
      onInformation={() => onInformation(workspace)}
      words={{ pinFailed: "Failed to update favorite status", removed: "Workspace removed from list" }}
    />
  );
  // Shared by the link and the renaming view, so the rest of the row stays the same while the
  // title is edited. `ml-auto` keeps the owner and time at the right edge even without a snippet.
  const about = (
    <>
      {snippet && (
        <span className="flex min-w-0 flex-1 items-center gap-1.5 text-small text-ink-soft">
          <Search className="size-3.5 flex-none" />
          <span className="truncate" dir="auto">
            {snippet}
          </span>
        </span>
      )}
      <span className="ml-auto flex flex-none items-center gap-5 text-small text-ink-soft">
        {owner && <span>Shared by {owner.name}</span>}
        <span className="hidden w-20 items-center gap-1.5 md:flex">
          <Clock className="size-3.5" />
          {formatTimeAgo(lastActive)}
        </span>
      </span>
    </>
  );
  // The title field replaces the whole link instead of sitting inside it, where a click into the
  // text would also open the workspace. The options button is a sibling of the link for the same
  // reason.
  return (
    <ContextMenu items={items}>
      <li className="ui-thing">
        {renaming ? (
          <div className="ui-thing-main">
            <WorkspaceTile title={title} favorite={pinned} />
            <WorkspaceTitleField workspace={workspace} onClose={() => setRenaming(false)} className="max-w-80" />
            {about}
          </div>
        ) : (
          <Link to="/workspace/$id" params={{ id }} className="ui-thing-main">
            <WorkspaceTile title={title} favorite={pinned} />
            <span className="truncate font-medium" dir="auto" title={title}>
              {title || "Untitled Workspace"}
            </span>
            {pinned && <span className="sr-only">Favorite</span>}
            {about}
          </Link>
        )}
        <Menu
          align="end"
          // Keep the focus in the text field that "Rename" opens.
          onCloseAutoFocus={(event) => renaming && event.preventDefault()}
          trigger={
            // No tooltip: it would cover the next row's button.
            <Button
              variant="quiet"
              data-square=""
              aria-label={`Options for ${title || "Untitled Workspace"}`}
              title="Options"
              className="mr-1"
            >
              <Ellipsis />
            </Button>
          }
        >
          {items}
        </Menu>
      </li>
    </ContextMenu>
  );
});
