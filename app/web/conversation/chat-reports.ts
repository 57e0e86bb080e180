import { useEffect, useRef } from "react";
import type { ChatMetadata, WorkpieceFile } from "../../../server-api/index.ts";
import { isAgentChat } from "./chat-list.tsx";
import type { ChatStore } from "./chat-store.ts";

/** State of the chats that the rest of the workspace page needs. */
export type ChatReports = {
  /** Ids of all chats; null until the list has loaded. */
  chatIds: readonly number[] | null;
  /** The chat to open when the person returns to the workspace. */
  lastChatId: number | null;
  /** An agent is working in the chat on screen. */
  agentActive: boolean;
  /** The file that the agent is writing in the chat on screen. */
  activeFile: WorkpieceFile | null;
  /** Names of all files that the agent has written in the current or last turn of the chat on screen. */
  writtenFiles: readonly string[];
  /** At least one chat has proposed code changes. */
  anyProposed: boolean;
  /** The chat on screen has proposed code changes. */
  proposed: boolean;
};
export const NO_REPORTS: ChatReports = {
  chatIds: null,
  lastChatId: null,
  agentActive: false,
  activeFile: null,
  writtenFiles: [],
  anyProposed: false,
  proposed: false,
};

/** Returns the most recently active chat. Chats that agents started are used only if there is no other. */
function lastOf(chats: ChatMetadata[]): number | null {
  const byTime = chats.sort((a, b) => Number(b.lastActive) - Number(a.lastActive));
  return (byTime.find((chat) => !isAgentChat(chat)) ?? byTime[0])?.id ?? null;
}

type Given = { store: ChatStore; version: number; chatId: number | null; onReport: (reports: ChatReports) => void };

/** Calls `onReport` whenever one of the reported values changes. */
export function useReports({ store, version, chatId, onReport }: Given) {
  const told = useRef("");
  useEffect(() => {
    const chat = chatId === null ? undefined : store.chats.get(chatId);
    const reports: ChatReports = {
      chatIds: store.listed ? [...store.chats].flatMap(([id, { metadata }]) => (metadata ? [id] : [])) : null,
      lastChatId: store.listed ? lastOf([...store.chats.values()].flatMap(({ metadata }) => metadata ?? [])) : null,
      agentActive: Boolean(chat?.metadata?.activeAgent),
      activeFile: chat?.stream?.activeEditingFile ?? null,
      writtenFiles: [...(chat?.writtenFiles ?? [])],
      anyProposed: [...store.chats.values()].some(({ metadata }) => metadata?.hasProposedChanges),
      proposed: Boolean(chat?.metadata?.hasProposedChanges),
    };
    const text = JSON.stringify(reports);
    if (text === told.current) return;
    told.current = text;
    onReport(reports);
  }, [store, version, chatId, onReport]);
}
