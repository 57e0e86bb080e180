/*
 * Edits a workspace's title in a local draft and passes the trimmed result to the rename function
 * shared by the sidebar. Enter, Escape and blur all go through one close function, which acts once
 * per mount.
 */
import { useRef, useState } from "react";
import type { BrimloSummary } from "../../../../server-api/index.ts";
import { TextInput } from "../../ui/index.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";

/** Text field for renaming a workspace. Blur and Enter save, Escape cancels. */
export function WorkspaceTitleField({
  workspace,
  onClose,
  className,
}: {
  workspace: BrimloSummary;
  onClose: () => void;
  className?: string;
}) {
  const { onRename } = useSidebarWorkspaces();
  const [text, setText] = useState(workspace.title);
  const closed = useRef(false);
  function close(save: boolean) {
    // If the parent removes the focused field, a blur can follow Enter or Escape. Without this
    // check, that blur would save a cancelled title.
    if (closed.current) return;
    closed.current = true;
    onClose();
    const title = text.trim();
    if (save && title && title !== workspace.title) void onRename(workspace, title);
  }
  return (
    <TextInput
      aria-label="Workspace title"
      className={className}
      ref={(field) => {
        // Wait until the closing menu has restored the focus.
        if (field) requestAnimationFrame(() => field.focus());
      }}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => close(true)}
      onKeyDown={(event) => {
        if (event.key === "Enter") close(true);
        if (event.key === "Escape") close(false);
      }}
    />
  );
}
