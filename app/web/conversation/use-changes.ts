import { useEffect, useMemo, useRef, useState } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { errorMessageOr, isMissingMethodError, NOT_AVAILABLE_YET_MESSAGE } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";
import { acceptPoint, discardables, proposedChanges } from "./changes.ts";
import type { Chat, DraftEntry } from "./chat-store.ts";

const CONFLICT = "Merge conflict: ";
const conflictOf = (error: unknown) =>
  error instanceof Error && error.message.includes(CONFLICT)
    ? error.message.slice(error.message.indexOf(CONFLICT) + CONFLICT.length)
    : null;

const ACCEPTING = { done: "Changes accepted", log: "Failed to accept changes", toast: "Failed to accept changes" };

const NO_DRAFTS: DraftEntry[] = [];

type Conflict = { chatId: number; point: number; includeDraft: boolean; detail: string };
type Given = { overseer: WorkspaceStub; chatId: number | null; chat: Chat | null; messages: readonly ChatMessage[] };

/** What a person decides about the code that a chat proposes. The server's word changes what is shown. */
export function useChanges({ overseer, chatId, chat, messages }: Given) {
  const metadata = chat?.metadata;
  const working = Boolean(metadata?.activeAgent);
  const proposed = useMemo(() => proposedChanges(messages, chat?.compactions ?? []), [messages, chat]);
  const discardable = useMemo(() => discardables(messages, proposed), [messages, proposed]);
  const point = metadata?.hasProposedChanges ? acceptPoint(proposed, metadata.compactedTo) : null;
  const [busy, setBusy] = useState<ReadonlySet<number>>(new Set());
  const [conflict, setConflict] = useState<Conflict | null>(null);

  type Words = { done?: string; log: string; toast?: string };
  async function attempt(work: () => PromiseLike<unknown>, { done, log, toast }: Words, onConflict?: (detail: string) => void) {
    if (chatId === null) return false;
    setBusy((before) => new Set(before).add(chatId));
    try {
      await work();
      if (done) addToast({ title: done, variant: "success" });
      return true;
    } catch (error) {
      const detail = onConflict && conflictOf(error);
      if (detail) {
        onConflict(detail);
        return false;
      }
      console.error(`${log}:`, error);
      if (toast) addToast({ title: toast, variant: "error" });
      return false;
    } finally {
      setBusy((before) => new Set([...before].filter((id) => id !== chatId)));
    }
  }

  const merge = (id: number, through: number, includeDraft: boolean, words: Words) =>
    attempt(
      () => overseer.mergeChanges(id, through, { includeDraft }),
      words,
      (detail) => setConflict({ chatId: id, point: through, includeDraft, detail }),
    );

  // An agent that works to a finish accepts what it did, once for each run, and nothing that a person is still writing.
  const accepted = useRef<number | null>(null);
  // What a person wrote or took back waits for a person.
  const waiting = new Set(proposed.map(({ sequence }) => sequence));
  const isPersons = messages.some(
    (entry) => entry.type === "changes" && waiting.has(entry.sequence) && entry.author.type === "user",
  );
  const byItself = isDesktop() && metadata?.mode === "agent" && !working && point !== null && !isPersons;
  useEffect(() => {
    if (working) accepted.current = null;
    if (!byItself || chatId === null || point === null || accepted.current === chatId) return;
    accepted.current = chatId;
    void merge(chatId, point, false, { log: "Agent mode could not accept its changes" });
  }, [working, byItself, chatId, point]);

  const lastMerge = messages.findLast((entry) => entry.type === "merge");
  return {
    /** Something waits to be accepted or discarded. */
    waits: point !== null,
    busy: chatId !== null && busy.has(chatId),
    discardable,
    trailing: proposed.at(-1)?.sequence ?? null,
    undoable: lastMerge && !lastMerge.undone ? lastMerge.sequence : null,
    drafts: chat?.drafts ?? NO_DRAFTS,
    accept() {
      if (chatId !== null && point !== null) void merge(chatId, point, true, ACCEPTING);
    },
    conflict,
    closeConflict: () => setConflict(null),
    async acceptAnyway() {
      if (!conflict) return;
      const { chatId: id, point: through, includeDraft } = conflict;
      const done = await attempt(() => overseer.mergeChanges(id, through, { includeDraft, acceptConflicts: true }), ACCEPTING);
      if (done) setConflict(null);
    },
    discardAll: () =>
      attempt(
        async () => {
          await overseer.revertChanges(chatId!, 0);
          if (chat?.drafts.length) await overseer.discardChatDraftChanges(chatId!);
        },
        {
          done: "Pending changes discarded",
          log: "Failed to discard pending changes",
          toast: "Failed to discard pending changes",
        },
      ),
    discardFrom: (sequence: number) =>
      void attempt(() => overseer.revertChanges(chatId!, sequence), {
        done: "Draft rewound",
        log: "Failed to rewind draft",
        toast: "Failed to rewind draft",
      }),
    saveDraft: () =>
      void attempt(() => overseer.finalizeChatDraft(chatId!), {
        done: "Changes saved",
        log: "Failed to save changes",
        toast: "Failed to save changes",
      }),
    discardDraft: () =>
      void attempt(() => overseer.discardChatDraftChanges(chatId!), {
        done: "Changes discarded",
        log: "Failed to discard changes",
        toast: "Failed to discard changes",
      }),
    async undo(sequence: number) {
      const entry = messages.find((item) => item.sequence === sequence);
      if (entry?.type !== "merge") return;
      try {
        await overseer.restoreCode(entry.version - 1, entry.version);
        addToast({ title: "Accepted changes undone", variant: "success" });
      } catch (error) {
        console.error("Failed to undo accepted changes:", error);
        if (isMissingMethodError(error)) addToast({ title: "Undo isn’t available yet", description: NOT_AVAILABLE_YET_MESSAGE });
        else addToast({ title: "Couldn't undo", description: errorMessageOr(error, "Please try again."), variant: "error" });
      }
    },
  };
}

export type Changes = ReturnType<typeof useChanges>;
