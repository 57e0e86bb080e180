import type { BrimloSummary } from "../../../../server-api/index.ts";
import { Info, MenuItem, MenuSeparator, Pencil, Star, Trash2, UserPlus } from "../../ui/index.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";

/** Menu items of a workspace in a list. People with the role "use" get no items that change the workspace for others. */
export function WorkspaceMenuItems({
  workspace,
  onRename,
  onInformation,
  words = {},
}: {
  workspace: BrimloSummary;
  /** Shows the text field for the new title. */
  onRename: () => void;
  onInformation?: () => void;
  /** Replaces the default texts of the list's toasts. */
  words?: { pinFailed?: string; removed?: string };
}) {
  const { onTogglePin, onShare, onDelete } = useSidebarWorkspaces();
  const { pinned, owner, role } = workspace;
  const builds = role !== "use";
  return (
    <>
      {builds && (
        <MenuItem icon={<Pencil />} onSelect={onRename}>
          Rename
        </MenuItem>
      )}
      <MenuItem
        icon={<Star className={pinned ? "fill-current" : ""} />}
        onSelect={() => void onTogglePin(workspace, words.pinFailed)}
      >
        {pinned ? "Unfavorite" : "Favorite"}
      </MenuItem>
      {onInformation && (
        <MenuItem icon={<Info />} onSelect={onInformation}>
          Information
        </MenuItem>
      )}
      {builds && (
        <MenuItem icon={<UserPlus />} onSelect={() => onShare(workspace)}>
          Share
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger onSelect={() => onDelete(workspace, words.removed)}>
        {owner ? "Dismiss" : "Delete"}
      </MenuItem>
    </>
  );
}
