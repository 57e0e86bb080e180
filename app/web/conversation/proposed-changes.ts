/** Computes which of a chat's code changes are pending, and to which answer each belongs. */
import type { ChatMessage, CompactionBoundary } from "../../../server-api/index.ts";

export type Proposed = { sequence: number; update: Uint8Array };

/** Returns the changes that are neither accepted nor discarded, oldest first. */
export function proposedChanges(messages: readonly ChatMessage[], [first]: readonly CompactionBoundary[]): Proposed[] {
  const proposed: Proposed[] = [];
  const earliest = messages[0]?.sequence ?? Number.POSITIVE_INFINITY;
  // Pending changes from the compacted part of the chat, which arrive as one update. Skipped if that part's messages are loaded.
  if (first?.proposedChanges && earliest >= first.to) proposed.push({ sequence: first.to - 1, update: first.proposedChanges });
  for (const entry of messages) {
    if (entry.type === "changes") proposed.push({ sequence: entry.sequence, update: entry.update });
    else if (entry.type === "merge") while (proposed.length && proposed[0]!.sequence <= entry.mergeThrough) proposed.shift();
    else if (entry.type === "revert") while (proposed.length && proposed.at(-1)!.sequence >= entry.revertFrom) proposed.pop();
  }
  return proposed;
}

/**
 * Returns the quoted titles of the apps that the chat created since `sequence` and that exist only in this chat. Null if there are none.
 */
export function appsMadeSince(messages: readonly ChatMessage[], sequence: number): string | null {
  const open = new Set(proposedChanges(messages, []).map((change) => change.sequence));
  const made = messages.flatMap((entry) =>
    entry.type === "changes" && entry.sequence >= sequence && open.has(entry.sequence) ? (entry.createdBrimlos ?? []) : [],
  );
  return made.length ? made.map(({ title }) => `“${title}”`).join(", ") : null;
}

/** Returns whether the loaded messages include every change that may still be pending. */
export function knowsAllProposed(messages: readonly ChatMessage[], compactions: readonly CompactionBoundary[]): boolean {
  const earliest = messages[0]?.sequence ?? 0;
  return (
    earliest === 0 ||
    compactions.some(({ to }) => earliest === to) ||
    messages.some((entry) => entry.type === "merge" && entry.mergeThrough >= earliest - 1)
  );
}

/** Returns the sequence up to which accepting merges the changes; null if there is nothing to accept. */
export function mergeThroughPoint(proposed: readonly Proposed[], compactedTo: number | undefined): number | null {
  const point = Math.max(proposed.at(-1)?.sequence ?? -1, (compactedTo ?? 0) - 1);
  return point < 0 ? null : point;
}

/**
 * Returns the sequences of the entries that can be undone: the last acceptance, and changes of app data. A data change in the chat's own
 * version can't be undone after that version was accepted or discarded, unless the data was moved to a backup.
 */
export function undoables(messages: readonly ChatMessage[]): ReadonlySet<number> {
  const last = messages.findLast((entry) => entry.type === "merge" && !entry.entries);
  const accepted = last?.type === "merge" && !last.undone ? last : undefined;
  const found = new Set(accepted && [accepted.sequence]);
  const settled = messages.findLast((entry) => entry.type === "revert" || entry === accepted)?.sequence ?? -1;
  for (const entry of messages)
    if (entry.type === "merge" && entry.entries) {
      const isOver = entry.entries.ofChat && !entry.entries.setAside && entry.sequence < settled;
      if (!isOver) found.add(entry.sequence);
    }
  return found;
}

/** Returns the texts for a chat entry about changed app data; null if the entry accepted code. */
export function dataChangeTexts({ entries, undone }: Extract<ChatMessage, { type: "merge" }>) {
  if (!entries) return null;
  const back = { label: "Bring them back", question: "Bring these entries back?", done: "These entries are back" };
  if (entries.setAside) return { told: `Other entries of “${entries.title}” are set aside`, ...back };
  return undone
    ? { told: "Velmo’s changes to entries are undone", ...back }
    : { told: "Velmo changed entries", label: "Undo", question: "Undo what Velmo changed?", done: "Velmo’s changes are undone" };
}

export type Discardable = { from: number; through: number; titles: string[] };
/** Returns what can be discarded from each answer on, by the sequence of the entry that shows the Discard button. */
export function discardables(messages: readonly ChatMessage[], proposed: readonly Proposed[]): Map<number, Discardable> {
  const waiting = new Set(proposed.map(({ sequence }) => sequence));
  const found = new Map<number, Discardable>();
  let anchor: number | null = null;
  /** The turn has an answer. Then its changes are discarded at the last answer. */
  let answered = false;
  let open: Discardable | null = null;
  let stored: number | null = null;
  const anchorAt = (sequence: number) => {
    anchor = sequence;
    if (!open) return;
    if (stored !== null) found.delete(stored);
    found.set(sequence, open);
    stored = sequence;
  };
  for (const entry of messages) {
    const titles = entry.type === "changes" ? (entry.createdBrimlos ?? []).map(({ title }) => title) : [];
    if (entry.author.type === "user" && (entry.type === "message" || entry.type === "changes")) {
      anchor = stored = open = null;
      answered = false;
      if (entry.type === "changes" && waiting.has(entry.sequence)) {
        found.set(entry.sequence, { from: entry.sequence, through: entry.sequence, titles });
      }
    } else if (entry.type === "changes" && waiting.has(entry.sequence)) {
      open ??= { from: entry.sequence, through: entry.sequence, titles: [] };
      open.through = entry.sequence;
      open.titles.push(...titles);
      if (anchor !== null) anchorAt(anchor);
    } else if (entry.type === "message") {
      answered = true;
      anchorAt(entry.sequence);
    } else if (!answered && (entry.type === "useBrimlo" || (entry.type === "action" && entry.actionLog.type === "observation")))
      anchorAt(entry.sequence);
  }
  return found;
}

const quoted = (titles: readonly string[]) => titles.map((title) => `“${title}”`).join(", ");
export const deletesApps = (titles: readonly string[]) =>
  titles.length ? ` (deletes app${titles.length > 1 ? "s" : ""} ${quoted(titles)})` : "";
export const createdApps = (titles: readonly string[]) => `created app${titles.length > 1 ? "s" : ""} ${quoted(titles)}`;
