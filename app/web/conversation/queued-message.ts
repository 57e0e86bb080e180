import type { AttachmentReference, MessageCapsule, MessageFormat, SlashCommandRequest } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";
import { mentionsToText } from "../../common/mention-text.ts";
import { localStore } from "../foundation/storage.ts";

/** A message that is sent after the next reconnect. It is stored on this computer until then. */
export type QueuedMessage = {
  chatId: number;
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  attachments: AttachmentReference[] | null;
  formats: MessageFormat[] | null;
  /** Sequence of the chat's last entry when the message was written. If the same message exists after that sequence, it was delivered. */
  after: number;
};

const key = (keptAs: string) => `velmo:queued-message:${keptAs}`;

export function loadQueued(keptAs: string): QueuedMessage | null {
  const value = localStore.read(key(keptAs));
  return isRecord(value) && Number.isInteger(value.chatId) && value.message ? (value as QueuedMessage) : null;
}
export function storeQueued(keptAs: string, message: QueuedMessage | null) {
  if (message) localStore.set(key(keptAs), JSON.stringify(message));
  else localStore.remove(key(keptAs));
}

/** Runs `work` under a lock that all windows of the workspace share, so that only one window sends or cancels the queued message. */
export const withSendLock = (keptAs: string, work: () => Promise<void> | void) => navigator.locks.request(key(keptAs), work);

type Words = { message: string | SlashCommandRequest; capsules?: MessageCapsule[] | null };
/** Returns the message text as the person sees it, with connection mentions as plain text. */
export const messageText = ({ message, capsules }: Words) =>
  typeof message === "string" ? mentionsToText(message, capsules) : message.args;
