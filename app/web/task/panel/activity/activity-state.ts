/** What the agent did in one task, as a view of it keeps up with the shell's feed. */
import type { VelmoDesktop } from "../../../../bridge/channels.ts";
import type { ActivityEntry, ActivityMessage, ActivitySnapshot, OutputPiece } from "../../../../bridge/records.ts";
import { entryBelongsTo } from "../../activity-entries.ts";

export type ActivityState = {
  /** The entries' ids, in the order in which they were first seen. */
  order: readonly string[];
  entries: Readonly<Record<string, ActivityEntry>>;
  /** What each command printed. */
  output: Readonly<Record<string, readonly OutputPiece[]>>;
};
export const NO_ACTIVITY: ActivityState = { order: [], entries: {}, output: {} };

/** How many characters of each command's output are kept. */
export const ACTIVITY_OUTPUT_CAP = 200_000;

/** The state after one message; the same record when the message changes nothing here. */
export function reduceActivity(state: ActivityState, message: ActivityMessage, taskId: string, since: number): ActivityState {
  if (message.type === "entry") {
    const { entry } = message;
    if (!entryBelongsTo(entry, taskId, since)) return state;
    const known = state.entries[entry.id];
    const merged = { ...known, ...entry } as ActivityEntry;
    return {
      ...state,
      order: known ? state.order : [...state.order, entry.id],
      entries: { ...state.entries, [entry.id]: merged },
    };
  }
  const { id, seq, stream, text, reset } = message;
  if (!state.entries[id] || (!text && !reset)) return state;
  const pieces = [...((!reset && state.output[id]) || []), { seq, stream, text }];
  let size = pieces.reduce((sum, piece) => sum + piece.text.length, 0);
  let dropped = 0;
  while (size > ACTIVITY_OUTPUT_CAP && dropped < pieces.length - 1) size -= pieces[dropped++]!.text.length;
  return { ...state, output: { ...state.output, [id]: pieces.slice(dropped) } };
}

function stateOf({ entries, output }: ActivitySnapshot, taskId: string, since: number): ActivityState {
  const shown = entries.filter((entry) => entryBelongsTo(entry, taskId, since));
  return {
    order: shown.map(({ id }) => id),
    entries: Object.fromEntries(shown.map((entry) => [entry.id, entry])),
    output: Object.fromEntries(shown.flatMap(({ id }) => (output[id] ? [[id, output[id]]] : []))),
  };
}

/**
 * Shows a task's activity now and after each change, until the returned function is called. What is told while the first
 * answer is on its way is neither lost nor, when that answer holds it already, shown twice.
 */
export function followActivity(
  activity: VelmoDesktop["activity"],
  taskId: string,
  show: (state: ActivityState) => void,
): () => void {
  const since = Date.now();
  let state = NO_ACTIVITY;
  let held: ActivityMessage[] | null = [];
  let ended = false;

  const apply = (message: ActivityMessage) => {
    state = reduceActivity(state, message, taskId, since);
  };
  const stop = activity.onEvent((message) => {
    if (held) return void held.push(message);
    const before = state;
    apply(message);
    if (state !== before) show(state);
  });
  function begin(first: ActivityState) {
    if (ended) return;
    state = first;
    const known = (id: string) => first.output[id]?.at(-1)?.seq ?? 0;
    for (const message of held ?? []) {
      if (message.type === "entry" || message.seq > known(message.id)) apply(message);
    }
    held = null;
    show(state);
  }
  activity.snapshot(taskId).then(
    (snapshot) => begin(stateOf(snapshot, taskId, since)),
    () => {
      held = [];
      begin(NO_ACTIVITY);
    },
  );
  return () => {
    ended = true;
    stop();
  };
}
