import type { Draft } from "./tokens.ts";

export type Moment = { draft: Draft; caret: number };
/** Typing goes back as one step until there was a pause. */
const PAUSE = 1_000;
const MAX_STEPS = 200;

/** Takes edits of a draft back, with the tokens that were in it: the text box's own undo knows only its text. */
export function createDraftHistory() {
  let past: Moment[] = [];
  let future: Moment[] = [];
  let last: { kind: string | null; at: number } | null = null;

  const settled = ({ draft, caret }: Moment): Moment => ({
    // A token that kept a place for something on its way is of no use when the draft comes back.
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
    /** `kind` joins edits of one sort; null stands for itself. */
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
