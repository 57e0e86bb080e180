/*
 * Tests how builds are placed among transcript turns, how a folder's build state follows bridge
 * events, and how sizes and durations read. The folder test replaces the desktop bridge with an
 * object that records the listeners, then calls them by hand in a chosen order. The other tests
 * call plain functions.
 */
import { expect, test, vi } from "vitest";
import type { BuildSnapshot } from "../../../bridge/records.ts";
import type { TimelineTurn } from "../timeline.ts";
import { formatBuildClock, formatBuildSize } from "./build-labels.ts";
import { type BuildBridge, createFolderBuild } from "./folder-build.ts";
import { placeBuilds } from "./place-builds.ts";

const turn = (key: string, ...times: (number | undefined)[]): TimelineTurn => ({
  key,
  blocks: times.map((at, index) => ({ kind: "text", id: `${key}${index}`, text: "", ...(at !== undefined && { at }) })),
});

test("a build is placed in the transcript by its start time, builds of other tasks are left out", () => {
  const turns = [turn("a", 10, undefined, 20, 30), turn("b", 50, 60), turn("c", 90)];
  const placed = placeBuilds(turns, [9, 20, 45, 70, 71]);
  const order = placed.map(({ blocks }) => blocks.map(({ id }) => id.replace("build:", "")).join(" "));
  // The first turn begins at 10, so build 9 is dropped. Build 20 goes after the block of the same
  // time and before the one at 30. Build 45 comes before the next turn begins at 50, so it closes
  // the first turn.
  expect(order).toEqual(["a0 a1 a2 20 a3 45", "b0 b1 70 71", "c0"]);
  expect(placed[2]).toBe(turns[2]);
  // A change in the last turn must not recreate earlier turns, or React would render them again.
  expect(placeBuilds([...turns.slice(0, 2), turn("c", 90, 95)], [9, 20, 45, 70, 71])[1]).toBe(placed[1]);
});

test("a page shows the builds of its folder and of projects inside it, each with its own log lines", async () => {
  vi.stubGlobal("navigator", { platform: "Linux" });
  const told: Record<string, (payload: unknown) => void> = {};
  const on = (name: string) => (listener: (payload: unknown) => void) => {
    told[name] = listener;
    return () => delete told[name];
  };
  const running = (dir: string, startedAt: number): BuildSnapshot => ({ dir, status: "building", startedAt });
  const bridge = {
    status: async () => ({ ok: true, snapshot: { ...running("/work/tides", 1), logs: ["earlier"] } }),
    // The `failed` event below makes the state read the targets again; this refusal leaves them
    // unchanged.
    targets: async () => ({ ok: false, error: "Not now." }),
    onState: on("state"),
    onLog: on("log"),
    onToolchains: on("toolchains"),
  };
  const build = createFolderBuild("/work/tides/", bridge as unknown as BuildBridge);
  build.follow();
  await expect.poll(() => build.get().logs).toEqual(["earlier"]);
  // After a remount during a build, the log lines are still there.
  told.state!(running("/work/tides", 1));
  told.log!({ dir: "/work/tides", lines: ["now"] });
  // The path starts with the same text but names a different folder, so these lines must not
  // appear.
  told.log!({ dir: "/work/tides-2", lines: ["another folder's"] });
  expect(build.get().logs).toEqual(["earlier", "now"]);

  told.state!(running("/work/tides-2", 2));
  // Starts later than build 1, so it becomes the current build and empties the log. Lines of the
  // parent folder are ignored from here on.
  told.state!(running("/work/tides/app", 3));
  told.log!({ dir: "/work/tides", lines: ["of the one before"] });
  told.log!({ dir: "/work/tides/app", lines: ["new"] });
  // Replaces the entry of build 1: no start time is added, and build 3 stays current with its log.
  told.state!({ ...running("/work/tides", 1), status: "failed" });
  expect(build.get()).toMatchObject({ starts: [1, 3], logs: ["new"], snapshot: { dir: "/work/tides/app", startedAt: 3 } });
});

test("sizes and durations are formatted", () => {
  expect([undefined, 400, 999_999, 12_345_678].map(formatBuildSize)).toEqual(["", "1 KB", "1000 KB", "12.3 MB"]);
  expect([-5, 65_000, 3_725_000].map(formatBuildClock)).toEqual(["0:00", "1:05", "1:02:05"]);
});
