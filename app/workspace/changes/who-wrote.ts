/** Tells commands from other programs by how much each of them wrote while files changed. */
import { areNested } from "../files/place.ts";

export const PAGE = 4096;
/** The disk's clock is a little behind. */
export const TICK_MS = 5;
/** Programs write large files in pieces, and only the last of them falls into the time of the change. */
const PIECE = 16;

export type Look = { from: number; to: number };
/**
 * What a program wrote, the session whose command it belongs to, if it is the agent's, and the folder that it works in. `savesOnly`: it
 * may put a new file there, and changes none.
 */
export type Share = { session: string | undefined; folder: string; pages: number; savesOnly: boolean };
/**
 * What was written between two looks, each of which takes a moment. `cutOff`: sessions of which more was written, as a command ended.
 * `isLate`: some of it is counted only by the next look, as a program was just ending.
 */
export type Count = {
  after: Look;
  by: Look;
  written: readonly Share[];
  cutOff: ReadonlySet<string | undefined>;
  isLate: boolean;
};
/**
 * A file that was written, and how much of it was written at least. `from`: what is written twice within a while is counted once only,
 * and that may have been as early as then.
 */
export type Written = { from: number; at: number; least: number; isNew: boolean };
/** "either": both wrote then, and it may have been this file or another one. */
export type Writer = "command" | "other" | "either";
/** Whose work is looked for. `rivals`: other sessions whose commands were at work in that folder, too. */
export type Asked = { session: string; dir: string; rivals: readonly string[] };

/** Whether a session's commands wrote each of the files, or null where that isn't known (yet). */
export function writersOf(files: readonly Written[], counts: readonly Count[], asked: Asked): (Writer | null)[] {
  return files.map((file) => {
    const near = countsNear(file, counts);
    return near.length > 0 ? writerOf(file, pagesIn(near, file, asked)) : null;
  });
}

/** What is written during a look may be counted by it or only by the next one. */
function countsNear({ from, at }: Written, counts: readonly Count[]): readonly Count[] {
  const first = counts.findIndex(({ by }) => from <= by.to);
  const last = counts.findIndex(({ by, after, isLate }) => at < (isLate ? after.from : by.from) - TICK_MS);
  return first < 0 || at < counts[first]!.after.from - TICK_MS ? [] : counts.slice(first, last + 1);
}

function writerOf({ least }: Written, { own, others }: ReturnType<typeof pagesIn>): Writer {
  // Linux may have counted it already when something was written there before.
  if (least === 0) return "either";
  if (own === 0 || others === 0) return own === 0 ? "other" : "command";
  const enough = Math.min(pagesOf(least), PIECE);
  if (own < enough === others < enough) return "either";
  return own < enough ? "other" : "command";
}

const UNKNOWN = Number.POSITIVE_INFINITY;
const pagesOf = (bytes: number) => Math.ceil(bytes / PAGE);

function pagesIn(counts: readonly Count[], { isNew }: Written, { session, dir, rivals }: Asked): { own: number; others: number } {
  let [own, others] = [0, 0];
  for (const { written, cutOff } of counts) {
    // Of a command that began or ended meanwhile, nobody tells how much it wrote.
    const isUnknown = (one: string) => cutOff.has(one) || !written.some((share) => share.session === one);
    if (isUnknown(session)) own = UNKNOWN;
    if (rivals.some(isUnknown)) others = UNKNOWN;
    for (const share of written) {
      if (share.session === session) own += share.pages;
      else if (areNested(share.folder, dir) && (isNew || !share.savesOnly)) others += share.pages;
    }
  }
  return { own, others };
}
