/**
 * What the person leaves in a task when they look at another one, or close the application: words that were not sent yet, half
 * an answer to the agent's question, and how far they had read.
 */

import { isRecord } from "../../../common/is-record.ts";
import { mayBeKept } from "../../../common/may-be-kept.ts";
import { lostFilesNotice, namesInTray } from "../../chat/lost-files.ts";
import { createMessageBox, type MessageBox } from "../../chat/message-box.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import type { QuestionRequest } from "../../engine/engine-records.ts";
import { localStore, tabStore } from "../../foundation/storage.ts";

/** A turn of the chat, and how far its upper edge stood below that of the view; in pixels. */
export type ReadingPlace = { turn: string; offset: number };
/** For each part of the agent's question: the options chosen so far, and the person's own words. */
export type HalfAnswer = { chosen: readonly (readonly string[])[]; typed: readonly string[] };
/** `at`: when it was left, in milliseconds since 1970. No place means the end. `files`: the names of those that were attached. */
type Left = {
  draft?: string;
  files?: readonly string[] | undefined;
  answer?: HalfAnswer & { to: string };
  place?: ReadingPlace;
  at: number;
};

const KEY = "velmo:local-task-left";
const MOST = 50;
const SAVE_DELAY = 400;

const boxes = new Map<string, MessageBox>();
const answers = new Map<string, Left["answer"]>();
const changed = new Map<string, Partial<Left>>();
let timer: ReturnType<typeof setTimeout> | undefined;

function read(): Record<string, Left> {
  const stored = localStore.read(KEY);
  return isRecord(stored) ? (stored as Record<string, Left>) : {};
}

function save() {
  clearTimeout(timer);
  timer = undefined;
  if (!changed.size) return;
  // Read again each time: other windows leave things, too.
  const left = read();
  for (const [id, change] of changed) {
    const draft = change.draft === undefined ? left[id]?.draft : keepDraft(id, change.draft, left[id]?.draft);
    left[id] = { ...left[id], ...change, ...(draft !== undefined && { draft }), at: Date.now() };
    if (!left[id].answer?.typed.every(mayBeKept)) delete left[id].answer;
  }
  changed.clear();
  const worthKeeping = Object.entries(left)
    .filter(([, { draft, files, answer, place }]) => draft || files || answer || place)
    .toSorted(([, a], [, b]) => b.at - a.at);
  localStore.set(KEY, JSON.stringify(Object.fromEntries(worthKeeping.slice(0, MOST))));
}
if (typeof window !== "undefined")
  window.addEventListener("pagehide", () => {
    // Another window may have put its own words in their place.
    for (const [id, box] of boxes) {
      const { draft } = box.get();
      const files = namesInTray(box.tray);
      if (draft) leave(id, { draft });
      if (files.length) leave(id, { files });
    }
    save();
  });

const ownDraft = (id: string) => `velmo:local-task-draft:${id}`;
/** Answers what outlives the window. What another one has written in the same task stays when this one's words go. */
function keepDraft(id: string, draft: string, stored = ""): string {
  const before = tabStore.get(ownDraft(id));
  const text = mayBeKept(draft) ? draft : "";
  if (text) tabStore.set(ownDraft(id), text);
  else tabStore.remove(ownDraft(id));
  return text || (stored === before ? "" : stored);
}

function leave(id: string, change: Partial<Left>) {
  changed.set(id, { ...changed.get(id), ...change });
  timer ??= setTimeout(save, SAVE_DELAY);
}

/** The task's own message box, with what was left in it. */
export function messageBoxOf(id: string): MessageBox {
  const known = boxes.get(id);
  if (known) return known;
  const draft = tabStore.get(ownDraft(id)) ?? read()[id]?.draft;
  if (draft) tabStore.set(ownDraft(id), draft);
  const box = createMessageBox({
    destination: (say) => taskDestination({ say }),
    draft: typeof draft === "string" ? draft : "",
    onDraft: (draft) => leave(id, { draft }),
  });
  const lost = lostFilesNotice(read()[id]?.files);
  if (lost) {
    box.say(lost);
    leave(id, { files: undefined });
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
  leave(sessionID, { answer });
}

export function readingPlaceOf(id: string): ReadingPlace | null {
  const { turn, offset } = changed.has(id) ? (changed.get(id)?.place ?? {}) : (read()[id]?.place ?? {});
  return typeof turn === "string" && typeof offset === "number" ? { turn, offset } : null;
}
/** Null for the end. */
export const leaveReadingPlace = (id: string, place: ReadingPlace | null) => leave(id, { place: place ?? undefined });
