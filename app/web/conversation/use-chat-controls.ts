import { type RefObject, useMemo, useRef } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { downloadAttachment } from "./attachments.ts";
import type { ChatControls } from "./chat-controls.ts";
import type { Chat } from "./chat-store.ts";
import type { PanelProps } from "./panel-props.ts";
import { appsMadeSince } from "./proposed-changes.ts";
import type { ChatChanges } from "./use-changes.ts";
import { canEdit, isEditedSinceQuestion, isQuestion, type Sending } from "./use-sending.ts";

type Given = {
  userId: string | undefined;
  working: boolean;
  thinkingOpen: boolean;
  chat: Chat | null;
  messages: readonly ChatMessage[];
  apps: PanelProps["apps"];
  sending: Sending;
  changes: ChatChanges;
  /** Props of the panel's latest render. */
  host: RefObject<PanelProps>;
  getWorkspace: () => WorkspaceStub;
  /** Moves the focus to the message box. */
  focusBox: () => void;
  /** Asks whether to undo the accepted changes of this entry. */
  askUndo: (sequence: number) => void;
  /** Asks whether to regenerate the answer, which deletes these apps. */
  askRegenerate: (apps: string) => void;
  showUsageLimit: () => void;
};

/**
 * Returns the actions and state for the rows of the chat on screen. The memoized result may call functions of an earlier render, so the
 * functions in `given` must not depend on state.
 */
export function useChatControls(given: Given) {
  const { userId, working, thinkingOpen, chat, messages, apps, sending, changes, host, getWorkspace } = given;
  const { focusBox, askUndo, askRegenerate, showUsageLimit } = given;
  const now = useRef({ messages, sending, changes });
  now.current = { messages, sending, changes };
  const { discardable, trailing, undoable, drafts } = changes;
  const isEdited = isEditedSinceQuestion(messages);
  return useMemo<ChatControls>(
    () => ({
      userId,
      working,
      thinkingOpen,
      thought: chat?.thought ?? new Map(),
      outputOf: ({ output }) =>
        typeof output === "object" && output ? apps.find(({ id }) => id === output.brimloId)?.output : undefined,
      appOf: (id) => apps.find((app) => app.id === id),
      workspace: getWorkspace,
      changes: {
        discardable,
        trailing,
        undoable,
        drafts,
        // These actions remove the button that was clicked, so move the focus to the message box.
        discardFrom: async (sequence) => {
          const isDone = await now.current.changes.discardFrom(sequence);
          if (isDone) focusBox();
          return isDone;
        },
        saveDraft: () => {
          now.current.changes.saveDraft();
          focusBox();
        },
        discardDraft: () => {
          now.current.changes.discardDraft();
          focusBox();
        },
        askUndo: (sequence) => {
          const entry = now.current.messages.find((item) => item.sequence === sequence);
          // Needs no confirmation: the Undo button of the new entry restores the data.
          if (entry?.type === "merge" && entry.entries) void now.current.changes.undo(sequence);
          else askUndo(sequence);
        },
      },
      canEdit: (entry) => canEdit(entry, now.current.messages, userId),
      edit: (entry) => {
        void now.current.sending.edit(entry);
        focusBox();
      },
      regenerate: isEdited
        ? null
        : () => {
            const { messages, sending } = now.current;
            const made = appsMadeSince(messages, messages.findLast(isQuestion)?.sequence ?? 0);
            if (made) askRegenerate(made);
            else void sending.regenerate();
          },
      retry: () => void now.current.sending.retry(),
      showUsageLimit,
      openApp: (id) => host.current.onOpenBrimlo(id),
      download: (attachment) => void downloadAttachment(getWorkspace(), host.current.selectedChatId ?? 0, attachment),
    }),
    [userId, working, thinkingOpen, chat, apps, getWorkspace, discardable, trailing, undoable, drafts, isEdited],
  );
}
