import { useEffect, useRef } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import type { Chat, ChatStore } from "./chat-store.ts";
import { knowsAllProposed, proposedChanges } from "./proposed-changes.ts";

/** What the chat on screen would change of the code: updates of the shared document, each list in the order they were made. */
export type ChatCode = {
  chatId: number | null;
  /** Waits to be accepted or discarded. */
  proposed: readonly Uint8Array[];
  /** Written by people, on top of that, and not saved as changes yet. */
  drafts: readonly Uint8Array[];
  /** What the agent is writing, on top of what is proposed. */
  streaming: readonly Uint8Array[];
};
export const NO_CHAT_CODE: ChatCode = { chatId: null, proposed: [], drafts: [], streaming: [] };

type Given = {
  store: ChatStore;
  version: number;
  chatId: number | null;
  chat: Chat | null;
  messages: readonly ChatMessage[];
  onChatCode: (code: ChatCode) => void;
};

/** Tells the page beside the chats what the one on screen would change, and loads its history as far back as that takes. */
export function useChatCode({ store, version, chatId, chat, messages, onChatCode }: Given) {
  const proposes = Boolean(chat?.metadata?.hasProposedChanges);
  const incomplete = Boolean(chat?.loaded && proposes && !knowsAllProposed(messages, chat.compactions));
  const { overseer } = store;
  const failedOn = useRef<{ chatId: number; overseer: unknown } | null>(null);
  useEffect(() => {
    if (!incomplete || chatId === null || !chat || chat.loadingEarlier) return;
    // A failure is told where it happens; the next session tries again.
    if (failedOn.current?.chatId === chatId && failedOn.current.overseer === overseer) return;
    store.loadEarlier(chatId).catch(() => {
      failedOn.current = { chatId, overseer };
    });
  }, [store, overseer, chatId, chat, incomplete, messages]);

  const told = useRef<{ chatId: number | null; from: unknown[] }>({ chatId: null, from: [] });
  useEffect(() => {
    // Half of what is proposed would show code that nobody wrote.
    const proposed = chat?.loaded && !incomplete ? messages : null;
    const from = [proposed, chat?.drafts, chat?.stream?.codeUpdates];
    if (told.current.chatId === chatId && from.every((part, at) => part === told.current.from[at])) return;
    told.current = { chatId, from };
    onChatCode({
      chatId,
      proposed: proposed && chat ? proposedChanges(proposed, chat.compactions).map(({ update }) => update) : [],
      drafts: chat?.drafts.map(({ update }) => update) ?? [],
      streaming: chat?.stream?.codeUpdates ?? [],
    });
  }, [version, chatId, chat, messages, incomplete, onChatCode]);
}
