import { useEffect, useState } from "react";
import { draftKeys, readDraft, saveDraft } from "../chat/draft-storage.ts";
import { createMessageDraft, type MessageDraft } from "../chat/message-draft.ts";
import { type Draft, draftOf, EMPTY_DRAFT, replaceRange } from "../chat/tokens.ts";
import { lostFilesNotice, namesInTray } from "../chat/unsent-attachments.ts";
import { workspaceFiles } from "../chat/workspace-files.ts";
import { callWorkspace } from "../foundation/open-workspace.ts";
import { onClearQueries } from "../foundation/query-cache.ts";
import { addToast } from "../ui/index.ts";
import { queuedMessage, withSendLock, workspaceIn } from "./queued-message.ts";

/** Returns true if the box holds an earlier message that the person has neither changed nor sent again. */
function isUneditedMessage({ get, tray }: MessageDraft): boolean {
  const { draft, sending, editing } = get();
  return editing !== null && !sending && draft.text === editing.text && tray.get().length <= editing.files;
}

/** Message drafts of all chats, by storage key. They outlive the page, so that leaving it loses nothing. */
const drafts = new Map<string, MessageDraft>();
onClearQueries(() => drafts.clear());

/**
 * Returns the message draft of a chat. Null returns the draft of a new chat. Its text is persisted until it is sent. Files aren't persisted:
 * after a reload, a toast names the lost ones.
 */
export function chatDraft(keptAs: string, chatId: number | null): MessageDraft {
  const place = draftKeys.chat(keptAs, chatId ?? "new");
  const known = drafts.get(place);
  if (known) return known;
  const message: MessageDraft = createMessageDraft(
    workspaceFiles(
      () => (work) => callWorkspace(workspaceIn(keptAs), work),
      () => message.modelId,
    ),
  );
  drafts.set(place, message);
  const left = readDraft(place);
  if (left) message.set({ draft: { text: left.text, tokens: [] } });
  const keep = () => {
    // After signing out, only the stored draft counts.
    if (drafts.get(place) !== message) return;
    const { draft, stashed } = message.get();
    const isOwn = !isUneditedMessage(message);
    const files = [...(stashed?.files.map(({ name }) => name) ?? []), ...(isOwn ? namesInTray(message.tray) : [])];
    saveDraft(place, [stashed?.draft.text ?? "", isOwn ? draft.text : ""], files);
  };
  message.subscribe(keep);
  message.tray.subscribe(keep);
  const gone = lostFilesNotice(left?.files);
  // Deferred, because this function runs during a React render, where toasts can't be added.
  if (gone)
    queueMicrotask(() => {
      addToast({ title: gone, variant: "info" }, { timeout: 0 });
      keep();
    });
  return message;
}

/** Inserts the text before the current text of the box. */
const prependToDraft = (message: MessageDraft, added: Draft) => message.set({ draft: joinDrafts(added, message.get().draft) });
function joinDrafts(added: Draft, draft: Draft): Draft {
  if (!draft.text.trim()) return added;
  if (!added.text) return draft;
  const { text, tokens } = replaceRange(draft, 0, 0, `${added.text}\n\n`).draft;
  return { text, tokens: [...added.tokens, ...tokens] };
}

/** Moves a returned message from the queue to the message box of a chat. Null means the box for a new chat. */
export const unqueueMessage = (keptAs: string, chatId: number | null) =>
  withSendLock(keptAs, () => {
    const { get, set } = queuedMessage(keptAs);
    const queued = get();
    // Another window may have sent or moved it.
    if (!queued?.isReturned) return;
    set(null);
    const { message, capsules, attachments } = queued;
    const draft = typeof message === "string" ? draftOf(message, capsules, new Map()) : { text: message.args, tokens: [] };
    prependToDraft(chatDraft(keptAs, chatId), draft);
    if (attachments) addToast({ title: "Attach the files again", description: "Only your words are back in the box." });
  });

/** Runs `act` as soon as the box is in a certain state, or immediately if it already is. */
export function runWhen(box: MessageDraft, isReached: (state: ReturnType<MessageDraft["get"]>) => boolean, act: () => void) {
  if (isReached(box.get())) return act();
  const stop = box.subscribe(() => {
    if (!isReached(box.get())) return;
    stop();
    act();
  });
}
const runAfterSending = (box: MessageDraft, act: () => void) => runWhen(box, ({ sending }) => !sending, act);

export function fillBox(box: MessageDraft, draft: Draft) {
  box.set({ draft });
  box.tray.remove(box.tray.get().map(({ id }) => id));
}

/**
 * Restores the text that was stashed while an earlier message was edited, and keeps text that was written since. Returns the stashed files.
 */
export function restoreStashedDraft(box: MessageDraft): readonly File[] {
  const before = box.get().stashed;
  if (!before) return [];
  if (isUneditedMessage(box)) fillBox(box, EMPTY_DRAFT);
  box.set({ editing: null, stashed: null, draft: joinDrafts(before.draft, box.get().draft) });
  return before.files;
}
export const restoreStash = (box: MessageDraft) => runAfterSending(box, () => void box.tray.addFiles(restoreStashedDraft(box)));

/** Returns false if the draft was empty. */
function moveMessage(from: MessageDraft, to: MessageDraft): boolean {
  const { draft } = from.get();
  const files = from.tray.get();
  if (!draft.text.trim() && !files.length) return false;
  prependToDraft(to, draft);
  void to.tray.addFiles(files.map(({ source }) => source));
  fillBox(from, EMPTY_DRAFT);
  return true;
}

type Gone = { id: number; tell: (hadWords: boolean) => void };

/**
 * Returns a function to call when a chat was deleted: its draft moves to the box for a new chat as soon as the person leaves the deleted one.
 * `tell` receives whether there was a draft.
 */
export function useDeletedDrafts(keptAs: string, chatId: number | null) {
  const [gone, setGone] = useState<readonly Gone[]>([]);
  useEffect(() => {
    const left = gone.filter(({ id }) => id !== chatId);
    if (!left.length) return;
    setGone(gone.filter((chat) => !left.includes(chat)));
    for (const { id, tell } of left) {
      const box = chatDraft(keptAs, id);
      runAfterSending(box, () => tell(moveMessage(box, chatDraft(keptAs, null))));
    }
  }, [gone, chatId]);
  return (id: number, tell: Gone["tell"]) => {
    // Files that were set aside during editing go to the next box directly: adding them to this one would end too late.
    const box = chatDraft(keptAs, id);
    runAfterSending(box, () => void chatDraft(keptAs, null).tray.addFiles(restoreStashedDraft(box)));
    setGone((before) => [...before, { id, tell }]);
  };
}
