import { formatList } from "../../common/format-list.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";
import type { Discarded } from "./chat-store.ts";

/** Whose words were discarded, other than those of the one who did it; null for nobody's. */
export function writersOf({ wrote = [], author }: Discarded, me: string | undefined): string | null {
  const others = wrote.filter(({ id }) => id !== author.id);
  return others.length ? formatList(others.map(({ id, name }) => (id === me ? "you" : name))) : null;
}

/** Makes discarded words the chat's draft again. */
export async function putBack(workspace: () => WorkspaceStub, { chatId, sequence }: Discarded) {
  try {
    await workspace().putBackDiscarded(chatId, sequence);
  } catch (error) {
    console.error("Failed to put discarded code back:", error);
    const description = friendlyErrorMessage(error, "Please try again.");
    addToast({ title: "Couldn’t put it back", description, variant: "error" });
  }
}

/** Tells somebody at once whose words a colleague discards. The chat says it, too, for as long as it is there. */
export function tellDiscarded(workspace: () => WorkspaceStub, me: string | undefined, entry: Discarded) {
  const { author, wrote = [] } = entry;
  if (author.id === me || !wrote.some(({ id }) => id === me)) return;
  const action = { label: "Put it back", onClick: () => void putBack(workspace, entry) };
  addToast({ title: `${author.name} discarded the code that you were writing`, variant: "warning", action }, { timeout: 0 });
}
