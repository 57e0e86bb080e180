/** The person's decisions about a task's changes. No decision loses a content that may be the person's. */
import type { ChangeDecision, FileChange } from "../../bridge/records.ts";
import { comparePaths } from "../files/walk.ts";
import { type Change, type Content, isCopied, isFolderMark, isMark, type Mark } from "./change.ts";
import type { FolderChange } from "./compare.ts";
import { statesAt } from "./folder-snapshot.ts";
import {
  addDifferences,
  addFolderChange,
  addMovedFolder,
  type ChangesByPath,
  isFolderRow,
  lastUndone,
  listedPaths,
  type TaskChanges,
  withRenamedPaths,
} from "./task-changes.ts";

/** Changes that the person accepted at the same time. */
export type Accepted = { at: number; entries: ChangesByPath; folders: Map<string, FolderChange> };
/** An earlier content of a file that no undo leads back to. */
export type Dropped = {
  path: string;
  content: string | Mark;
  /** The content was there while a command was running, which replaced it. The person may have saved it. */
  meanwhile?: boolean;
};

/** Quota in characters for replaced contents of one file. Each counts as at most a tenth, so at least the ten latest are stored. */
const ROOM_MEANWHILE = 1_000_000;
const MAX_ROOM = ROOM_MEANWHILE / 10;

/** Accepts changes (`paths` null: all). The original contents stay stored. */
export function accept(changes: TaskChanges, paths: readonly string[] | null) {
  const { entries, folders } = changes;
  const accepted: Accepted = { at: Date.now(), entries: new Map(), folders: new Map() };
  for (const path of paths ? withRenamedPaths(entries, paths) : [...entries.keys()]) {
    accepted.entries.set(path, entries.get(path)!);
    entries.delete(path);
  }
  for (const path of paths ?? [...folders.keys()]) {
    if (folders.has(path)) accepted.folders.set(path, folders.get(path)!);
    folders.delete(path);
  }
  if (entries.size === 0) {
    changes.truncated = false;
    for (const [path, change] of folders) if (!isFolderRow(change)) folders.delete(path);
  }
  if (accepted.entries.size + accepted.folders.size > 0) changes.accepted.push(accepted);
}

/** Reverts the last acceptance. Its changes are to be reviewed again, merged with what the task has done to the same files since. */
export function takeBack(changes: TaskChanges) {
  const last = changes.accepted.pop();
  if (!last) return;
  const { entries, folders } = changes;
  changes.entries = new Map(last.entries);
  changes.folders = new Map(last.folders);
  const again = withRenamedPaths(
    entries,
    [...entries].flatMap(([path, { from = path }]) => (last.entries.has(path) || last.entries.has(from) ? [path] : [])),
  );
  for (const [path, change] of folders) addFolderChange(changes, path, change);
  for (const [path, change] of entries) {
    const { from, after, shared = false } = change;
    if (!again.has(path)) changes.entries.set(path, change);
    else if (isFolderMark(after)) addMovedFolder(changes, { from: from!, path, after: after!, shared });
  }
  const differences = [...entries].filter(([path, { after }]) => again.has(path) && !isFolderMark(after));
  addDifferences(
    changes,
    differences.map(([path, change]) => ({ path, since: 0, at: 0, ...change })),
  );
}

type Original = { path: string; content: Content | null; isDoubtful?: boolean };
/** Returns the contents that changes replaced, and those that they left, if these may be the person's. */
export const originalsIn = (list: ChangesByPath): Original[] =>
  [...list].flatMap(([path, { before, after, doubtful }]) => [
    { path, content: before },
    ...(doubtful ? [{ path, content: after, isDoubtful: true }] : []),
  ]);
const allOriginals = ({ entries, accepted, undone }: TaskChanges): Original[] => [
  ...[entries, ...accepted.map((decision) => decision.entries)].flatMap(originalsIn),
  // Undone changes are stored in reverse: `after` is the content before the task.
  ...[...undone].flatMap(([path, { before, after, doubtful }]) => [
    { path, content: after },
    ...(doubtful ? [{ path, content: before }] : []),
  ]),
];
const keyOf = (content: Content) => (isMark(content) ? `\0${content.mark}` : content);

/**
 * Runs an operation that alters a task's changes. Original contents that would be lost by it are stored in `dropped` until the task is
 * deleted.
 */
