/** State of a task's activity view: merges the shell's snapshot with its live events. */
import type { VelmoDesktop } from "../../../../bridge/channels.ts";
import type { ActivityEntry, ActivityMessage, ActivitySnapshot, OutputPiece } from "../../../../bridge/records.ts";
import { entryBelongsTo } from "../../activity-entries.ts";

export type ActivityState = {
  /** Entry ids, in the order of their first event. */
  order: readonly string[];
  entries: Readonly<Record<string, ActivityEntry>>;
  /** Output of each command, by entry id. */
  output: Readonly<Record<string, readonly OutputPiece[]>>;
};
export const NO_ACTIVITY: ActivityState = { order: [], entries: {}, output: {} };

/** Maximum number of characters stored per command. Above it, the oldest output is dropped. */
export const ACTIVITY_OUTPUT_CAP = 200_000;

/** Returns the state after one message, or the same object if the message changes nothing. */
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
 * Calls `show` with a task's activity now and after each change, until the returned function is called. Events that arrive during the
 * snapshot request are buffered, and then applied unless the snapshot contains them.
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
