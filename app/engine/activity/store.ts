import type { ActivityEntry, ActivityMessage, ActivitySnapshot, OutputPiece } from "../../bridge/records.ts";

type Output = { pieces: OutputPiece[]; size: number };

/**
 * Stores the activity feed in memory, for pages that open a task again. Above `limit` entries the oldest are dropped. Each command retains
 * the last `maxOutput` characters of its output.
 */
export function createActivityStore({ limit = 600, maxOutput = 200_000 } = {}) {
  const entries = new Map<string, ActivityEntry>();
  const outputs = new Map<string, Output>();

  function forget(id: string) {
    entries.delete(id);
    outputs.delete(id);
  }

  function applyEntry(entry: ActivityEntry) {
    if (!entry?.id) return;
    entries.set(entry.id, { ...entries.get(entry.id), ...entry } as ActivityEntry);
    for (const oldest of entries.keys()) {
      if (entries.size <= limit) return;
      forget(oldest);
    }
  }

  function addOutput(id: string, { seq, stream, text }: OutputPiece, reset: boolean) {
    const output = (!reset && outputs.get(id)) || { pieces: [], size: 0 };
    outputs.set(id, output);
    output.pieces.push({ seq, stream, text });
    output.size += text.length;
    let dropped = 0;
    for (const piece of output.pieces) {
      if (output.size <= maxOutput || dropped === output.pieces.length - 1) break;
      output.size -= piece.text.length;
      dropped++;
    }
    output.pieces.splice(0, dropped);
    if (output.size <= maxOutput) return;
    output.pieces = [{ seq, stream, text: text.slice(-maxOutput) }];
    output.size = maxOutput;
  }

  return {
    apply(message: ActivityMessage) {
      if (message.type === "entry") applyEntry(message.entry);
      else if (message.type === "chunk" && entries.has(message.id)) addOutput(message.id, message, message.reset === true);
    },

    /** Returns the entries of one task and those without a task, or all entries when `sessionId` is null. */
    snapshot(sessionId: string | null): ActivitySnapshot {
      const shown = [...entries.values()].filter((entry) => !sessionId || !entry.sessionId || entry.sessionId === sessionId);
      const output: ActivitySnapshot["output"] = {};
      for (const { id } of shown) {
        const kept = outputs.get(id);
        if (kept) output[id] = [...kept.pieces];
      }
      return { entries: shown, output };
    },

    /** Deletes a task's entries. */
    clear(sessionId: string) {
      for (const entry of [...entries.values()]) if (entry.sessionId === sessionId) forget(entry.id);
    },

    size: () => entries.size,
  };
}

export type ActivityStore = ReturnType<typeof createActivityStore>;
