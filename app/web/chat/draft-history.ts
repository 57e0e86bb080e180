import type { Draft } from "./tokens.ts";

export type Moment = { draft: Draft; caret: number };
/** Edits with shorter pauses (in ms) are undone together. */
const PAUSE = 1_000;
const MAX_STEPS = 200;

/** Undo history that includes tokens. The browser's own undo only restores the text. */
export function createDraftHistory() {
  let past: Moment[] = [];
  let future: Moment[] = [];
  let last: { kind: string | null; at: number } | null = null;

  const settled = ({ draft, caret }: Moment): Moment => ({
    // Placeholders for pending text, such as a dictation, aren't restored.
    draft: { ...draft, tokens: draft.tokens.filter(({ kind }) => kind !== "place") },
    caret,
  });
  function step(from: Moment[], to: Moment[], current: Moment): Moment | null {
    const moment = from.pop();
    if (!moment) return null;
    to.push(settled(current));
    last = null;
    return moment;
  }
  return {
    /** Consecutive edits with the same `kind` are undone together. Null is always a separate step. */
    record(before: Moment, kind: string | null) {
      const goesOn = kind !== null && last?.kind === kind && Date.now() - last.at < PAUSE;
      if (!goesOn) past = [...past.slice(1 - MAX_STEPS), settled(before)];
      future = [];
      last = { kind, at: Date.now() };
    },
    undo: (current: Moment) => step(past, future, current),
    redo: (current: Moment) => step(future, past, current),
    clear() {
      past = [];
      future = [];
      last = null;
    },
  };
}
