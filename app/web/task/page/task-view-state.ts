/**
 * Stores the view state of each task, so that it survives switching tasks and closing the application: draft, partly answered question,
 * scroll position and side panel.
 */

import { canPersistDraft } from "../../../common/can-persist-draft.ts";
import { isRecord } from "../../../common/is-record.ts";
import { type ComposerState, createComposerState } from "../../chat/composer-state.ts";
import { draftKeys, readDraft, saveDraft } from "../../chat/draft-storage.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import { lostFilesNotice, namesInTray } from "../../chat/unsent-attachments.ts";
import type { QuestionRequest } from "../../engine/engine-records.ts";
import { localStore } from "../../foundation/storage.ts";
import { isTaskPanelTab, type TaskPanelTab } from "../panel/panel-tabs.ts";

/** Scroll position: the key of a turn, and the distance in pixels between its top edge and the top of the view. */
export type ScrollPosition = { turn: string; offset: number };
/** For each question of the request: the chosen options and the typed text. */
export type PartialAnswer = { chosen: readonly (readonly string[])[]; typed: readonly string[] };
/** Side panel state: whether it is open, and the active tab. */
export type StoredPanel = { open: boolean; tab: TaskPanelTab };
/** `at`: time of the last change, in milliseconds since 1970. Without `place`, the chat opens at its end. */
type StoredViewState = {
  answer?: (PartialAnswer & { to: string }) | undefined;
  place?: ScrollPosition | undefined;
  panel?: StoredPanel;
  at: number;
  /** Draft of an earlier version. Drafts are now in `draft-storage.ts`. */
  draft?: string | undefined;
  files?: readonly string[] | undefined;
};

const KEY = "velmo:local-task-left";
const MAX = 50;

const boxes = new Map<string, ComposerState>();
/** Drafts that were restored for a task whose chat isn't loaded yet. */
const restored = new Map<string, string>();
const answers = new Map<string, StoredViewState["answer"]>();

function read(): Record<string, StoredViewState> {
  const stored = localStore.read(KEY);
  return isRecord(stored) ? (stored as Record<string, StoredViewState>) : {};
}
function saveViewState(id: string, change: Partial<StoredViewState>) {
  const left = read();
  left[id] = { ...left[id], ...change, at: Date.now() };
  const worthKeeping = Object.entries(left)
    .filter(([, { draft, files, answer, place, panel }]) => draft || files || answer || place || panel)
    .toSorted(([, a], [, b]) => b.at - a.at);
  localStore.set(KEY, JSON.stringify(Object.fromEntries(worthKeeping.slice(0, MAX))));
}

/** Returns the message box state of a task, with its stored draft. */
export function taskComposerState(id: string): ComposerState {
  const known = boxes.get(id);
  if (known) return known;
  const place = draftKeys.task(id);
  const earlier = read()[id];
  const left = readDraft(place);
  const box = createComposerState({
    destination: (say) => taskDestination({ say }),
    draft: left?.text ?? earlier?.draft ?? "",
  });
  const keep = () => void saveDraft(place, [box.get().draft], namesInTray(box.tray));
  box.subscribe(keep);
  box.tray.subscribe(keep);
  const lost = lostFilesNotice(earlier?.files ?? left?.files);
  if (lost) box.say(lost);
  if (earlier?.draft || earlier?.files) {
    keep();
    saveViewState(id, { draft: undefined, files: undefined });
  }
  boxes.set(id, box);
  restored.set(id, box.get().draft);
  return box;
}

/**
 * Called when a task's chat is loaded. Deletes a restored draft that is the person's last message: after a crash, the browser restores a
 * draft that was sent just before.
 */
export function dropSentDraft(id: string, lastMessage: string) {
  const draft = restored.get(id);
  restored.delete(id);
  const box = boxes.get(id);
  if (!box || !draft?.trim() || draft.trim() !== lastMessage || box.get().draft !== draft) return;
  box.write(() => "");
  // The notice names files that were attached to the sent message.
  box.say(null);
}

export function readPartialAnswer({ id, sessionID }: QuestionRequest): PartialAnswer | null {
  const answer = answers.has(sessionID) ? answers.get(sessionID) : read()[sessionID]?.answer;
  return answer?.to === id ? answer : null;
}
/** `half` is null after the question was answered or skipped. */
export function savePartialAnswer({ id, sessionID }: QuestionRequest, half: PartialAnswer | null) {
  const answer = half ? { ...half, to: id } : undefined;
  answers.set(sessionID, answer);
  saveViewState(sessionID, { answer: answer?.typed.every(canPersistDraft) ? answer : undefined });
}

export function readScrollPosition(id: string): ScrollPosition | null {
  const { turn, offset } = read()[id]?.place ?? {};
  return typeof turn === "string" && typeof offset === "number" ? { turn, offset } : null;
}
/** Null means the end of the chat. */
export const saveScrollPosition = (id: string, place: ScrollPosition | null) => saveViewState(id, { place: place ?? undefined });

/** Returns null if the panel was never open. */
export function readStoredPanel(id: string): StoredPanel | null {
  const { open, tab } = read()[id]?.panel ?? {};
  return isTaskPanelTab(tab) ? { open: open === true, tab } : null;
}
export const savePanel = (id: string, panel: StoredPanel) => saveViewState(id, { panel });
