import { useCallback, useEffect, useRef, useState } from "react";
import type { AcceptedLoss, ChatMessage } from "../../../server-api/index.ts";
import { canPersistDraft } from "../../common/can-persist-draft.ts";
import { loadAgentMode, saveAgentMode } from "../chat/agent-modes.ts";
import { referencesOf } from "../chat/cloud-attachments.ts";
import type { Outgoing } from "../chat/composer-props.ts";
import type { MessageDraft } from "../chat/message-draft.ts";
import { draftOf, EMPTY_DRAFT } from "../chat/tokens.ts";
import { isDesktop } from "../foundation/desktop.ts";
import {
  friendlyErrorMessage,
  isConnectionError,
  isMissingMethodError,
  NOT_AVAILABLE_YET_MESSAGE,
} from "../foundation/errors.ts";
import { messageTooLongError } from "../foundation/limits.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useConnectionLost } from "../foundation/session/rpc-context.tsx";
import { messageLimitDetail } from "../foundation/session/server-errors.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useVendorBranding } from "../foundation/vendors.ts";
import { useStudio } from "../studio/studio-context.tsx";
import { addToast } from "../ui/index.ts";
import { fileOf } from "./attachments.ts";
import { fillBox, prependToDraft, restoreStash, restoreStashedDraft } from "./chat-drafts.ts";
import type { ChatStore } from "./chat-store.ts";
import { confirmDataLoss } from "./confirm-data-loss.ts";
import { loadQueued, messageText, type QueuedMessage, storeQueued, withSendLock } from "./queued-message.ts";

const fail = (title: string, description?: string | null) => {
  addToast({ title, variant: "error", ...(description ? { description } : {}) });
};

/**
 * Returns whether the queued message is already in the chat: the connection may have been lost after the server saved the message and
 * before its response arrived.
 */
async function hasArrived(overseer: WorkspaceStub, queued: QueuedMessage): Promise<boolean> {
  const { messages } = await overseer.getChatHistory(queued.chatId);
  return messages.some((entry) => {
    if (entry.sequence <= queued.after || entry.author.type !== "user") return false;
    if (entry.type === "slashCommand") return typeof queued.message !== "string" && entry.request.args === queued.message.args;
    return entry.type === "message" && messageText(entry).trim() === messageText(queued).trim();
  });
}

type Given = {
  /** Storage scope: account and workspace. A queued message is never sent from another person's account. */
  keptAs: string;
  store: ChatStore;
  overseer: WorkspaceStub;
  chatId: number | null;
  messages: readonly ChatMessage[];
  /** Message draft of the chat on screen. */
  box: MessageDraft;
  onBegun: (chatId: number) => void;
};

