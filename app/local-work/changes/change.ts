/** Content of a path: a text, or a mark that identifies anything else, such as an image, a link or a secret. */
export type Content = string | { readonly mark: string };

/** Content of a path before a task first changed it, and as the task left it. Null means that nothing was there. Immutable. */
export type Change = {
  readonly before: Content | null;
  readonly after: Content | null;
  /** File permissions before the task, and as the task left them. Unset for links. */
  readonly mode?: number;
  readonly newMode?: number;
  /** The path from which the file was moved here. */
  readonly from?: string;
  /** Identity on disk of the file that the task left here: see `identityOf`. */
  readonly file?: string;
  /** Another program or the person was active in the folder at the same time, so this may not be the task's change. */
  readonly shared?: boolean;
  /**
   * Changed after the task's turn, by a program that the task had left running. Unless `shared` is set, the task had changed the file
   * before.
   */
  readonly whileRunning?: boolean;
  /** The person may have saved this version, though it counts as the task's. It is stored before it is overwritten. */
  readonly doubtful?: boolean;
  /** The trash contains another text that the file had while the task or its programs were running. It may be the person's. */
  readonly moreInTrash?: boolean;
  /** `before` was saved by the person between two changes of the task, and may include the first of them. */
  readonly savedBetween?: boolean;
  /** Git also brought other people's changes into this file. An undo would remove them. */
  readonly brought?: boolean;
  /** Git state before the change: see `GitStates`. */
  readonly stand?: string;
  /** Earlier contents that the task had written here and that disappeared. Git may bring them back with another branch. */
  readonly others?: readonly (Content | null)[];
  /** For undone changes: time of the undo. Changes that were undone together have the same time. */
  readonly undoneAt?: number;
  /** Id of another task that wrote the file later, or that may have made this change. */
  readonly by?: string;
  /** An undo preserved the version that the person had saved. */
  readonly kept?: boolean;
};

/** Whether the task changed the permissions of an existing file. */
export const hasNewMode = ({ before, after, mode, newMode }: Change): boolean =>
  before !== null && after !== null && mode !== undefined && newMode !== undefined && mode !== newMode;
/** Returns all contents that the path is known to have had. */
export const knownContents = ({ before, after, others = [] }: Pick<Change, "before" | "after" | "others">) => [
  before,
  after,
  ...others,
];

export type Mark = Exclude<Content, string>;
export const isMark = (content: Content | null): content is Mark => typeof content === "object" && content !== null;
export const isFolderMark = (content: Content | null): boolean => isMark(content) && content.mark.startsWith("folder ");
/** Returns the target of a symbolic link, or null for other contents. */
export const linkTarget = (content: Content | null): string | null =>
  isMark(content) && content.mark.startsWith("link ") ? content.mark.slice("link ".length) : null;
/** Whether this is a file that can be backed up only as a copy. */
export const isCopied = (content: Content | null): content is Mark => isMark(content) && content.mark.startsWith("file ");
/** Returns the identity of the file on disk, which doesn't depend on its name or content. */
export const fileIn = ({ mark }: Mark) => mark.split(" ", 3).join(" ");
export const sizeIn = ({ mark }: Mark) => Number(mark.split(" ")[3]);
export const sameContent = (a: Content | null, b: Content | null): boolean =>
  a === b || (isMark(a) && isMark(b) && a.mark === b.mark);
/** Whether a text contains Git's conflict markers. */
export const hasConflictMarkers = (content: Content | null): boolean =>
  typeof content === "string" && /^<{7} .*^={7}$.*^>{7} /ms.test(content);
/** Whether the file has its original content, name and permissions. */
export const isUnchanged = (change: Change): boolean =>
  sameContent(change.before, change.after) && change.from === undefined && !hasNewMode(change);
/**
 * Whether both contents are equal, or both are files of the same size and time. A restored copy is a new file on disk, but has the
 * original's time.
 */
export function isSameOrCopy(a: Content | null, b: Content | null): boolean {
  if (sameContent(a, b) || !isCopied(a) || !isCopied(b)) return sameContent(a, b);
  const [[, , , size, time], [, , , otherSize, otherTime]] = [a.mark.split(" "), b.mark.split(" ")];
  return size === otherSize && Math.round(Number(time)) === Math.round(Number(otherTime));
}

const sameWords = (a: Content | null, b: Content | null) =>
  typeof a === "string" && typeof b === "string" && a.replaceAll("\r\n", "\n") === b.replaceAll("\r\n", "\n");
/** Whether `now` is the content `then`, and not `other`. Ignores line endings, which Git may have converted. */
export const hasContent = (now: Content | null, then: Content | null, other: Content | null): boolean =>
  sameContent(now, then) || (!sameContent(now, other) && (isSameOrCopy(now, then) || sameWords(now, then)));

/** Returns a path as it is after a folder was moved. */
export function movedPath(path: string, { from, to }: { from: string; to: string }): string {
  if (path === from) return to;
  return path.startsWith(`${from}/`) ? to + path.slice(from.length) : path;
}
/** Whether one of the items in `there` has this name after folders were moved. */
export function isTakenAfter(steps: readonly { from: string; to: string }[], name: string, there: Pick<Set<string>, "has">) {
  const before = steps.reduceRight((path, { from, to }) => movedPath(path, { from: to, to: from }), name);
  return there.has(before) && steps.reduce(movedPath, before) === name;
}
