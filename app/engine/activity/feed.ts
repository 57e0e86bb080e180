/** Sends all messages of the activity feed, and remembers the engine's running entries so that they can be ended. */
import type { ActivityEntry, ActivityMessage, OutputPiece } from "../../bridge/records.ts";

type Undated<Entry> = Entry extends unknown ? Omit<Entry, "at"> & { at?: number } : never;

export function createFeed({ emit, now }: { emit: (message: ActivityMessage) => void; now: () => number }) {
  const running = new Map<string, ActivityEntry>();
  let counter = 0;

  function entry(given: Undated<ActivityEntry>) {
    // Omit undefined fields: the receiver merges entries by id, and an undefined value would overwrite an earlier one.
    const known = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    const dated = { at: now(), ...known } as ActivityEntry;
    if (dated.source === "engine" && "status" in dated && dated.status === "running") running.set(dated.id, dated);
    else running.delete(dated.id);
    emit({ type: "entry", entry: dated });
  }

  return {
    entry,
    chunk: (piece: { id: string; reset?: true } & OutputPiece) => emit({ type: "chunk", ...piece }),
    /** Returns a new id for an entry whose source has none. */
    newId: (kind: string) => `${kind}:${now().toString(36)}:${++counter}`,
    /** Ends every running entry of the engine as failed. */
    interrupted(error: string) {
      for (const last of [...running.values()]) {
        entry({ ...last, status: "failed", awaitingApproval: false, error } as ActivityEntry);
      }
    },
  };
}

export type Feed = ReturnType<typeof createFeed>;
