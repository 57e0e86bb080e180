/** Decides when to ask for feedback on an answer: every third answer, at most every 20 minutes, once per answer. */
import { isRecord } from "../../common/is-record.ts";
import { localStore } from "../foundation/storage.ts";

const KEY = "velmo:answer-feedback";
const EVERY = 3;
const PAUSE_MS = 20 * 60_000;
const MAX_HANDLED = 50;

type FeedbackState = {
  /** Number of answers since the last prompt. */
  finished: number;
  lastPromptAt: number;
  /** Keys of the answers that the person rated or dismissed, newest last. */
  handled: string[];
};

function loadFeedbackState(): FeedbackState {
  const kept = localStore.read(KEY);
  const { finished, lastPromptAt, handled } = isRecord(kept) ? kept : {};
  return {
    finished: typeof finished === "number" && finished >= 0 ? finished : 0,
    lastPromptAt: typeof lastPromptAt === "number" ? lastPromptAt : 0,
    handled: (Array.isArray(handled) ? handled : []).filter((key) => typeof key === "string").slice(-MAX_HANDLED),
  };
}
const save = (state: FeedbackState) => localStore.set(KEY, JSON.stringify(state));

/** Counts a finished answer. Returns whether to ask for feedback on it. */
export function shouldAskForFeedback(answer: string, now = Date.now()): boolean {
  const state = loadFeedbackState();
  if (state.handled.includes(answer)) return false;
  const finished = state.finished + 1;
  const asks = finished >= EVERY && now - state.lastPromptAt >= PAUSE_MS;
  save(asks ? { ...state, finished: 0, lastPromptAt: now } : { ...state, finished });
  return asks;
}

/** Marks the answer as handled, so that it is never asked about again. */
export function endFeedback(answer: string) {
  const state = loadFeedbackState();
  if (!state.handled.includes(answer)) save({ ...state, handled: [...state.handled, answer].slice(-MAX_HANDLED) });
}
