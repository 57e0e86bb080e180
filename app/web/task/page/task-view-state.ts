/**
 * What the person leaves in a task when they look at another one, or close the application: words that were not sent yet, half
 * an answer to the agent's question, how far they had read, and what stood beside the chat.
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

/** A turn of the chat, and how far its upper edge stood below that of the view; in pixels. */
export type ReadingPlace = { turn: string; offset: number };
/** For each part of the agent's question: the options chosen so far, and the person's own words. */
export type HalfAnswer = { chosen: readonly (readonly string[])[]; typed: readonly string[] };
/** The side panel: whether it is open, and the tab in front. */
export type PanelLeft = { open: boolean; tab: TaskPanelTab };
/** `at`: when it was left, in milliseconds since 1970. No place means the end. */
type Left = {
  answer?: (HalfAnswer & { to: string }) | undefined;
  place?: ReadingPlace | undefined;
  panel?: PanelLeft;
  at: number;
  /** The message, where an earlier version left it. */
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

/** The task's own message box, with what was left in it. */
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
/** Null once the question is answered or skipped. */
export function leaveHalfAnswer({ id, sessionID }: QuestionRequest, half: HalfAnswer | null) {
  const answer = half ? { ...half, to: id } : undefined;
  answers.set(sessionID, answer);
  leave(sessionID, { answer: answer?.typed.every(canPersistDraft) ? answer : undefined });
}

export function readingPlaceOf(id: string): ReadingPlace | null {
  const { turn, offset } = read()[id]?.place ?? {};
  return typeof turn === "string" && typeof offset === "number" ? { turn, offset } : null;
}
/** Null for the end. */
export const leaveReadingPlace = (id: string, place: ReadingPlace | null) => leave(id, { place: place ?? undefined });

/** Null where the panel was never open. */
export function panelLeftIn(id: string): PanelLeft | null {
  const { open, tab } = read()[id]?.panel ?? {};
  return isTaskPanelTab(tab) ? { open: open === true, tab } : null;
}
export const leavePanel = (id: string, panel: PanelLeft) => leave(id, { panel });
