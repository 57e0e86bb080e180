/**
 * Stores the view state of each task, so that it survives switching tasks and closing the application: draft, partly answered question,
 * scroll position and side panel.
 */

import { canPersistDraft } from "../../../common/can-persist-draft.ts";
import { isRecord } from "../../../common/is-record.ts";
import { type ComposerState, createComposerState } from "../../chat/composer-state.ts";
import { draftPlace, keepDraft, readDraft } from "../../chat/draft-storage.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import { lostFilesNotice, namesInTray } from "../../chat/unsent-attachments.ts";
import type { QuestionRequest } from "../../engine/engine-records.ts";
import { localStore } from "../../foundation/storage.ts";
import { isTaskPanelTab, type TaskPanelTab } from "../panel/panel-tabs.ts";

/** Scroll position: the key of a turn, and the distance in pixels between its top edge and the top of the view. */
export type ReadingPlace = { turn: string; offset: number };
/** For each question of the request: the chosen options and the typed text. */
export type HalfAnswer = { chosen: readonly (readonly string[])[]; typed: readonly string[] };
/** Side panel state: whether it is open, and the active tab. */
export type PanelLeft = { open: boolean; tab: TaskPanelTab };
/** `at`: time of the last change, in milliseconds since 1970. Without `place`, the chat opens at its end. */
type Left = {
  answer?: (HalfAnswer & { to: string }) | undefined;
  place?: ReadingPlace | undefined;
  panel?: PanelLeft;
  at: number;
  /** Draft of an earlier version. Drafts are now in `draft-storage.ts`. */
  draft?: string | undefined;
  files?: readonly string[] | undefined;
};

const KEY = "velmo:local-task-left";
const MAX = 50;

const boxes = new Map<string, ComposerState>();
const answers = new Map<string, Left["answer"]>();

function read(): Record<string, Left> {
  const stored = localStore.read(KEY);
  return isRecord(stored) ? (stored as Record<string, Left>) : {};
}
function leave(id: string, change: Partial<Left>) {
  const left = read();
  left[id] = { ...left[id], ...change, at: Date.now() };
  const worthKeeping = Object.entries(left)
    .filter(([, { draft, files, answer, place, panel }]) => draft || files || answer || place || panel)
    .toSorted(([, a], [, b]) => b.at - a.at);
  localStore.set(KEY, JSON.stringify(Object.fromEntries(worthKeeping.slice(0, MAX))));
}

/** Returns the message box state of a task, with its stored draft. */
export function messageBoxOf(id: string): ComposerState {
  const known = boxes.get(id);
  if (known) return known;
  const place = draftPlace.task(id);
  const earlier = read()[id];
  const left = readDraft(place);
  const box = createComposerState({
    destination: (say) => taskDestination({ say }),
    draft: left?.text ?? earlier?.draft ?? "",
  });
  const keep = () => void keepDraft(place, [box.get().draft], namesInTray(box.tray));
  box.subscribe(keep);
  box.tray.subscribe(keep);
  const lost = lostFilesNotice(earlier?.files ?? left?.files);
  if (lost) box.say(lost);
  if (earlier?.draft || earlier?.files) {
    keep();
    leave(id, { draft: undefined, files: undefined });
  }
  boxes.set(id, box);
  return box;
}

export function halfAnswerTo({ id, sessionID }: QuestionRequest): HalfAnswer | null {
  const answer = answers.has(sessionID) ? answers.get(sessionID) : read()[sessionID]?.answer;
  return answer?.to === id ? answer : null;
}
/** `half` is null after the question was answered or skipped. */
export function leaveHalfAnswer({ id, sessionID }: QuestionRequest, half: HalfAnswer | null) {
  const answer = half ? { ...half, to: id } : undefined;
  answers.set(sessionID, answer);
  leave(sessionID, { answer: answer?.typed.every(canPersistDraft) ? answer : undefined });
}

export function readingPlaceOf(id: string): ReadingPlace | null {
  const { turn, offset } = read()[id]?.place ?? {};
  return typeof turn === "string" && typeof offset === "number" ? { turn, offset } : null;
}
/** Null means the end of the chat. */
export const leaveReadingPlace = (id: string, place: ReadingPlace | null) => leave(id, { place: place ?? undefined });

/** Returns null if the panel was never open. */
export function panelLeftIn(id: string): PanelLeft | null {
  const { open, tab } = read()[id]?.panel ?? {};
  return isTaskPanelTab(tab) ? { open: open === true, tab } : null;
}
export const leavePanel = (id: string, panel: PanelLeft) => leave(id, { panel });
