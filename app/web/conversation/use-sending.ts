import { useEffect, useState, useSyncExternalStore } from "react";
import type { AcceptedLoss, ChatMessage } from "../../../server-api/index.ts";
import { loadAgentMode, saveAgentMode } from "../chat/agent-modes.ts";
import { referencesOf } from "../chat/cloud-attachments.ts";
import type { Outgoing } from "../chat/composer-props.ts";
import type { MessageDraft } from "../chat/message-draft.ts";
import { draftOf, EMPTY_DRAFT } from "../chat/tokens.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { friendlyErrorMessage, isMissingMethodError, NOT_AVAILABLE_YET_MESSAGE } from "../foundation/errors.ts";
import { messageTooLongError } from "../foundation/limits.ts";
import { callWorkspace, type WorkspaceCalls, type WorkspaceStub } from "../foundation/open-workspace.ts";
import { MAX_WAIT_MS } from "../foundation/session/retry-call.ts";
import { useConnectionLost } from "../foundation/session/rpc-context.tsx";
import { messageLimitDetail } from "../foundation/session/server-errors.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useDoubleClickGuard } from "../foundation/use-double-click-guard.ts";
import { useVendorBranding } from "../foundation/vendors.ts";
import { useStudio } from "../studio/studio-context.tsx";
import { addToast, type Toast } from "../ui/index.ts";
import { fileOf } from "./attachments.ts";
import { fillBox, restoreStash, restoreStashedDraft, runWhen } from "./chat-drafts.ts";
import type { ChatStore } from "./chat-store.ts";
import { confirmDataLoss } from "./confirm-data-loss.ts";
import { queuedMessage, queueMessage, sendOrQueue, workspaceIn } from "./queued-message.ts";

function showError(title: string, error: unknown, description = friendlyErrorMessage(error, "")) {
  console.error(`${title}:`, error);
  addToast({ title, description, variant: "error" });
}

/** The message isn't sent, and the person knows why. */
class NotSentError extends Error {}
function abortSending(reason: Toast): never {
  addToast(reason);
  throw new NotSentError(reason.title);
}

const NO_MODEL: Toast = {
  title: "Choose a model first",
  description: "This chat has no model selected. Pick one in the model menu, then try again.",
  variant: "error",
};

type Given = {
  /** Storage scope: account and workspace. */
  keptAs: string;
  store: ChatStore;
  overseer: WorkspaceStub;
  chatId: number | null;
  messages: readonly ChatMessage[];
  /** Message draft of the chat on screen. */
  box: MessageDraft;
};

