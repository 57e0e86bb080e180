import type { TimelineBlock, TimelineTurn } from "../timeline.ts";

/** Cache: a turn with builds stays the same object until its builds change, so that React doesn't render it again. */
const known = new WeakMap<TimelineTurn, { starts: string; turn: TimelineTurn }>();

/**
 * Inserts a block for each build into the turns, ordered by start time. Builds older than the first turn belong to another task and are
 * left out.
 */
export function placeBuilds(turns: readonly TimelineTurn[], starts: readonly number[]): readonly TimelineTurn[] {
  const beginOf = ({ blocks }: TimelineTurn) => blocks.find(({ at }) => at !== undefined)?.at;
  const begin = turns.map(beginOf).find((at) => at !== undefined);
  const places = new Map<TimelineTurn, number[]>();
  for (const start of starts) {
    if (begin !== undefined && start < begin) continue;
    const turn = turns.findLast((item) => (beginOf(item) ?? Number.POSITIVE_INFINITY) <= start) ?? turns[0];
    if (turn) places.set(turn, [...(places.get(turn) ?? []), start]);
  }
  if (!places.size) return turns;
  return turns.map((turn) => {
    const own = places.get(turn);
    if (!own) return turn;
    const before = known.get(turn);
    if (before?.starts === own.join()) return before.turn;
    const placed = { ...turn, blocks: own.reduce(withBuild, turn.blocks) };
    known.set(turn, { starts: own.join(), turn: placed });
    return placed;
  });
}

/** Start time of the last build in the transcript. */
export const lastBuildIn = (turns: readonly TimelineTurn[]) =>
  turns.findLast(({ blocks }) => blocks.some(isBuild))?.blocks.findLast(isBuild)?.at;
const isBuild = ({ kind }: TimelineBlock) => kind === "build";

function withBuild(blocks: TimelineTurn["blocks"], at: number): TimelineTurn["blocks"] {
  const later = blocks.findIndex((block) => block.at !== undefined && block.at > at);
  const place = later < 0 ? blocks.length : later;
  return [...blocks.slice(0, place), { kind: "build", id: `build:${at}`, at }, ...blocks.slice(place)];
}
