/*
 * Tests the logic beneath the side panel without rendering it: restoring and storing the state,
 * choosing the next tab after a close, and sorting typed video links. The storage tests replace
 * the global `window` with small fakes, so the stubbed window decides which storage the functions
 * see.
 */
import { expect, test, vi } from "vitest";
import { readWorkbenchState, storeWorkbenchState, withoutTab, withTab } from "./workbench.ts";
import { readVideoLink } from "./workbench-video.tsx";

const canvas = (id: string) => ({ id, kind: "canvas" }) as const;
/**
 * The state expected when nothing usable is stored. Its width repeats `PANEL_DEFAULT_WIDTH` and
 * must change with it.
 */
const fresh = { open: false, expanded: false, width: 560, tabs: [], activeId: null };

// In the last case, ids with a space, without characters or with 65 characters fail the id
// pattern, and "toString" isn't a listed kind. The selected "v" is dropped with its tab, so the
// first remaining one, "t-1", is selected. The width of 200 is below 360 and becomes 560.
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
  // Objects are encoded as JSON, while strings are passed on raw so that broken JSON can be
  // tested. Null stands for a missing key.
  const value = typeof stored === "object" && stored ? JSON.stringify(stored) : stored;
  vi.stubGlobal("window", { localStorage: { getItem: () => value } });
  expect(readWorkbenchState()).toEqual(expected);
});

test("each window changes only its own tabs; after a restart, the first window has the tabs of all", () => {
  const storage = () => {
    const values = new Map<string, string>();
    return { getItem: (key: string) => values.get(key) ?? null, setItem: (key: string, value: string) => values.set(key, value) };
  };
  const localStorage = storage();
  /** Opens a window of the studio. Returns a function that loads its page, changes the panel and returns its tabs. */
  const openWindow = (isAdditionalWindow: boolean) => {
    // Windows share `localStorage`, but each has a `sessionStorage` of its own, as in a browser.
    const window = { localStorage, sessionStorage: storage(), velmoDesktop: { isAdditionalWindow } };
    // Each call acts like a reload: the state is read again from storage, not remembered from the
    // previous call.
    return (change = (state: ReturnType<typeof readWorkbenchState>) => state) => {
      vi.stubGlobal("window", window);
      const state = change(readWorkbenchState());
      storeWorkbenchState(state, null);
      return state.tabs.map(({ id }) => id).join("");
    };
  };
  const add =
    (...ids: string[]) =>
    (state: ReturnType<typeof readWorkbenchState>) =>
      ids.reduce((before, id) => withTab(before, canvas(id)), state);
  const first = openWindow(false);
  const second = openWindow(true);
  expect(first(add("a", "b", "c"))).toBe("abc");
  expect(second()).toBe("");
  expect(second(add("d", "e", "f"))).toBe("def");
  // The shared list goes from "abcdef" to "acdef" here, and to "acef" once the second window
  // closes "d". Each window replaces its own tabs and keeps the others.
  expect(first((state) => withoutTab(state, "b"))).toBe("ac");
  expect(second((state) => withoutTab(state, "d"))).toBe("ef");
  expect(openWindow(false)()).toBe("acef");
  // "c" was the last tab added in the first window. An additional window leaves the shared
  // selection and open flag alone.
  expect(readWorkbenchState()).toMatchObject({ open: true, activeId: "c" });
});

// Closing "b" leaves "a" and "c", and the old index 1 now holds "c". Closing "c" leaves nothing at
// index 2, so index 1, "b", is taken. Closing an unselected tab keeps the selection.
test.each([
  ["a", "a", "b"],
  ["b", "b", "c"],
  ["c", "c", "b"],
  ["a", "c", "c"],
])("after closing tab %s while %s is selected, %s is selected", (closed, activeId, next) => {
  const tabs = ["a", "b", "c"].map(canvas);
  expect(withoutTab({ ...fresh, tabs, activeId }, closed).activeId).toBe(next);
});

// The cases cover an extension in capitals with a query, an encoded name, a name that can't be
// decoded, and an unencrypted video, which becomes a page. "two words" fails because a host can't
// contain a space.
test.each([
  ["films.example/a/clip.WEBM?t=10", { video: "https://films.example/a/clip.WEBM?t=10", title: "clip.WEBM" }],
  ["https://films.example/My%20day.mp4", { video: "https://films.example/My%20day.mp4", title: "My day.mp4" }],
  ["http://films.example/a.mp4", { page: "http://films.example/a.mp4" }],
  ["https://films.example/100%.mov", { video: "https://films.example/100%.mov", title: "100%.mov" }],
  ["films.example/clips", { page: "https://films.example/clips" }],
  ["ftp://films.example/a.mp4", { error: "Only web links can be opened." }],
  ["two words", { error: "That is not a link." }],
])("parses the video link %s", (typed, found) => expect(readVideoLink(typed)).toEqual(found));
