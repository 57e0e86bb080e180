/** Tells commands from other programs by how much each of them wrote while files changed. */
import { areNested } from "../files/place.ts";

export const PAGE = 4096;
/** The disk's clock is a little behind. */
export const TICK_MS = 5;
/** Programs write large files in pieces, and only the last of them falls into the time of the change. */
const PIECE = 16;

export type Look = { from: number; to: number };
/** What a program wrote, the session whose command it belongs to, if it is the agent's, and the folder that it works in. */
export type Share = { session: string | undefined; folder: string; pages: number };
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
/** A file that was written, of what kind it is, and how much of it was written at least. `isNew`: its folder was written, too. */
export type Written = { at: number; kind: string; least: number; isNew: boolean };
/** "either": both wrote then, and it may have been this file or another one. */
export type Writer = "command" | "other" | "either";

/** Whether a session's commands wrote each of all the files that were written in a folder, or null where that isn't known (yet). */
export function writersOf(files: readonly Written[], counts: readonly Count[], session: string, dir: string): (Writer | null)[] {
  const near = files.map((file) => countsNear(file, counts));
  const pages = near.map((around) => pagesIn(around, session, dir));
  const writers = files.map((file, index) => (near[index]!.length > 0 ? writerOf(file, pages[index]!) : null));
  const kinds = new Set(files.flatMap(({ kind }, index) => (writers[index] === "command" ? [kind] : [])));
  return writers.map((writer, index) => {
    if (writer !== "either" || !kinds.has(files[index]!.kind)) return writer;
    // More of what the command surely did: it wrote just as much as changed there.
    const [from, to] = [near[index]![0]!.after.from - TICK_MS, near[index]!.at(-1)!.by.to];
    const all = files.filter(({ at }) => from <= at && at <= to);
    const least = all.reduce((sum, file) => sum + pagesOf(file.least) + (file.isNew ? 1 : 0), 0);
    const { own } = pages[index]!;
    return least <= own && own <= least + all.length ? "command" : "either";
  });
}

/** What is written during a look may be counted by it or only by the next one. */
function countsNear({ at }: Written, counts: readonly Count[]): readonly Count[] {
  const first = counts.findIndex(({ by }) => at <= by.to);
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

const pagesOf = (bytes: number) => Math.ceil(bytes / PAGE);

function pagesIn(counts: readonly Count[], session: string, dir: string): { own: number; others: number } {
  let [own, others] = [0, 0];
  for (const { written, cutOff } of counts) {
    // Of a command that began or ended meanwhile, nobody tells how much it wrote.
    if (cutOff.has(session) || !written.some((share) => share.session === session)) own = Number.POSITIVE_INFINITY;
    for (const share of written) {
      if (share.session === session) own += share.pages;
      else if (areNested(share.folder, dir)) others += share.pages;
    }
  }
  return { own, others };
}