/** Everything that makes the chat's agent work: sending, editing, regenerating, retrying. If an action fails, the text stays in the box. */
export function useSending({ keptAs, store, overseer, chatId, messages, box }: Given) {
  const connectionLost = useConnectionLost();
  const { models, selectedModel, setSelectedModel, modelForMessage } = useStudio();
  const metadata = chatId === null ? null : store.chat(chatId).metadata;
  /** Sequence of the earlier message that the person is editing. Null while the edited message is being sent: that can't be cancelled. */
  const editing = useSyncExternalStore(box.subscribe, () => (box.get().sending ? null : (box.get().editing?.sequence ?? null)));
  useEffect(() => () => restoreStash(box), [box]);
  const [choice, setChoice] = useState(loadAgentMode);

  const answer = messages.findLast(
    ({ type, author }) => (type === "message" || type === "error") && author.type === "agent" && author.id,
  );
  const since = `${chatId}/${answer?.sequence}`;
  /** Model that the person selected in this chat since the last answer. */
  const [chosenHere, setChosenHere] = useState<{ since: string; id: string } | null>(null);
  const own = chosenHere?.since === since ? chosenHere.id : answer?.author.id;
  // Ignore a model that is no longer offered.
  const isOffered = own !== undefined && (!models.length || models.some(({ id }) => id === own));
  const modelId = metadata?.activeAgent?.id ?? (isOffered ? own : selectedModel);
  /** Retries a call after a lost connection. The call needs an idempotency key, unless a second call changes nothing. */
  const request = <Result>(work: WorkspaceCalls<Result>) => callWorkspace(workspaceIn(keptAs), work, MAX_WAIT_MS);
  /** Without a connection, calls arrive late: the server compares this time, so that they don't concern messages that came since. */
  const seen = messages.at(-1)?.timestamp;

  const branding = useVendorBranding(useMaybeAuthenticatedApi()?.authenticatedApi);

  async function send(outgoing: Outgoing) {
    await deliver(outgoing, box.get().editing?.sequence ?? null);
    restoreStash(box);
  }

  /** Sends a text without touching the draft in the box. */
  const say = useDoubleClickGuard(
    (message: string) => deliver({ message, modelId, capsules: null, formats: null, attachments: [] }, null),
    chatId,
  );

  /** `replaced` is the sequence of the earlier message that this message replaces, together with everything after it. */
  async function deliver({ attachments: files, ...outgoing }: Outgoing, replaced: number | null) {
    const { message, capsules, formats } = outgoing;
    const attachments = files.length ? referencesOf(files) : null;
    const key = crypto.randomUUID();
    try {
      const tooLong = typeof message === "string" && messageTooLongError(message);
      if (tooLong) abortSending({ title: "Message too long", description: tooLong, variant: "error" });
      const modelId = outgoing.modelId ?? (await modelForMessage());
      const sent = { ...outgoing, modelId, attachments, key, at: Date.now() };
      if (connectionLost) {
        const isPlain = replaced === null && !attachments && !capsules?.length;
        if (chatId !== null && isPlain && queueMessage(keptAs, { ...sent, chatId })) return;
        abortSending({
          title: queuedMessage(keptAs).get()
            ? "A message is already waiting to send."
            : "Reconnecting… Send this again once the connection is back.",
        });
      }
      if (chatId === null) {
        const begin = (workspace: WorkspaceStub) =>
          workspace.newChat(message, modelId, capsules, attachments, formats, isDesktop() ? choice : null, null, key);
        const begun = await request(begin);
        return box.onBegun?.(begun);
      }
      if (replaced !== null) {
        if (!modelId) abortSending(NO_MODEL);
        const question = { title: "Replace this message?", confirmLabel: "Replace" };
        const rewind = (agreed: AcceptedLoss) =>
          request((workspace) => workspace.rewindChat(chatId, replaced, agreed, `${key}/rewind`, seen));
        if (!(await confirmDataLoss(question, rewind))) throw new NotSentError("The person cancelled.");
        box.set({ editing: null });
      }
      await request((workspace) => sendOrQueue(workspace, keptAs, { ...sent, chatId }));
    } catch (error) {
      if (error instanceof NotSentError) throw error;
      if (replaced !== null && isMissingMethodError(error))
        abortSending({ title: "Editing an earlier message isn’t available yet", description: NOT_AVAILABLE_YET_MESSAGE });
      const title = chatId === null ? "Failed to start conversation" : "Failed to send message";
      showError(title, error, messageLimitDetail(error) ?? undefined);
      throw error;
    }
  }

  /** Makes the agent answer again. With `from`, first deletes all messages from that sequence on. */
  const answerAgain = useDoubleClickGuard(async (from: number | null, failure: string, known?: AcceptedLoss) => {
    if (chatId === null) return;
    if (!modelId) return addToast(NO_MODEL);
    if (connectionLost) return addToast({ title: "Reconnecting… Try again once the connection is back." });
    const key = crypto.randomUUID();
    const retry = (agreed: AcceptedLoss) =>
      request((workspace) => workspace.retryAgent(chatId, modelId, from, agreed, key, seen));
    try {
      await confirmDataLoss({ title: "Answer again?", confirmLabel: "Answer again" }, retry, known);
    } catch (error) {
      console.error(`${failure}:`, error);
      addToast({ title: friendlyErrorMessage(error, failure), variant: "error" });
    }
  }, chatId);

  /** Chat whose agent is being stopped. */
  const [stopping, setStopping] = useState<number | null>(null);

  return {
    modelId,
    chooseModel(id: string) {
      setSelectedModel(id);
      if (chatId !== null) setChosenHere({ since, id });
    },
    editing,
    send,
    say,
    async edit(entry: Extract<ChatMessage, { type: "message" }>) {
      if (box.get().sending) return;
      const files = [...restoreStashedDraft(box), ...box.tray.get().map(({ source }) => source)];
      const draft = draftOf(entry.message, entry.capsules, branding);
      const stashed = { draft: box.get().draft, files };
      box.set({ editing: { sequence: entry.sequence, text: draft.text, files: entry.attachments?.length ?? 0 }, stashed });
      fillBox(box, draft);
      if (!entry.attachments?.length) return;
      // The server deletes the files of a replaced message, so load them and upload them again with the new one.
      try {
        const loading = entry.attachments.map((attachment) => fileOf(overseer, entry.chatId, attachment));
        const ended = new Promise<void>((end) => runWhen(box, (state) => state.stashed !== stashed, end));
        const files = await box.tray.wait(Promise.race([Promise.all(loading), ended]));
        if (files) await box.tray.addFiles(files);
      } catch (error) {
        showError("The message’s files couldn’t be loaded", error, "Attach them again before you send it.");
      }
    },
    cancelEditing() {
      fillBox(box, EMPTY_DRAFT);
      restoreStash(box);
    },
    regenerate: (known?: AcceptedLoss) => answerAgain(answerToReplace(messages), "Failed to regenerate response", known),
    retry: () => answerAgain(null, "Failed to retry agent"),
    isStopping: chatId !== null && stopping === chatId,
    async stop() {
      if (chatId === null) return;
      setStopping(chatId);
      try {
        await request((workspace) => workspace.stopAgent(chatId, seen));
      } catch (error) {
        showError("Failed to stop agent", error);
      }
      setStopping(null);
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
              store.patch(chatId, { mode: before });
              showError("Failed to change mode", error);
            }
          },
        }
      : undefined,
  };
}

export type Sending = ReturnType<typeof useSending>;

export const isQuestion = (entry: ChatMessage) => entry.type === "message" && entry.author.type !== "agent";

/** Returns the sequence where the last answer begins, which regenerating replaces. Null without a question. Accepted code is preserved. */
export function answerToReplace(messages: readonly ChatMessage[]): number | null {
  const question = messages.findLast(isQuestion);
  return question ? question.sequence + 1 : null;
}

/** Returns whether a person has edited code since the last question. Replacing the answer would delete these edits. */
export const isEditedSinceQuestion = (messages: readonly ChatMessage[]) =>
  messages.slice(messages.findLastIndex(isQuestion) + 1).some(({ type, author }) => type === "changes" && author.type === "user");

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
