import { useEffect, useMemo, useRef, useState } from "react";
import type { AcceptedLoss, ChatMessage } from "../../../server-api/index.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { errorMessageOr, friendlyErrorMessage, isMissingMethodError, NOT_AVAILABLE_YET_MESSAGE } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { type Objections, objectionsIn } from "../foundation/session/server-errors.ts";
import { useDoubleClickGuard } from "../foundation/use-double-click-guard.ts";
import { addToast } from "../ui/index.ts";
import type { Chat, DraftEntry } from "./chat-store.ts";
import { confirmDataLoss } from "./confirm-data-loss.ts";
import {
  appsMadeSince,
  dataChangeTexts,
  discardables,
  mergeThroughPoint,
  proposedChanges,
  undoables,
} from "./proposed-changes.ts";

const ACCEPTING = { accepts: true, done: "Changes accepted", log: "Failed to accept changes", toast: "Failed to accept changes" };

const DISCARDING = { title: "Discard these changes?", confirmLabel: "Discard changes" };

const NO_DRAFTS: DraftEntry[] = [];

type Conflict = Objections & { chatId: number; point: number; includeDraft: boolean };
type Given = {
  overseer: WorkspaceStub;
  chatId: number | null;
  chat: Chat | null;
  messages: readonly ChatMessage[];
  /** Returns why an app doesn't start with the chat's changes, or null if it starts. */
  findProblem: (chatId: number) => Promise<string | null>;
};

/**
 * Accepts, discards and undoes the code changes that a chat proposes. The displayed state changes only when the server reports the result.
 */
