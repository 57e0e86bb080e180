import { formatList } from "../../common/format-list.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";
import type { Discarded } from "./chat-store.ts";

/** Returns the names of the people whose edits were discarded by another person. Null if there are none. */
export function writersOf({ wrote = [], author }: Discarded, me: string | undefined): string | null {
  const others = wrote.filter(({ id }) => id !== author.id);
  return others.length ? formatList(others.map(({ id, name }) => (id === me ? "you" : name))) : null;
}

/** Restores discarded edits as the chat's draft. */
export async function restoreDiscardedEdits(workspace: () => WorkspaceStub, { chatId, sequence }: Discarded) {
  try {
    await workspace().putBackDiscarded(chatId, sequence);
  } catch (error) {
    console.error("Failed to put discarded code back:", error);
    const description = friendlyErrorMessage(error, "Please try again.");
    addToast({ title: "Couldn’t put it back", description, variant: "error" });
  }
}

/** Shows a toast if a collaborator discarded this person's edits. The chat has an entry about it, too, but the chat may be deleted. */
export function notifyDiscarded(workspace: () => WorkspaceStub, me: string | undefined, entry: Discarded) {
  const { author, wrote = [] } = entry;
  if (author.id === me || !wrote.some(({ id }) => id === me)) return;
  const action = { label: "Put it back", onClick: () => void restoreDiscardedEdits(workspace, entry) };
  addToast({ title: `${author.name} discarded the code that you were writing`, variant: "warning", action }, { timeout: 0 });
}
