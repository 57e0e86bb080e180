import { useEffect, useState } from "react";
import type { Destination } from "../chat/attachment-tray.ts";
import { createMessage, type Message } from "../chat/message.ts";
import { workspaceFiles } from "../chat/use-attachment-tray.ts";
import { mayBeKept } from "../foundation/may-be-kept.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { localStore } from "../foundation/storage.ts";

/** A message whose words outlast the page until they are sent. */
function keptMessage(key: string, destination: Destination): Message {
  const message = createMessage(destination);
  const text = localStore.get(key);
  if (text) message.set({ draft: { text, tokens: [] } });
  message.subscribe(() => {
    const { text } = message.get().draft;
    if (text.trim() && mayBeKept(text)) localStore.set(key, text);
    else localStore.remove(key);
  });
  return message;
}

/** A message box for each chat: what was begun in one is there when the person comes back to it. */
export function useMessageBoxes(keptAs: string, chatId: number | null, getWorkspace: () => WorkspaceStub) {
  const [destination] = useState(() => workspaceFiles(getWorkspace, () => null));
  const [boxes] = useState(() => new Map<number | null, Message>());
  let message = boxes.get(chatId);
  if (!message) {
    message = keptMessage(`velmo:chat-draft:${keptAs}:${chatId ?? "new"}`, destination);
    boxes.set(chatId, message);
  }
  useEffect(() => {
    for (const box of boxes.values()) box.tray.open();
    return () => {
      for (const box of boxes.values()) box.tray.close();
    };
  }, [boxes]);
  return { message, destination };
}
