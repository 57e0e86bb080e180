/** Where all messages of the activity feed leave, and what is remembered of the entries that still run. */
import type { ActivityEntry, ActivityMessage, OutputPiece } from "../../bridge/records.ts";

type Undated<Entry> = Entry extends unknown ? Omit<Entry, "at"> & { at?: number } : never;

export function createFeed({ emit, now }: { emit: (message: ActivityMessage) => void; now: () => number }) {
  const running = new Map<string, ActivityEntry>();
  let counter = 0;

  function entry(given: Undated<ActivityEntry>) {
    // A field without a value is left out: one that is there, even empty, would take an earlier value's place.
    const known = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    const dated = { at: now(), ...known } as ActivityEntry;
    if (dated.source === "engine" && "status" in dated && dated.status === "running") running.set(dated.id, dated);
    else running.delete(dated.id);
    emit({ type: "entry", entry: dated });
  }

  return {
    entry,
    chunk: (piece: { id: string; reset?: true } & OutputPiece) => emit({ type: "chunk", ...piece }),
    /** An id for what has none of its own. */
    newId: (kind: string) => `${kind}:${now().toString(36)}:${++counter}`,
    /** Ends every entry of the engine that still runs. */
    interrupted(error: string) {
      for (const last of [...running.values()]) {
        entry({ ...last, status: "failed", awaitingApproval: false, error } as ActivityEntry);
      }
    },
  };
}

export type Feed = ReturnType<typeof createFeed>;
