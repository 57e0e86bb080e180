import { expect, test } from "vitest";
import type { TimelineTurn } from "../timeline.ts";
import { formatBuildClock, formatBuildSize } from "./build-words.ts";
import { placeBuilds } from "./place-builds.ts";

const turn = (key: string, ...times: (number | undefined)[]): TimelineTurn => ({
  key,
  blocks: times.map((at, index) => ({ kind: "text", id: `${key}${index}`, text: "", ...(at !== undefined && { at }) })),
});

test("a build stands where the chat was when it began, and another task's nowhere", () => {
  const turns = [turn("a", 10, undefined, 20, 30), turn("b", 50, 60), turn("c", 90)];
  const placed = placeBuilds(turns, [9, 20, 45, 70, 71]);
  const order = placed.map(({ blocks }) => blocks.map(({ id }) => id.replace("build:", "")).join(" "));
  expect(order).toEqual(["a0 a1 a2 20 a3 45", "b0 b1 70 71", "c0"]);
  expect(placed[2]).toBe(turns[2]);
  // A word that streams into the last turn draws no earlier one anew.
  expect(placeBuilds([...turns.slice(0, 2), turn("c", 90, 95)], [9, 20, 45, 70, 71])[1]).toBe(placed[1]);
});

test("sizes and times are told as people say them", () => {
  expect([undefined, 400, 999_999, 12_345_678].map(formatBuildSize)).toEqual(["", "1 KB", "1000 KB", "12.3 MB"]);
  expect([-5, 65_000, 3_725_000].map(formatBuildClock)).toEqual(["0:00", "1:05", "1:02:05"]);
});
