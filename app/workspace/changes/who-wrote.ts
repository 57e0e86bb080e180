/** Tells commands from other programs by how much each of them wrote while files changed. */
import { areNested } from "../files/place.ts";

export const PAGE = 4096;
/** The disk's clock is a little behind. */
export const TICK_MS = 5;
/** Programs write large files in pieces, and only the last of them falls into the time of the change. */
const PIECE = 16;
/** What one program does again and again follows this soon. */
export const AGAIN_MS = 1_000;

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
/** A file that was written, how much of it at least, and of what kind it is. */
export type Written = { at: number; least: number; kind: string };
/** "either": both wrote then, and it may have been this file or another one. */
export type Writer = "command" | "other" | "either";

/** Whether a session's commands wrote these files of a folder, or null where that isn't known (yet). */
export function writersOf(files: readonly Written[], counts: readonly Count[], session: string, dir: string): (Writer | null)[] {
  const near = files.map((file) => countsNear(file, counts));
  const judge = (group: readonly number[]) =>
    whoWrote(
      group.map((index) => files[index]!),
      new Set(group.flatMap((index) => near[index]!)),
      session,
      dir,
    );
  const writers = files.map((_, index) => (near[index]!.length > 0 ? judge([index]) : null));
  // Files of one kind that change soon after each other are one program's work, and take more room than one of them.
  for (const all of groupsOf(files)) {
    const group = all.filter((index) => writers[index] !== "other");
    if (group.some((index) => writers[index] === "either") && judge(group) === "command")
      for (const index of group) writers[index] = "command";
  }
  return writers;
}

/** What is written during a look may be counted by it or only by the next one. */
function countsNear({ at }: Written, counts: readonly Count[]): Count[] {
  const first = counts.findIndex(({ by }) => at <= by.to);
  const last = counts.findIndex(({ by, after, isLate }) => at < (isLate ? after.from : by.from) - TICK_MS);
  return first < 0 || at < counts[first]!.after.from - TICK_MS ? [] : counts.slice(first, last + 1);
}

function groupsOf(files: readonly Written[]): number[][] {
  const groups: number[][] = [];
  const latest = new Map<string, number[]>();
  for (const index of [...files.keys()].sort((a, b) => files[a]!.at - files[b]!.at)) {
    const { at, kind } = files[index]!;
    const group = latest.get(kind);
    if (group && at - files[group.at(-1)!]!.at <= AGAIN_MS) group.push(index);
    else {
      latest.set(kind, [index]);
      groups.push(latest.get(kind)!);
    }
  }
  return groups;
}

function whoWrote(files: readonly Written[], counts: Iterable<Count>, session: string, dir: string): Writer {
  let [own, others] = [0, 0];
  for (const { written, cutOff } of counts) {
    // Of a command that began or ended meanwhile, nobody tells how much it wrote.
    if (cutOff.has(session) || !written.some((share) => share.session === session)) own = Number.POSITIVE_INFINITY;
    for (const share of written) {
      if (share.session === session) own += share.pages;
      else if (areNested(share.folder, dir)) others += share.pages;
    }
  }
  const enough = files.reduce((all, { least }) => all + Math.min(Math.ceil(least / PAGE), PIECE), 0);
  // Linux may have counted it already when something was written there before.
  if (enough === 0) return "either";
  if (own === 0 || others === 0) return own === 0 ? "other" : "command";
  if (own >= enough === others >= enough) return "either";
  return own >= enough ? "command" : "other";
}
