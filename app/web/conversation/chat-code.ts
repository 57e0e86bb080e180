import { useEffect, useRef } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import type { Chat, ChatStore } from "./chat-store.ts";
import { knowsAllProposed, proposedChanges } from "./proposed-changes.ts";

/** Code changes of the chat on screen, as updates of the shared code document. Each list is in the order in which the updates were made. */
export type ChatCode = {
  chatId: number | null;
  /** Updates that wait to be accepted or discarded. */
  proposed: readonly Uint8Array[];
  /** Unsaved edits by people, applied after `proposed`. */
  drafts: readonly Uint8Array[];
  /** Code that the agent is writing now, applied after `proposed`. */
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

/** Reports the code changes of the chat on screen to `onChatCode`. Loads earlier history until all proposed changes are known. */
export function useChatCode({ store, version, chatId, chat, messages, onChatCode }: Given) {
  const proposes = Boolean(chat?.metadata?.hasProposedChanges);
  const incomplete = Boolean(chat?.loaded && proposes && !knowsAllProposed(messages, chat.compactions));
  const { overseer } = store;
  const failedOn = useRef<{ chatId: number; overseer: unknown } | null>(null);
  useEffect(() => {
    if (!incomplete || chatId === null || !chat || chat.loadingEarlier) return;
    // `loadEarlier` reports its own errors. Retry only on the next session, otherwise this effect would loop.
    if (failedOn.current?.chatId === chatId && failedOn.current.overseer === overseer) return;
    store.loadEarlier(chatId).catch(() => {
      failedOn.current = { chatId, overseer };
    });
  }, [store, overseer, chatId, chat, incomplete, messages]);

  const told = useRef<{ chatId: number | null; from: unknown[] }>({ chatId: null, from: [] });
  useEffect(() => {
    // Report nothing until all proposed changes are loaded: a part of them would produce code that nobody wrote.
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