/** Everything that makes the chat's agent work: sending, editing, regenerating, retrying. If an action fails, the text stays in the box. */
export function useSending({ keptAs, store, overseer, chatId, messages, box, onBegun }: Given) {
  const connectionLost = useConnectionLost();
  const { models, selectedModel, setSelectedModel, modelForMessage } = useStudio();
  const model = useRef(modelForMessage);
  model.current = modelForMessage;
  const metadata = chatId === null ? null : store.chat(chatId).metadata;
  const working = metadata?.activeAgent;
  const [queued, setQueued] = useState(() => loadQueued(keptAs));
  const [editing, setEditing] = useState<number | null>(null);
  useEffect(
    () => () => {
      setEditing(null);
      restoreStash(box);
    },
    [box],
  );
  const [choice, setChoice] = useState(loadAgentMode);

  const answer = messages.findLast(
    ({ type, author }) => (type === "message" || type === "error") && author.type === "agent" && author.id,
  );
  /** Model that the person selected in this chat since the last answer. */
  const [chosenHere, setChosenHere] = useState<{ chatId: number; since?: number; id: string } | null>(null);
  const isSince = chosenHere?.chatId === chatId && chosenHere?.since === answer?.sequence;
  const own = isSince ? chosenHere?.id : answer?.author.id;
  // Ignore a model that is no longer offered.
  const isOffered = own !== undefined && (!models.length || models.some(({ id }) => id === own));
  const modelId = working?.id ?? (isOffered ? own : selectedModel);
  const queue = useCallback(
    (message: QueuedMessage | null) => {
      setQueued(message);
      storeQueued(keptAs, message);
    },
    [keptAs],
  );

  const branding = useVendorBranding(useMaybeAuthenticatedApi()?.authenticatedApi);
  function giveBack({ message, capsules, attachments }: QueuedMessage) {
    queue(null);
    prependToDraft(box, typeof message === "string" ? draftOf(message, capsules, branding) : { text: message.args, tokens: [] });
    if (attachments) addToast({ title: "Attach the files again", description: "Only your words are back in the box." });
  }

  // Send the queued message on a later session than the one it was written in, and only if it hasn't been delivered.
  const writtenOn = useRef<WorkspaceStub | null>(null);
  useEffect(() => {
    if (!queued || connectionLost || overseer === writtenOn.current) return;
    let over = false;
    void withSendLock(keptAs, async () => {
      if (over) return;
      // Another window may have sent, cancelled or replaced the queued message.
      const waiting = loadQueued(keptAs);
      if (!waiting) return setQueued(null);
      try {
        if (!(await hasArrived(overseer, waiting))) {
          const { chatId, message, capsules, attachments, formats } = waiting;
          const modelId = waiting.modelId ?? (await model.current());
          // The message was cancelled, or a newer session handles it.
          if (over) return;
          await overseer.sendChatMessage(chatId, message, modelId, capsules, attachments, formats);
        }
        queue(null);
      } catch (error) {
        // After a connection error, the next session retries.
        if (over || isConnectionError(error)) return;
        console.error("Failed to send the queued message:", error);
        fail("Your message couldn’t be sent", "It’s back in the box; send it again.");
        giveBack(waiting);
      }
    });
    return () => {
      over = true;
    };
  }, [keptAs, queued, connectionLost, overseer, queue, box]);

  function retryModel(): string | null {
    if (modelId !== null) return modelId;
    fail("Choose a model first", "This chat has no model selected. Pick one in the model menu, then try again.");
    return null;
  }

  async function send(outgoing: Outgoing) {
    await deliver(outgoing, editing);
    restoreStash(box);
  }

  const saying = useRef<string | null>(null);
  /** Sends a text without touching the draft in the box. A double click sends it once. */
  async function say(message: string) {
    if (saying.current === message) return;
    saying.current = message;
    try {
      await deliver({ message, modelId, capsules: null, formats: null, attachments: [] }, null);
    } finally {
      saying.current = null;
    }
  }

  /** `replaced` is the sequence of the earlier message that this message replaces, together with everything after it. */
  async function deliver({ message, modelId: chosen, capsules, formats, attachments }: Outgoing, replaced: number | null) {
    const tooLong = typeof message === "string" && messageTooLongError(message);
    if (tooLong) {
      fail("Message too long", tooLong);
      throw new Error(tooLong);
    }
    const files = attachments.length ? referencesOf(attachments) : null;
    const hold = (title: string): never => {
      addToast({ title });
      throw new Error(title);
    };
    /** The queue is stored unencrypted on this computer, so messages that may contain secrets are never queued. */
    const canWait = canPersistDraft(messageText({ message }));
    // All windows of the workspace share one queued message.
    const isFree = () => loadQueued(keptAs) === null;
    const wait = (id: number) => {
      const after = replaced === null ? (messages.at(-1)?.sequence ?? -1) : replaced - 1;
      queue({ chatId: id, message, modelId: chosen, capsules, attachments: files, formats, after });
      writtenOn.current = overseer;
      if (!isFree()) return;
      // The browser's storage is full.
      setQueued(null);
      hold("The connection was lost. Send this again once it is back.");
    };
    if (connectionLost) {
      if (!isFree()) hold("A message is already waiting to send.");
      if (chatId === null || replaced !== null || files || capsules?.length || !canWait) {
        hold("Reconnecting… Send this again once the connection is back.");
      } else return wait(chatId);
    }
    let rewinding = false;
    /** The person has already seen why the message isn't sent. */
    let told = false;
    try {
      let modelId = chosen ?? (await model.current());
      if (replaced !== null && !modelId) {
        modelId = retryModel();
        told = modelId === null;
        if (!modelId) throw new Error("No model is chosen.");
      }
      if (chatId === null) {
        const mode = isDesktop() ? choice : null;
        onBegun(await overseer.newChat(message, modelId, capsules, files, formats, mode));
        return;
      }
      if (replaced !== null) {
        rewinding = true;
        if (box.laidAside) box.laidAside.earlier = null;
        const question = { title: "Replace this message?", confirmLabel: "Replace" };
        told = !(await confirmDataLoss(question, (agreed) => overseer.rewindChat(chatId, replaced, agreed)));
        if (told) throw new Error("The person keeps what would go.");
        rewinding = false;
        setEditing(null);
      }
      await overseer.sendChatMessage(chatId, message, modelId, capsules, files, formats);
    } catch (error) {
      if (told) throw error;
      if (replaced !== null && isMissingMethodError(error)) {
        addToast({ title: "Editing an earlier message isn’t available yet", description: NOT_AVAILABLE_YET_MESSAGE });
        throw error;
      }
      // The replaced message may still exist. Don't queue: the queue would append the message instead of replacing the old one.
      if ((rewinding || !canWait) && isConnectionError(error)) hold("The connection was lost. Send this again once it is back.");
      // The message may have been delivered. The next session checks that before sending it again.
      if (isConnectionError(error) && chatId !== null && isFree()) return wait(chatId);
      console.error("Failed to send message:", error);
      const title = chatId === null ? "Failed to start conversation" : "Failed to send message";
      fail(title, messageLimitDetail(error) ?? friendlyErrorMessage(error, ""));
      throw error;
    }
  }

  /** Makes the agent answer again after `prepare` has resolved with true. */
  async function answerAgain(prepare: (overseer: WorkspaceStub, id: number) => PromiseLike<boolean> | true, failure: string) {
    const model = retryModel();
    if (chatId === null || !model) return;
    try {
      if (await prepare(overseer, chatId)) await overseer.retryAgent(chatId, model);
    } catch (error) {
      console.error(`${failure}:`, error);
      fail(friendlyErrorMessage(error, failure));
    }
  }

  return {
    modelId,
    chooseModel(id: string) {
      setSelectedModel(id);
      if (chatId !== null) setChosenHere({ chatId, since: answer?.sequence, id });
    },
    queued,
    editing,
    send,
    say,
    cancelQueued() {
      setQueued(null);
      // Wait for the lock if the message is being sent. Afterwards it is either in the chat or back in the box, never both.
      void withSendLock(keptAs, () => {
        const waiting = loadQueued(keptAs);
        if (waiting) giveBack(waiting);
      });
    },
    async edit(entry: Extract<ChatMessage, { type: "message" }>) {
      if (box.get().sending) return;
      const files = [...restoreStashedDraft(box), ...box.tray.get().map(({ source }) => source)];
      const draft = draftOf(entry.message, entry.capsules, branding);
      const earlier = { text: draft.text, files: entry.attachments?.length ?? 0 };
      const laidAside = { draft: box.get().draft, files, earlier };
      box.laidAside = laidAside;
      setEditing(entry.sequence);
      fillBox(box, draft);
      if (!entry.attachments?.length) return;
      // The server deletes the files of a replaced message, so load them and upload them again with the new one.
      try {
        const files = await Promise.all(entry.attachments.map((attachment) => fileOf(overseer, entry.chatId, attachment)));
        if (box.laidAside === laidAside) await box.tray.addFiles(files);
      } catch (error) {
        console.error("Failed to load the message's files:", error);
        fail("The message’s files couldn’t be loaded", "Attach them again before you send it.");
      }
    },
    cancelEditing() {
      setEditing(null);
      fillBox(box, EMPTY_DRAFT);
      restoreStash(box);
    },
    regenerate: (known: AcceptedLoss = {}) =>
      answerAgain((workspace, id) => {
        const from = answerToReplace(messages);
        if (from === null) return true;
        const rewind = (agreed: AcceptedLoss) =>
          workspace.rewindChat(id, from, agreed).then(undefined, (error: unknown) => {
            if (!isMissingMethodError(error)) throw error;
          });
        return confirmDataLoss({ title: "Answer again?", confirmLabel: "Answer again" }, rewind, known);
      }, "Failed to regenerate response"),
    retry: () => answerAgain(() => true, "Failed to retry agent"),
    async stop() {
      if (chatId === null) return;
      try {
        await overseer.stopAgent(chatId);
      } catch (error) {
        console.error("Failed to stop agent:", error);
        fail("Failed to stop agent");
      }
    },
    /** Agent mode of the chat. Undefined in a browser, where it can't be changed. */
    mode: isDesktop()
      ? {
          value: chatId === null ? choice : (metadata?.mode ?? "build"),
          async change(mode: typeof choice) {
            setChoice(mode);
            saveAgentMode(mode);
            if (chatId === null) return;
            const before = metadata?.mode;
            store.patch(chatId, { mode });
            try {
              await overseer.setChatMode(chatId, mode);
            } catch (error) {
              console.error("Failed to change mode:", error);
              store.patch(chatId, { mode: before });
              fail("Failed to change mode");
            }
          },
        }
      : undefined,
  };
}

export type Sending = ReturnType<typeof useSending>;

export const isQuestion = (entry: ChatMessage) => entry.type === "message" && entry.author.type !== "agent";

/** Returns the sequence where the last answer begins, which regenerating would replace. Null if the answer can't be replaced. */
export function answerToReplace(messages: readonly ChatMessage[]): number | null {
  const asked = messages.findLastIndex(isQuestion);
  // The answer can't be replaced after changes were accepted or a person edited code.
  const kept = messages
    .slice(asked + 1)
    .some((entry) => (entry.type === "merge" && !entry.entries) || (entry.type === "changes" && entry.author.type === "user"));
  return asked < 0 || kept ? null : messages[asked]!.sequence + 1;
}

/** A person may edit their own earlier prompt as long as no changes made since then were accepted. */
export const canEdit = (entry: ChatMessage, messages: readonly ChatMessage[], userId: string | undefined) =>
  entry.type === "message" &&
  entry.author.type === "user" &&
  entry.author.id === userId &&
  entry.message.trim() !== "" &&
  !messages.some(
    (later) =>
      later.sequence >= entry.sequence &&
      ((later.type === "merge" && !later.entries) || (later.type === "revert" && later.revertFrom < entry.sequence)),
  );
