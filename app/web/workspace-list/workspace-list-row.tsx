import { Link } from "@tanstack/react-router";
import { useRef, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../foundation/amounts.ts";
import { useSidebarWorkspaces } from "../studio/workspaces.tsx";
import {
  Button,
  Clock,
  ContextMenu,
  Ellipsis,
  Info,
  Menu,
  MenuItem,
  MenuSeparator,
  Pencil,
  Search,
  Star,
  TextInput,
  Trash2,
  UserPlus,
} from "../ui/index.ts";
import { WorkspaceTile } from "./workspace-tile.tsx";

/** One workspace: the row opens it, its menu does the rest. `snippet` is where the searched words stand in a chat. */
export function WorkspaceListRow({
  workspace,
  snippet,
  onInformation,
}: {
  workspace: BrimloSummary;
  snippet?: string;
  onInformation: () => void;
}) {
  const { onTogglePin, onRename, onShare, onDelete } = useSidebarWorkspaces();
  const [renaming, setRenaming] = useState(false);
  const { id, title, pinned, owner, lastActive, role } = workspace;
  const items = (
    <>
      {role !== "use" && (
        <MenuItem icon={<Pencil />} onSelect={() => setRenaming(true)}>
          Rename
        </MenuItem>
      )}
      <MenuItem
        icon={<Star className={pinned ? "fill-current" : ""} />}
        onSelect={() => void onTogglePin(workspace, "Failed to update favorite status")}
      >
        {pinned ? "Unfavorite" : "Favorite"}
      </MenuItem>
      <MenuItem icon={<Info />} onSelect={onInformation}>
        Information
      </MenuItem>
      {role !== "use" && (
        <MenuItem icon={<UserPlus />} onSelect={() => void onShare(workspace)}>
          Share
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger onSelect={() => onDelete(workspace, "Workspace removed from list")}>
        {owner ? "Dismiss" : "Delete"}
      </MenuItem>
    </>
  );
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
  return (
    <ContextMenu items={items}>
      <li className="workspace-row">
        {renaming ? (
          <div className="workspace-row-main">
            <WorkspaceTile title={title} favorite={pinned} />
            <TitleField
              title={title}
              onClose={(next) => {
                setRenaming(false);
                if (next && next !== title) void onRename(workspace, next);
              }}
            />
            {about}
          </div>
        ) : (
          <Link to="/workspace/$id" params={{ id }} className="workspace-row-main">
            <WorkspaceTile title={title} favorite={pinned} />
            <span className="truncate font-medium" dir="auto">
              {title || "Untitled Workspace"}
            </span>
            {pinned && <span className="sr-only">Favorite</span>}
            {about}
          </Link>
        )}
        <Menu
          align="end"
          // The field that "Rename" opens keeps the focus.
          onCloseAutoFocus={(event) => renaming && event.preventDefault()}
          trigger={
            // Without a tooltip, which would lie over the next row's.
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
}

/** The title while it is being changed; closes once, with the new one or with null. */
function TitleField({ title, onClose }: { title: string; onClose: (next: string | null) => void }) {
  const [text, setText] = useState(title);
  const closed = useRef(false);
  function close(next: string | null) {
    if (closed.current) return;
    closed.current = true;
    onClose(next);
  }
  return (
    <TextInput
      aria-label="Workspace title"
      className="max-w-80"
      ref={(field) => {
        // The menu gives the focus back first.
        if (field) requestAnimationFrame(() => field.focus());
      }}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => close(text.trim())}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") close(text.trim());
        if (event.key === "Escape") close(null);
      }}
    />
  );
}