export async function withoutLoss<T>(
  changes: TaskChanges,
  work: () => T | Promise<T>,
  {
    isThere = () => false,
    isMeanwhile = () => false,
  }: { isThere?: (path: string, content: Content) => boolean; isMeanwhile?: (path: string) => boolean } = {},
): Promise<T> {
  const earlier = allOriginals(changes);
  const done = await work();
  const known = new Set(allOriginals(changes).flatMap(({ content }) => (content === null ? [] : keyOf(content))));
  for (const { content } of changes.dropped) known.add(keyOf(content));
  for (const { path, content, isDoubtful = false } of earlier) {
    const isWorth = typeof content === "string" ? content !== "" : isCopied(content);
    if (content === null || !isWorth || known.has(keyOf(content)) || isThere(path, content)) continue;
    known.add(keyOf(content));
    const item = { path, content: content as Dropped["content"] };
    if (isDoubtful && isMeanwhile(path)) keepMeanwhile(changes, item);
    else changes.dropped.push(item);
  }
  return done;
}

function keepMeanwhile(changes: TaskChanges, { path, content }: Dropped) {
  changes.dropped.push({ path, content, meanwhile: true });
  const alike = changes.dropped.filter((item) => item.meanwhile && item.path === path);
  let room = ROOM_MEANWHILE;
  const tooMany = alike.reverse().filter((item) => {
    room -= typeof item.content === "string" ? Math.min(item.content.length, MAX_ROOM) : MAX_ROOM;
    return room < 0;
  });
  if (tooMany.length > 0) changes.dropped = changes.dropped.filter((item) => !tooMany.includes(item));
}

/** Stores a text that was replaced after the task's turn, unless the task wrote it or the new text only appends to it. */
export function keepReplaced(changes: TaskChanges, { path, before, after }: { path: string } & Pick<Change, "before" | "after">) {
  const entry = changes.entries.get(path);
  if (!entry || typeof before !== "string" || before === "" || entry.before === before) return;
  const isOwn = !entry.shared && !entry.doubtful && entry.after === before;
  const hasGrown = typeof after === "string" && after.startsWith(before);
  const isKept = changes.dropped.some((item) => item.path === path && item.content === before);
  if (!isOwn && !hasGrown && !isKept) keepMeanwhile(changes, { path, content: before });
}

/** Attributes later edits of these files to the task: the person agreed to undo these, too. */
export async function attributeLaterEdits({ dir, entries }: TaskChanges, paths: readonly string[]) {
  for (const [path, { content, mode }] of await statesAt(dir, paths)) {
    const change = entries.get(path);
    if (change && (content !== null || change.brought)) entries.set(path, { ...change, after: content, newMode: mode });
  }
}

/** Returns the person's decisions, latest first. */
export function decisionsOf({ undone, accepted }: Pick<TaskChanges, "undone" | "accepted">): ChangeDecision[] {
  const found: ChangeDecision[] = accepted.map(({ at, entries, folders }) => ({
    kind: "accepted",
    at,
    files: [
      ...filesOf(entries, ({ before, after }) => (before === null ? "added" : after === null ? "deleted" : "modified")),
      ...[...folders]
        .filter(([path, change]) => isFolderRow(change) && !entries.has(path))
        .map(([path, { newMode }]) => ({ path, status: newMode === undefined ? ("deleted" as const) : ("modified" as const) })),
    ],
  }));
  for (let left = undone; left.size > 0; ) {
    const last = lastUndone(left);
    const at = Math.max(...[...last.values()].map(({ undoneAt = 0 }) => undoneAt));
    // Undone changes are stored in reverse: `before` is the task's work.
    const files = filesOf(last, ({ before, after }) => (after === null ? "added" : before === null ? "deleted" : "modified"));
    found.push({ kind: "undone", at, files });
    left = new Map([...left].filter(([path]) => !last.has(path)));
  }
  return found.filter(({ files }) => files.length > 0).sort((a, b) => b.at - a.at);
}

function filesOf(changes: ChangesByPath, statusOf: (change: Change) => FileChange["status"]): ChangeDecision["files"] {
  const isTold = (path: string) => Number(changes.get(path)!.moreInTrash ?? false);
  const rows = listedPaths(changes).sort((a, b) => isTold(b) - isTold(a) || comparePaths(a, b));
  return rows.map((path) => {
    const change = changes.get(path)!;
    const status = change.from === undefined ? statusOf(change) : "modified";
    const { savedBetween, moreInTrash } = change;
    const told = {
      ...(savedBetween && { savedBetween }),
      ...(moreInTrash && { moreInTrash }),
    };
    return { path, status, ...told };
  });
}
