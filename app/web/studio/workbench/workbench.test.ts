import { expect, test, vi } from "vitest";
import { readWorkbenchState, withoutTab } from "./workbench.ts";
import { readVideoLink } from "./workbench-video.tsx";

const canvas = (id: string) => ({ id, kind: "canvas" }) as const;
const fresh = { open: false, expanded: false, width: 560, tabs: [], activeId: null };

test.each([
  ["nothing", null, fresh],
  ["invalid JSON", "{", fresh],
  ["a value of another type", "7", fresh],
  [
    "invalid tabs and a width below the minimum",
    {
      open: true,
      width: 200,
      tabs: [
        null,
        canvas("a b"),
        canvas(""),
        canvas("x".repeat(65)),
        { id: "v", kind: "toString" },
        canvas("t-1"),
        canvas("t-2"),
      ],
      activeId: "v",
    },
    { ...fresh, open: true, tabs: [canvas("t-1"), canvas("t-2")], activeId: "t-1" },
  ],
])("restores the panel from %s", (_what, stored, expected) => {
  const value = typeof stored === "object" && stored ? JSON.stringify(stored) : stored;
  vi.stubGlobal("window", { localStorage: { getItem: () => value } });
  expect(readWorkbenchState()).toEqual(expected);
});

test.each([
  ["a", "a", "b"],
  ["b", "b", "c"],
  ["c", "c", "b"],
  ["a", "c", "c"],
])("after closing tab %s while %s is selected, %s is selected", (closed, activeId, next) => {
  const tabs = ["a", "b", "c"].map(canvas);
  expect(withoutTab({ ...fresh, tabs, activeId }, closed).activeId).toBe(next);
});

test.each([
  ["films.example/a/clip.WEBM?t=10", { video: "https://films.example/a/clip.WEBM?t=10", title: "clip.WEBM" }],
  ["http://films.example/My%20day.mp4", { video: "http://films.example/My%20day.mp4", title: "My day.mp4" }],
  ["https://films.example/100%.mov", { video: "https://films.example/100%.mov", title: "100%.mov" }],
  ["films.example/clips", { page: "https://films.example/clips" }],
  ["ftp://films.example/a.mp4", { error: "Only web links can be opened." }],
  ["two words", { error: "That is not a link." }],
])("parses the video link %s", (typed, found) => expect(readVideoLink(typed)).toEqual(found));
