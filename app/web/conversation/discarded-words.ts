import { mergeUpdates } from "yjs";
import type { ChatAuthor } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";
import type { DraftEntry } from "./chat-store.ts";

/** Tells those whom it concerns that code was thrown away which people were writing in a chat, and gives them the way back. */
export function tellDiscarded(
  workspace: () => WorkspaceStub,
  me: string | undefined,
  chatId: number,
  drafts: DraftEntry[],
  by: ChatAuthor,
) {
  const isMine = by.id === me;
  if (!isMine && !drafts.some(({ author }) => author.id === me)) return;
  const words = mergeUpdates(drafts.map(({ update }) => update));
  async function putBack() {
    try {
      const isThere = (await workspace().listChats()).some(({ id }) => id === chatId);
      const place = isThere ? chatId : await workspace().newChat("What was being written in a deleted conversation", null);
      await workspace().updateCode(words, place);
      if (!isThere) addToast({ title: "It is in a new conversation", variant: "success" });
    } catch (error) {
      console.error("Failed to put discarded code back:", error);
      addToast({
        title: "Failed to put it back",
        variant: "error",
        action: { label: "Try again", onClick: () => void putBack() },
      });
    }
  }
  const action = { label: isMine ? "Undo" : "Put it back", onClick: () => void putBack() };
  if (isMine) addToast({ title: "Changes discarded", variant: "success", action });
  // Whoever looks elsewhere finds it when they are back.
  else addToast({ title: `${by.name} discarded the code that you were writing`, variant: "warning", action }, { timeout: 0 });
}
