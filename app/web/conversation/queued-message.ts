import type { AttachmentReference, MessageCapsule, MessageFormat, SlashCommandRequest } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";
import { mentionsToText } from "../../common/mention-text.ts";
import { localStore } from "../foundation/storage.ts";

/** A message that waits for the connection. It is kept on this computer until it is sent. */
export type QueuedMessage = {
  chatId: number;
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  attachments: AttachmentReference[] | null;
  formats: MessageFormat[] | null;
  /** What the chat ended with when it was written: if it stands after that, it has arrived. */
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

/** Every window of the workspace knows of the message: one at a time sends it or takes it back. */
export const whileNobodySends = (keptAs: string, work: () => Promise<void> | void) => navigator.locks.request(key(keptAs), work);

type Words = { message: string | SlashCommandRequest; capsules?: MessageCapsule[] | null };
/** What the person wrote, as they read it. */
export const wordsOf = ({ message, capsules }: Words) =>
  typeof message === "string" ? mentionsToText(message, capsules) : message.args;
