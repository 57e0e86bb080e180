import { type RefObject, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";
import { useDeletedDrafts } from "./chat-drafts.ts";
import { ChatStore, type DraftEntry } from "./chat-store.ts";
import { notifyDiscarded } from "./discarded-edits.ts";
import type { PanelProps } from "./panel-props.ts";

type Given = {
  /** Storage scope: account and workspace. */
  keptAs: string;
  userId: string | undefined;
  props: PanelProps;
  /** Props of the latest render. */
  host: RefObject<PanelProps>;
  getWorkspace: () => WorkspaceStub;
};

/** Creates the store of the workspace's chats, and forwards its events to the panel's host. Leaves the chat on screen when it is deleted. */
export function useChatStore({ keptAs, userId, props, host, getWorkspace }: Given) {
  const { overseer, selectedChatId: chatId, actions, onNavigateToChat: onNavigate } = props;
  const moveToNewChat = useDeletedDrafts(keptAs, chatId);
  /** The chat that this person is deleting. They need no message that it is gone. */
  const removing = useRef<number | null>(null);
  const chatGone = useRef((_id: number, _drafts: DraftEntry[]) => {});
  chatGone.current = (id, drafts) => {
    const shown = id === chatId;
    const hadCode = drafts.some(({ author }) => author.id === userId);
    moveToNewChat(id, (hadWords) => {
      if (!shown || id === removing.current) return;
      addToast({
        title: "This conversation is no longer there",
        description:
          [
            hadWords ? "What you were writing is in the message box." : "",
            hadCode ? "The code that you were writing is in a new conversation." : "",
          ]
            .join(" ")
            .trim() || undefined,
        variant: "info",
      });
    });
    if (shown) onNavigate("all", { replace: true });
  };
  const [store] = useState(
    () =>
      new ChatStore(() => ({
        deleted: (id, drafts) => chatGone.current(id, drafts),
        discarded: (entry) => notifyDiscarded(getWorkspace, userId, entry),
        code: (id, code) => id === host.current.selectedChatId && host.current.onStreamingCode(code),
        appsChanged: () => host.current.onBrimloPreviewStale(),
        appsWorkedOn: (id) => id === host.current.selectedChatId && host.current.onAppsWorkedOn(),
        verify: (id, requestId, appId) => host.current.onVerifyAppRequested(id, requestId, appId),
      })),
  );
  useEffect(() => store.follow(overseer), [store, overseer]);
  useEffect(() => () => store.close(), [store]);
  useEffect(() => {
    if (actions) store.showActions(actions);
  }, [store, actions]);
  const version = useSyncExternalStore(store.subscribe, store.version);
  return { store, version, chatGone, removing };
}

/** Loads the chat on screen. Returns an error message if that fails. */
export function useOpening(
  store: ChatStore,
  overseer: WorkspaceStub,
  chatId: number | null,
  gone: RefObject<(id: number, drafts: DraftEntry[]) => void>,
) {
  const [failure, setFailure] = useState<string | null>(null);
  const [tries, setTries] = useState(0);
  useEffect(() => {
    if (chatId === null) return;
    let over = false;
    setFailure(null);
    store.open(chatId).catch((error) => {
      // After a connection error, the next session loads the chat again.
      if (over || isConnectionError(error)) return;
      console.error("Failed to load chat history:", error);
      if (!store.listed || store.chats.get(chatId)?.metadata)
        setFailure(friendlyErrorMessage(error, "This chat couldn’t be loaded."));
      else gone.current(chatId, []);
    });
    return () => {
      over = true;
    };
  }, [store, chatId, overseer, tries]);
  return { failure, again: () => setTries(tries + 1) };
}
