/**
 * Messages that were written without a connection. They are stored on this computer and sent on the next session, whatever page is open.
 * Each workspace has at most one queued message.
 */
import { useEffect } from "react";
import type { AttachmentRef } from "../../../server-api/index.ts";
import { canPersistDraft } from "../../common/can-persist-draft.ts";
import { mentionsToText } from "../../common/mention-text.ts";
import type { Outgoing } from "../chat/composer-props.ts";
import { draftKeys, readDraft, saveDraft } from "../chat/draft-storage.ts";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import { type WorkspaceStub, withWorkspace } from "../foundation/open-workspace.ts";
import { MAX_WAIT_MS } from "../foundation/session/retry-call.ts";
import { useConnectionLost } from "../foundation/session/rpc-context.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, subscribe } from "../foundation/setting.ts";
import { localStore } from "../foundation/storage.ts";
import { addToast } from "../ui/index.ts";

export type QueuedMessage = Omit<Outgoing, "attachments"> & {
  chatId: number;
  attachments: AttachmentRef[] | null;
  /** Idempotency key: the message may have arrived before the connection was lost. */
  key: string;
  /** Time in ms since 1970 when the person sent the message. */
  at: number;
  /** The message was sent at least once, but no response arrived. It may have reached the server, so it can't be cancelled. */
  isTried?: true;
  /** The message won't be sent. The next window that shows the workspace moves it to the message box. */
  isReturned?: true;
};

const PREFIX = "velmo:queued-message:";

/** Returns the workspace id in `keptAs`, the storage scope of drafts and queued messages: `<account id>/<workspace id>`. */
export const workspaceIn = (keptAs: string) => keptAs.slice(keptAs.indexOf("/") + 1);

/** The queued message of a workspace. It is never sent from another account. */
export const queuedMessage = (keptAs: string) =>
  defineSetting(PREFIX + keptAs, (stored) => JSON.parse(stored ?? "null") as QueuedMessage | null);

/**
 * Queues a message. Returns false if that isn't possible: another message is queued, the message may contain a secret, which must not be
 * stored unencrypted, or the browser's storage is full.
 */
export function queueMessage(keptAs: string, message: QueuedMessage): boolean {
  const { get, set } = queuedMessage(keptAs);
  if (get() || !canPersistDraft(messageText(message))) return false;
  set(message);
  if (localStore.get(PREFIX + keptAs)) return true;
  set(null);
  return false;
}

/** Returns the queued message to its box, unless it may have reached the server. */
export function cancelQueuedMessage(keptAs: string) {
  const { get, set } = queuedMessage(keptAs);
  const queued = get();
  if (queued && !queued.isTried) set({ ...queued, isReturned: true });
}

const send = (workspace: WorkspaceStub, sent: QueuedMessage) =>
  workspace.sendChatMessage(sent.chatId, sent.message, sent.modelId, sent.capsules, sent.attachments, sent.formats, sent.key);

/**
 * Sends a message, and queues it if the connection is lost or the page closes before the response. Rejects if the message can't be queued:
 * the caller then retries.
 */
export async function sendOrQueue(workspace: WorkspaceStub, keptAs: string, message: QueuedMessage) {
  const queue = () => queueMessage(keptAs, { ...message, isTried: true });
  const place = draftKeys.chat(keptAs, message.chatId);
  // The queue replaces the stored draft, unless the person has changed the text since.
  const moveToQueue = () => readDraft(place)?.text.trim() === messageText(message) && queue() && saveDraft(place, []);
  window.addEventListener("pagehide", moveToQueue);
  try {
    await send(workspace, message);
  } catch (error) {
    if (!isConnectionError(error) || !queue()) throw error;
  } finally {
    window.removeEventListener("pagehide", moveToQueue);
  }
}

/** Runs `work` under a lock that all windows share, so that only one window sends or cancels the queued message. */
export const withSendLock = (keptAs: string, work: () => Promise<void> | void) => navigator.locks.request(PREFIX + keptAs, work);

/** Sends the queued message of a workspace. After a connection error it stays queued. */
const sendQueued = (api: AccountStub, keptAs: string) =>
  withSendLock(keptAs, async () => {
    const { get, set } = queuedMessage(keptAs);
    const queued = get();
    if (!queued || queued.isReturned) return;
    try {
      // Messages of earlier versions have no time.
      if (!(Date.now() - queued.at < MAX_WAIT_MS)) throw new Error("There was no connection for too long.");
      if (!queued.isTried) set({ ...queued, isTried: true });
      await withWorkspace(api, workspaceIn(keptAs), (workspace) => send(workspace, queued));
      set(null);
    } catch (error) {
      if (isConnectionError(error)) return;
      console.error("Failed to send the queued message:", error);
      set({ ...queued, isReturned: true });
      const description = `${friendlyErrorMessage(error, "")} It’s back in the box. Send it again if it isn’t in the chat.`;
      addToast({ title: "Your message couldn’t be sent", description: description.trim(), variant: "error" });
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
      for (const key of localStore.keys(`${PREFIX}${id}/`)) void sendQueued(api, key.slice(PREFIX.length));
    };
    sendAll();
    return subscribe(sendAll);
  }, [api, id, connectionLost]);
}

/** Returns the message text as the person sees it, with connection mentions as plain text. */
export const messageText = ({ message, capsules }: QueuedMessage) =>
  typeof message === "string" ? mentionsToText(message, capsules) : message.args;
