/** What a path holds: a text, or a mark that tells anything else from what may take its place: a picture, a link, a secret. */
export type Content = string | { readonly mark: string };

/**
 * What stood at a path before a task first changed it, and what the task left there; null for nothing. Never changed in place.
 */
export type Change = {
  readonly before: Content | null;
  readonly after: Content | null;
  /** The permissions of the file before, and of what the task left there. Links have none of their own. */
  readonly mode?: number;
  readonly newMode?: number;
  /** What is here now was moved from that path. */
  readonly from?: string;
  /** Which file on the disk it is that the task left here. */
  readonly file?: string;
  /** Something else was at work in the folder at that moment: it may be somebody else's change. */
  readonly shared?: boolean;
  /**
   * It changed after a turn of the task, while a program that this had left still ran. Unless it is `shared`, the task had changed the
   * file before.
   */
  readonly whileRunning?: boolean;
  /** A person may have saved it, though it counts as the task's: it is kept when that is written over. */
  readonly doubtful?: boolean;
  /** A text that it held while the task or its programs worked is in the trash, and may be the person's. */
  readonly moreInTrash?: boolean;
  /** `before` is what somebody else saved between two changes of the task, and may hold the first of them. */
  readonly savedBetween?: boolean;
  /** Git brought changes of others into it, too: an undo would take them out. */
  readonly brought?: boolean;
  /** How Git stood in the folder before it. */
  readonly stand?: string;
  /** Other texts that the task had written here before, and that went away again: Git may bring them back with another branch. */
  readonly others?: readonly (Content | null)[];
  /** Of what was put back: when that was, the same for all that was put back at once. */
  readonly undoneAt?: number;
  /** The other task that wrote the file after this one, or that may have been the one that did. */
  readonly by?: string;
  /** An undo left it as somebody had saved it. */
  readonly kept?: boolean;
};

/** The file was there all along, and the task gave it other permissions. */
export const hasNewMode = ({ before, after, mode, newMode }: Change): boolean =>
  before !== null && after !== null && mode !== undefined && newMode !== undefined && mode !== newMode;
/** All that is known to have lain at its path. */
export const contentsIn = ({ before, after, others = [] }: Pick<Change, "before" | "after" | "others">) => [
  before,
  after,
  ...others,
];

export type Mark = Exclude<Content, string>;
export const isMark = (content: Content | null): content is Mark => typeof content === "object" && content !== null;
export const isFolderMark = (content: Content | null): boolean => isMark(content) && content.mark.startsWith("folder ");
/** Where a link leads; null for anything else. */
export const linkTarget = (content: Content | null): string | null =>
  isMark(content) && content.mark.startsWith("link ") ? content.mark.slice("link ".length) : null;
/** Something of which only a copy of the whole file could be kept. */
export const isCopied = (content: Content | null): content is Mark => isMark(content) && content.mark.startsWith("file ");
/** Which file on the disk it is, whatever its name and whatever was written into it since. */
export const fileIn = ({ mark }: Mark) => mark.split(" ", 3).join(" ");
export const sizeIn = ({ mark }: Mark) => Number(mark.split(" ")[3]);
export const sameContent = (a: Content | null, b: Content | null): boolean =>
  a === b || (isMark(a) && isMark(b) && a.mark === b.mark);
/** Whether a text has the marks of a conflict, as an open merge of Git leaves it. */
export const isTorn = (content: Content | null): boolean =>
  typeof content === "string" && /^<{7} .*^={7}$.*^>{7} /ms.test(content);
/** The file is as it was before, under its own name. */
export const isNone = (change: Change): boolean =>
  sameContent(change.before, change.after) && change.from === undefined && !hasNewMode(change);
/** The same, or a copy that was put in its place: that has the size and the time of the other one. */
export function asGoodAs(a: Content | null, b: Content | null): boolean {
  if (sameContent(a, b) || !isCopied(a) || !isCopied(b)) return sameContent(a, b);
  const [[, , , size, time], [, , , otherSize, otherTime]] = [a.mark.split(" "), b.mark.split(" ")];
  return size === otherSize && Math.round(Number(time)) === Math.round(Number(otherTime));
}

const sameWords = (a: Content | null, b: Content | null) =>
  typeof a === "string" && typeof b === "string" && a.replaceAll("\r\n", "\n") === b.replaceAll("\r\n", "\n");
/** Whether this is what a file held then, and not what it held at the other time. Git may have brought it with other line ends. */
export const holds = (now: Content | null, then: Content | null, other: Content | null): boolean =>
  sameContent(now, then) || (!sameContent(now, other) && (asGoodAs(now, then) || sameWords(now, then)));

/** Where a path lies after a folder was moved. */
export function movedPath(path: string, { from, to }: { from: string; to: string }): string {
  if (path === from) return to;
  return path.startsWith(`${from}/`) ? to + path.slice(from.length) : path;
}
/** Whether one of the things that were there has this name, once folders were moved. */
export function isTakenAfter(steps: readonly { from: string; to: string }[], name: string, there: Pick<Set<string>, "has">) {
  const before = steps.reduceRight((path, { from, to }) => movedPath(path, { from: to, to: from }), name);
  return there.has(before) && steps.reduce(movedPath, before) === name;
}
