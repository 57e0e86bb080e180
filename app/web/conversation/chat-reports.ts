import { useEffect, useRef } from "react";
import type { ChatMetadata, WorkpieceFile } from "../../../server-api/index.ts";
import { isAgents } from "./chat-list.tsx";
import type { ChatStore } from "./chat-store.ts";

/** What the page beside the chats follows of them. */
export type ChatReports = {
  /** Every chat there is; null until they are known. */
  chatIds: readonly number[] | null;
  /** The one that a person coming back goes on with. */
  lastChatId: number | null;
  /** An agent works in the chat on screen. */
  agentActive: boolean;
  /** The file that it is writing there. */
  activeFile: WorkpieceFile | null;
  /** Some chat proposes changes of the code. */
  anyProposed: boolean;
  /** The chat on screen does. */
  proposed: boolean;
};
export const NO_REPORTS: ChatReports = {
  chatIds: null,
  lastChatId: null,
  agentActive: false,
  activeFile: null,
  anyProposed: false,
  proposed: false,
};

/** The latest that people talk in; those that agents began come after. */
function lastOf(chats: ChatMetadata[]): number | null {
  const byTime = chats.sort((a, b) => Number(b.lastActive) - Number(a.lastActive));
  return (byTime.find((chat) => !isAgents(chat)) ?? byTime[0])?.id ?? null;
}

type Given = { store: ChatStore; version: number; chatId: number | null; onReport: (reports: ChatReports) => void };

/** Tells the page beside the chats what it follows of them, whenever that changes. */
export function useReports({ store, version, chatId, onReport }: Given) {
  const told = useRef("");
  useEffect(() => {
    const chat = chatId === null ? undefined : store.chats.get(chatId);
    const reports: ChatReports = {
      chatIds: store.listed ? [...store.chats].flatMap(([id, { metadata }]) => (metadata ? [id] : [])) : null,
      lastChatId: store.listed ? lastOf([...store.chats.values()].flatMap(({ metadata }) => metadata ?? [])) : null,
      agentActive: Boolean(chat?.metadata?.activeAgent),
      activeFile: chat?.stream?.activeFile ?? null,
      anyProposed: [...store.chats.values()].some(({ metadata }) => metadata?.hasProposedChanges),
      proposed: Boolean(chat?.metadata?.hasProposedChanges),
    };
    const text = JSON.stringify(reports);
    if (text === told.current) return;
    told.current = text;
    onReport(reports);
  }, [store, version, chatId, onReport]);
}