export function useChanges({ overseer, chatId, chat, messages, findProblem }: Given) {
  const metadata = chat?.metadata;
  const working = Boolean(metadata?.activeAgent);
  const proposed = useMemo(() => proposedChanges(messages, chat?.compactions ?? []), [messages, chat]);
  const discardable = useMemo(() => discardables(messages, proposed), [messages, proposed]);
  const point = metadata?.hasProposedChanges ? mergeThroughPoint(proposed, metadata.compactedTo) : null;
  /** Chats with a running action, and whether the action accepts changes. */
  const [busy, setBusy] = useState<ReadonlyMap<number, boolean>>(new Map());
  const [conflict, setConflict] = useState<Conflict | null>(null);

  type Words = { accepts?: boolean; done?: string; log: string; toast?: string };
  /** `work` may resolve with false if the person cancelled. */
  async function attempt(
    work: () => PromiseLike<unknown>,
    { accepts = false, done, log, toast }: Words,
    onConflict?: (objections: Objections) => void,
  ) {
    if (chatId === null) return false;
    setBusy((before) => new Map(before).set(chatId, accepts));
    try {
      if ((await work()) === false) return false;
      if (done) addToast({ title: done, variant: "success" });
      return true;
    } catch (error) {
      const objections = onConflict && objectionsIn(error);
      if (objections) {
        onConflict(objections);
        return false;
      }
      console.error(`${log}:`, error);
      if (toast) addToast({ title: toast, description: friendlyErrorMessage(error, ""), variant: "error" });
      return false;
    } finally {
      setBusy((before) => new Map([...before].filter(([id]) => id !== chatId)));
    }
  }

  const merge = (id: number, through: number, includeDraft: boolean, words: Words) =>
    attempt(
      () => overseer.mergeChanges(id, through, { includeDraft }),
      words,
      (objections) => setConflict({ chatId: id, point: through, includeDraft, ...objections }),
    );

  // In agent mode, changes are accepted automatically when the agent finishes, once per run, and without the unsaved edits of people.
  const accepted = useRef<number | null>(null);
  // If a person edited or reverted code, the changes need manual acceptance.
  const waiting = new Set(proposed.map(({ sequence }) => sequence));
  const isPersons = messages.some(
    (entry) => entry.type === "changes" && waiting.has(entry.sequence) && entry.author.type === "user",
  );
  const latest = useRef({ chatId, point, working });
  latest.current = { chatId, point, working };
  const byItself = isDesktop() && metadata?.mode === "agent" && !working && point !== null && !isPersons;
  useEffect(() => {
    if (working) accepted.current = null;
    if (!byItself || chatId === null || point === null || accepted.current === chatId) return;
    accepted.current = chatId;
    void findProblem(chatId).then((broken) => {
      // While `findProblem` ran, the person may have decided about the changes or sent another message. Then the end of that run counts.
      const now = latest.current;
      if (now.chatId === chatId && (now.working || now.point === null)) return;
      // Ask before accepting an app that doesn't start: no one has checked it yet, and visitors would get it immediately.
      if (broken) setConflict({ chatId, point, includeDraft: false, clash: null, broken, lost: null });
      else void merge(chatId, point, false, { accepts: true, log: "Agent mode could not accept its changes" });
    });
  }, [working, byItself, chatId, point]);

  const undoable = useMemo(() => undoables(messages), [messages]);
  return {
    /** There are changes to accept or discard. */
    waits: point !== null,
    busy: chatId !== null && busy.has(chatId),
    accepting: chatId !== null && busy.get(chatId) === true,
    discardable,
    trailing: proposed.at(-1)?.sequence ?? null,
    undoable,
    drafts: chat?.drafts ?? NO_DRAFTS,
    accept() {
      if (chatId !== null && point !== null) void merge(chatId, point, true, ACCEPTING);
    },
    conflict,
    /** Don't close a newer question that has replaced the answered one. */
    closeConflict: () => setConflict((now) => (now === conflict ? null : now)),
    async acceptAnyway() {
      if (!conflict) return true;
      const { chatId: id, point: through, includeDraft, clash, broken, lost } = conflict;
      const agreed = { acceptConflicts: clash !== null || broken !== null, acceptLoss: lost !== null };
      return attempt(
        () => overseer.mergeChanges(id, through, { includeDraft, ...agreed }),
        ACCEPTING,
        // The server may raise further objections. Earlier consent remains valid for the earlier objections.
        (more) =>
          setConflict({
            ...conflict,
            clash: more.clash ?? clash,
            broken: more.broken ?? broken,
            lost: more.lost ?? lost,
          }),
      );
    },
    discardAll: (agreed: AcceptedLoss) =>
      attempt(
        () =>
          confirmDataLoss(
            DISCARDING,
            async (known) => {
              await overseer.revertChanges(chatId!, 0, known);
              if (chat?.drafts.length) await overseer.discardChatDraftChanges(chatId!, known);
            },
            agreed,
          ),
        {
          done: "Pending changes discarded",
          log: "Failed to discard pending changes",
          toast: "Failed to discard pending changes",
        },
      ),
    /** Discards the changes since this entry, after a confirmation. Resolves with false if the person cancelled, or on failure. */
    discardFrom: (sequence: number) =>
      attempt(
        async () => {
          const lost = await overseer.previewRevert(chatId!, sequence);
          const apps = appsMadeSince(messages, sequence);
          const message = [apps && `This permanently deletes ${apps}.`, "What Velmo wrote can't be restored.", lost];
          if (!(await askToConfirm({ ...DISCARDING, message: message.filter(Boolean).join(" ") }))) return false;
          const agreed = { acceptLoss: lost !== null };
          return confirmDataLoss(DISCARDING, (known) => overseer.revertChanges(chatId!, sequence, known), agreed);
        },
        {
          done: "Draft rewound",
          log: "Failed to rewind draft",
          toast: "Failed to rewind draft",
        },
      ),
    saveDraft: () =>
      void attempt(() => overseer.finalizeChatDraft(chatId!), {
        done: "Changes saved",
        log: "Failed to save changes",
        toast: "Failed to save changes",
      }),
    discardDraft: () =>
      void attempt(() => confirmDataLoss(DISCARDING, (agreed) => overseer.discardChatDraftChanges(chatId!, agreed)), {
        done: "Changes discarded",
        log: "Failed to discard changes",
        toast: "Failed to discard changes",
      }),
    undo: useDoubleClickGuard(async (sequence: number) => {
      const entry = messages.find((item) => item.sequence === sequence);
      if (entry?.type !== "merge") return;
      try {
        const restore = (agreed: AcceptedLoss) => overseer.restoreCode(entry.version - 1, entry.version, agreed);
        const entries = dataChangeTexts(entry);
        const question = entries && { title: entries.question, confirmLabel: entries.label, comesBack: true };
        if (question) {
          if (await confirmDataLoss(question, restore)) addToast({ title: entries.done, variant: "success" });
          return;
        }
        await restore({ acceptLoss: true });
        addToast({ title: "Accepted changes undone", variant: "success" });
      } catch (error) {
        console.error("Failed to undo accepted changes:", error);
        if (isMissingMethodError(error)) addToast({ title: "Undo isn’t available yet", description: NOT_AVAILABLE_YET_MESSAGE });
        else addToast({ title: "Couldn't undo", description: errorMessageOr(error, "Please try again."), variant: "error" });
      }
    }, chatId),
  };
}

export type ChatChanges = ReturnType<typeof useChanges>;
