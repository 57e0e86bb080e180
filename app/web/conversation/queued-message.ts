/**
 * Messages that were written without a connection. They are stored on this computer and sent on the next session, whatever page is open.
 * Each workspace has at most one queued message.
 */
import { useEffect, useMemo, useSyncExternalStore } from "react";
import type { AttachmentReference, MessageCapsule, MessageFormat, SlashCommandRequest } from "../../../server-api/index.ts";
import { canPersistDraft } from "../../common/can-persist-draft.ts";
import { isRecord } from "../../common/is-record.ts";
import { createListeners } from "../../common/listeners.ts";
import { mentionsToText } from "../../common/mention-text.ts";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import { withWorkspace } from "../foundation/open-workspace.ts";
import { loadSelectedAgentId, modelList } from "../foundation/selected-model.ts";
import { MAX_WAIT_MS } from "../foundation/session/retry-call.ts";
import { useConnectionLost } from "../foundation/session/rpc-context.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { localStore } from "../foundation/storage.ts";
import { addToast } from "../ui/index.ts";

export type QueuedMessage = {
  chatId: number;
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  attachments: AttachmentReference[] | null;
  formats: MessageFormat[] | null;
  /** Idempotency key: the message may have arrived before the connection was lost. */
  key: string;
  /** Time in ms since 1970 when the person sent the message. */
  at: number;
  /** The message was sent at least once, but no response arrived. It may have reached the server, so it can't be cancelled. */
  isTried?: true;
  /** The message won't be sent. It waits for its chat's page, which moves it to the message box. */
  isReturned?: true;
};

const PREFIX = "velmo:queued-message:";
const keyOf = (keptAs: string) => `${PREFIX}${keptAs}`;
const { subscribe, tell } = createListeners();
// Fired when another window has changed the queue.
globalThis.window?.addEventListener("storage", ({ key }) => key?.startsWith(PREFIX) && tell());

/** `keptAs` is `<account id>/<workspace id>`: a message is never sent from another account. */
export function loadQueued(keptAs: string): QueuedMessage | null {
  const value = localStore.read(keyOf(keptAs));
  return isRecord(value) && Number.isInteger(value.chatId) && value.message ? (value as QueuedMessage) : null;
}
export function storeQueued(keptAs: string, message: QueuedMessage | null) {
  if (message) localStore.set(keyOf(keptAs), JSON.stringify(message));
  else localStore.remove(keyOf(keptAs));
  tell();
}
export function useQueued(keptAs: string): QueuedMessage | null {
  const stored = useSyncExternalStore(subscribe, () => localStore.get(keyOf(keptAs)));
  return useMemo(() => (stored ? loadQueued(keptAs) : null), [keptAs, stored]);
}

/**
 * Queues a message. Returns false if that isn't possible: another message is queued, the message may contain a secret, which must not be
 * stored unencrypted, or the browser's storage is full.
 */
export function queueMessage(keptAs: string, message: QueuedMessage): boolean {
  if (loadQueued(keptAs) || !canPersistDraft(messageText({ message: message.message }))) return false;
  storeQueued(keptAs, message);
  return loadQueued(keptAs) !== null;
}

/** Runs `work` under a lock that all windows of the workspace share, so that only one window sends or cancels the queued message. */
export const withSendLock = (keptAs: string, work: () => Promise<void> | void) => navigator.locks.request(keyOf(keptAs), work);

/** Sends the queued message of a workspace. After a connection error it stays queued. */
const sendQueued = (api: AccountStub, keptAs: string) =>
  withSendLock(keptAs, async () => {
    const queued = loadQueued(keptAs);
    if (!queued || queued.isReturned) return;
    const giveBack = (title: string, description: string) => {
      storeQueued(keptAs, { ...queued, isReturned: true });
      addToast({ title, description, variant: "error" });
    };
    // Messages of earlier versions have no time.
    if (!(Date.now() - queued.at < MAX_WAIT_MS))
      return giveBack("Your message waited for too long", "It’s back in the box. Send it if it still matters.");
    try {
      const { chatId, message, capsules, attachments, formats, key } = queued;
      const modelId = queued.modelId ?? loadSelectedAgentId(await modelList.wait(api, []));
      // Race condition: the person may have cancelled the message while the models were loading.
      if (loadQueued(keptAs)?.isReturned) return;
      if (!queued.isTried) storeQueued(keptAs, { ...queued, isTried: true });
      await withWorkspace(api, keptAs.slice(keptAs.indexOf("/") + 1), (workspace) =>
        workspace.sendChatMessage(chatId, message, modelId, capsules, attachments, formats, key),
      );
      storeQueued(keptAs, null);
    } catch (error) {
      if (isConnectionError(error)) return;
      console.error("Failed to send the queued message:", error);
      giveBack("Your message couldn’t be sent", `${friendlyErrorMessage(error, "")} The message is back in the box.`.trim());
    }
  });

/** Sends the queued messages of all workspaces as soon as there is a connection. */
export function useMessageQueue() {
  const { authenticatedApi: api, currentUser } = useAuthenticatedApi();
  const connectionLost = useConnectionLost();
  const id = currentUser?.id;
  useEffect(() => {
    if (id === undefined || connectionLost) return;
    const sendAll = () => {
      for (const key of localStore.keys(keyOf(`${id}/`))) void sendQueued(api, key.slice(PREFIX.length));
    };
    sendAll();
    return subscribe(sendAll);
  }, [api, id, connectionLost]);
}

type Words = { message: string | SlashCommandRequest; capsules?: MessageCapsule[] | null };
/** Returns the message text as the person sees it, with connection mentions as plain text. */
export const messageText = ({ message, capsules }: Words) =>
  typeof message === "string" ? mentionsToText(message, capsules) : message.args;
