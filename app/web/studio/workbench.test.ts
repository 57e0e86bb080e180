/*
 * Checks how the panel's state is read back from damaged or absent storage, and which tab comes to
 * the front after one is closed.
 */
import { expect, test, vi } from "vitest";
import { readWorkbenchState, withoutTab } from "./workbench.ts";

const canvas = (id: string) => ({ id, kind: "canvas" }) as const;
const fresh = { open: false, expanded: false, width: 560, tabs: [], activeId: null };

// In the last case only t-1 and t-2 survive. The active id "v" belongs to a dropped tab, so the
// first survivor takes over, and the width 200 becomes 560.
test.each([
  ["nothing", null, fresh],
  ["no JSON", "{", fresh],
  ["another kind of value", "7", fresh],
  [
    "damaged tabs and a width that nobody could set",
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
])("the panel is put back from %s", (_what, stored, expected) => {
  // Strings and null pass unchanged, so "{" arrives as broken JSON.
  const value = typeof stored === "object" && stored ? JSON.stringify(stored) : stored;
  vi.stubGlobal("window", { localStorage: { getItem: () => value } });
  expect(readWorkbenchState()).toEqual(expected);
});

// Closing the front tab selects its right neighbour, or the left one at the end.
test.each([
  ["a", "a", "b"],
  ["b", "b", "c"],
  ["c", "c", "b"],
  ["a", "c", "c"],
])("after tab %s is closed while %s is in front, %s is", (closed, activeId, next) => {
  const tabs = ["a", "b", "c"].map(canvas);
  expect(withoutTab({ ...fresh, tabs, activeId }, closed).activeId).toBe(next);
});
