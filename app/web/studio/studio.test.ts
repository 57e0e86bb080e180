/*
 * Tests the studio's logic without a browser or a rendered page. A Map behind a fake
 * window.localStorage holds the stored data, and tests write to it directly to simulate damaged
 * data or another window. It is emptied before each test, so stored values don't leak from one to
 * the next. Tables of cases compare a computed value with a literal one, while the longer tests go
 * through several steps whose order matters.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { BrimloSummary, ChatSearchHit } from "../../../server-api/index.ts";
import { formatCredits } from "../billing/plan.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import { clampChatWidth, clampSidebarWidth, defaultChatWidth } from "../foundation/layout-sizes.ts";
import { isSendKeyEvent, PREFERENCES_KEY, readPreferences } from "../foundation/look/preferences.ts";
import { agentDisplayName, loadSelectedAgentId, saveSelectedAgentId } from "../foundation/selected-model.ts";
import { Settings } from "../ui/index.ts";
import { runDuration } from "./agent-runs.ts";
import { fuzzyScore, splitHighlightMatches } from "./palette/fuzzy-match.ts";
import { paletteGroups } from "./palette/palette-items.ts";
import { createStudioProject, moveTaskToProject, readStudioProjects, STUDIO_PROJECTS_KEY } from "./projects.ts";
import { orderTasks } from "./sidebar/task-order.ts";
import { mergeTemplateItems } from "./templates.ts";
import { readWorkbenchState, WORKBENCH_KEY } from "./workbench/workbench.ts";
import {
  announceWorkspaceDeleted,
  announceWorkspaceTitle,
  applyWorkspaceEvents,
  beginList,
  onWorkspaceTitle,
} from "./workspace-events.ts";

const stored = new Map<string, string>();
/**
 * The answer to every media query of the fake window. The send-key cases set it to simulate a
 * touch screen.
 */
let touch = false;
beforeEach(() => {
  stored.clear();
  touch = false;
  // Stubbed before each test and not once, because the test of workspace events puts another
  // object in its place.
  vi.stubGlobal("window", {
    localStorage: {
      // Like the real storage, returns null and not undefined for a missing key.
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    },
    dispatchEvent: () => true,
    matchMedia: () => ({ matches: touch }),
  });
});

// The rows are computed while the module loads, before the fake window exists, so these functions
// must work without one. NaN is what the studio context passes when no width is stored, and it
// gives the default of 240.
test.each([
  [clampSidebarWidth(199.6), 200],
  [clampSidebarWidth(1000), 420],
  [clampSidebarWidth(Number.NaN), 240],
  [clampChatWidth(1000, 1000), 520],
  // The chat keeps its minimum width.
  [clampChatWidth(500, 700), 340],
  [defaultChatWidth(800), 340],
])("panel width %#", (width, expected) => expect(width).toBe(expected));

// The unit is chosen before rounding: 999,999 is still below a million, so it becomes 1000K and
// not 1M. Amounts below 10,000 are written in full, with the separators of the machine's locale.
// Negative amounts show as 0.
test.each([
  [9_999, (9_999).toLocaleString()],
  [12_345, "12.3K"],
  [99_999, "100K"],
  [999_999, "1000K"],
  [1_250_000, "1.3M"],
  [2_000_000, "2M"],
  [-4, "0"],
])("%d credits are %s", (credits, text) => expect(formatCredits(credits)).toBe(text));

test("models have display names, and the stored model is selected while the server offers it", () => {
  // The type matters as well as the name: as an agent, "GPT-4o mini" gets a studio name, but as an
  // embedding model it keeps its own. An agent with an unknown name becomes plain "Velmo".
  const model = (name: string, type = "agent") => agentDisplayName({ id: "x", name, type });
  expect([model("GPT-4o mini"), model("Velmo Max"), model("Something new"), model("GPT-4o mini", "embedding")]).toEqual([
    "Velmo Fast",
    "Velmo Max",
    "Velmo",
    "GPT-4o mini",
  ]);
  const models = [{ id: "first" }, { id: "second" }];
  saveSelectedAgentId("second");
  // The stored id counts only if the given list contains it. Otherwise the first model is taken,
  // and an empty list gives null.
  expect([loadSelectedAgentId(models), loadSelectedAgentId([{ id: "first" }]), loadSelectedAgentId([])]).toEqual([
    "second",
    "first",
    null,
  ]);
  // Earlier versions stored this if the server had no models at the sign-up.
  saveSelectedAgentId("__brimlos_no_agent__");
  expect(loadSelectedAgentId(models)).toBe("first");
});

test("invalid stored preferences are replaced by defaults", () => {
  // Covers broken JSON, a root of the wrong type, and wrong values in single fields. The string
  // "true" isn't accepted as a boolean. A well-formed language tag isn't enough either: "pt-BR" is
  // replaced, while "ta-IN" below is kept.
  for (const damaged of ["{", "[]", "7", '{"sendKey":"ctrl","taskNotifications":"true","speechLanguage":"pt-BR"}']) {
    stored.set(PREFERENCES_KEY, damaged);
    expect(readPreferences()).toEqual({ sendKey: "enter", taskNotifications: false, speechLanguage: "" });
  }
  const chosen = { sendKey: "mod-enter", taskNotifications: true, speechLanguage: "ta-IN" };
  stored.set(PREFERENCES_KEY, JSON.stringify(chosen));
  expect(readPreferences()).toEqual(chosen);
});

const NO_KEYS = { key: "Enter", shiftKey: false, altKey: false, ctrlKey: false, metaKey: false };
// Shift prevents sending in both modes. A touch screen turns off sending by plain Enter, but not
// by Enter with Ctrl or Meta.
test.each([
  ["enter", {}, true],
  ["enter", { ctrlKey: true }, true],
  ["enter", { shiftKey: true }, false],
  ["enter", { touch: true }, false],
  ["mod-enter", {}, false],
  ["mod-enter", { metaKey: true }, true],
  ["mod-enter", { metaKey: true, touch: true }, true],
  ["mod-enter", { ctrlKey: true, shiftKey: true }, false],
] as const)("with %s, Enter with %o sends: %s", (sendKey, { ...keys }, sends) => {
  stored.set(PREFERENCES_KEY, JSON.stringify({ sendKey }));
  // `touch` in a row isn't part of a key event. It only switches the fake media query.
  touch = "touch" in keys;
  expect(isSendKeyEvent({ ...NO_KEYS, ...keys })).toBe(sends);
});

test("a task is in at most one project, even if another window has changed the projects", () => {
  const project = (id: string, ...taskIds: unknown[]) => ({ id, name: id.toUpperCase(), created: 1, taskIds });
  const write = (...list: unknown[]) => stored.set(STUDIO_PROJECTS_KEY, JSON.stringify(list));
  const tasks = () => readStudioProjects().map(({ id, taskIds }) => [id, ...taskIds].join(" "));
  for (const damaged of ["{", "{}", "null"]) {
    stored.set(STUDIO_PROJECTS_KEY, damaged);
    expect(readStudioProjects()).toEqual([]);
  }
  // Invalid entries are dropped one by one: null and the project without a task list disappear,
  // while project "a" loses only the number 2 and keeps "1" and "3".
  write(null, { id: "broken", name: "No tasks" }, project("a", "1", 2, "3"), project("b", "4"));
  expect(tasks()).toEqual(["a 1 3", "b 4"]);
  // The move removes the task from "a" and puts it at the front of "b".
  moveTaskToProject("3", "b");
  expect(tasks()).toEqual(["a 1", "b 3 4"]);
  // Acts as another window that adds project "c" directly in the storage. The next move must start
  // from the stored list, or "c" would be lost.
  write(project("c"), ...readStudioProjects());
  moveTaskToProject("3", null);
  expect(tasks()).toEqual(["c", "a 1", "b 4"]);
});

test("each account has its own projects and side panel, and the first account gets data from before the sign-in", () => {
  const signInAs = (account: string | null) => (account ? stored.set("authToken", `${account}:x`) : stored.delete("authToken"));
  const seen = () => [...readStudioProjects().map(({ name }) => name), ...readWorkbenchState().tabs.map(({ id }) => id)];
  // Both entries are written under the plain keys while no one is signed in, so they belong to no
  // account yet.
  stored.set(STUDIO_PROJECTS_KEY, JSON.stringify([{ id: "a", name: "Bakery", taskIds: [] }]));
  stored.set(WORKBENCH_KEY, JSON.stringify({ tabs: [{ id: "t-1", kind: "canvas" }] }));
  signInAs("ann");
  // This first read with an account assigns the existing data to "ann". The order matters: the
  // signed-out state and "ben" see nothing afterwards because the data is already taken.
  expect(seen()).toEqual(["Bakery", "t-1"]);
  signInAs(null);
  expect(seen()).toEqual([]);
  signInAs("ben");
  expect(seen()).toEqual([]);
  // Created as "ben", so it must be absent for "ann" and still be there when "ben" returns.
  createStudioProject("Garden");
  signInAs("ann");
  expect(seen()).toEqual(["Bakery", "t-1"]);
  signInAs("ben");
  expect(seen()).toEqual(["Garden"]);
});

test("pinned tasks come first, cloud before local; the others are sorted by time", () => {
  const task = (name: string, time: number, pinned = false) => ({ name, time, pinned });
  // Pinned tasks keep the order of their list: "c1" stays before "c2" although its time is lower.
  // Among the others, "c3" and "l3" both have time 5, and the cloud task comes first.
  const cloud = [task("c1", 1, true), task("c2", 9, true), task("c3", 5), task("c4", 2)];
  const local = [task("l1", 7), task("l2", 8, true), task("l3", 5)];
  expect(orderTasks(cloud, local).map(({ name }) => name)).toEqual(["c1", "c2", "l2", "l1", "c3", "l3", "c4"]);
});

// The indices are the positions of the matched characters. In "New workspace", the "w" at 2 is
// taken although a word starts with the one at 4. The score is then 0, but it is still a match.
test.each([
  ["Reset layout", "rl", 22, [0, 6]],
  ["Templates", "tem", 24, [0, 1, 2]],
  ["Go to settings", "set", 18, [6, 7, 8]],
  ["New workspace", "ws", 0, [2, 8]],
])("fuzzy score of %s for %s", (text, query, score, indices) => expect(fuzzyScore(text, query)).toEqual({ score, indices }));

test("the palette finds actions with a fuzzy search and messages by whole words", () => {
  const at = (day: number) => new Date(2026, 0, day);
  const workspaces: BrimloSummary[] = [
    { id: "1", title: "Old settings", pinned: false, lastActive: at(1) },
    { id: "2", title: "", pinned: false, lastActive: at(2) },
  ];
  const hit = (title: string, day: number): ChatSearchHit => ({
    chatId: 3,
    sequence: 4,
    title,
    snippet: "a (Set)",
    lastActive: at(day),
  });
  // Both lists contain the id "t", so they merge into one template. Its first title is empty, so
  // the title comes from the metadata.
  const templates = mergeTemplateItems(
    [{ id: "t", title: "", lastUpdated: at(3) }],
    [{ id: "t", metadata: { title: "Set list" }, addedAt: at(1) }],
  );
  const tasks = [
    { id: "ses", directory: "/home/ada/tent", title: "Set up a tent" },
    { id: "ses_2", directory: "/home/ada/Studio Kraft", title: "Flyer" },
  ];
  const pages = [
    { name: "Servers", icon: Settings, to: "/servers" },
    { name: "Settings", icon: Settings, to: "/profile" },
  ] as const;
  const project = { id: "p", name: "Settle in", created: 0, taskIds: [] };
  const lists = { workspaces, templates, formats: [], tasks, projects: [project], pages };
  // Keyed by workspace id. "gone" isn't among the workspaces, so its message appears under the
  // general name "Workspace".
  const hits = new Map([
    ["1", hit("Old settings", 1)],
    ["2", hit("Plans", 2)],
    ["gone", hit("", 3)],
  ]);
  const shown = (text: string) =>
    paletteGroups(lists, text, hits).map(({ name, items }) => [name, ...items.map(({ name }) => name)]);
  // Messages are sorted from newest to oldest, on days 3, 2 and 1. The chat's title follows the
  // workspace's name, except where both are the same, as in "Old settings".
  expect(shown(" set ")).toEqual([
    ["Actions", "Settings", "Reset layout"],
    ["Workspaces", "Old settings"],
    ["Tasks on this computer", "Set up a tent"],
    ["Projects", "Settle in"],
    ["Messages", "Workspace", "Untitled workspace · Plans", "Old settings"],
    ["Templates", "Set list"],
  ]);
  expect(shown("set up a TENT")).toEqual([["Tasks on this computer", "Set up a tent"], expect.anything()]);
  // Finds the task by the last folder of its directory, as its title has no such words.
  expect(shown("studio kraft")[0]).toEqual(["Tasks on this computer", "Flyer"]);
  expect(shown("serv")[0]).toEqual(["Actions", "Servers"]);
  // The title is in decomposed form, where each of these characters is a base letter plus a mark,
  // while the query is composed. Without normalization the two wouldn't match.
  const fromMac = { ...lists, tasks: [{ ...lists.tasks[0]!, title: "がぎぐ".normalize("NFD") }] };
  expect(paletteGroups(fromMac, "がぎ", new Map())).toMatchObject([{ name: "Tasks on this computer" }]);
  const [pasted] = paletteGroups(lists, " https://velmo.example/workspace/2?chat=3#share=set ", hits);
  expect(pasted!.items).toMatchObject([
    { name: "Open this link", to: { to: "/workspace/$id", params: { id: "2" }, search: { chat: "3" }, hash: "share=set" } },
  ]);
  // Without a query, workspaces are listed by their last activity, newest first.
  expect(shown("")[1]).toEqual(["Recent workspaces", "Untitled workspace", "Old settings"]);
  expect(splitHighlightMatches("a (Set) (set)", "(set)").filter(({ marked }) => marked)).toHaveLength(2);
});

test("an event applies to lists requested before it, and not to newer ones", () => {
  // The default fake window delivers no events. A real EventTarget is needed here, and it must be
  // in place before the listener is added.
  vi.stubGlobal("window", new EventTarget());
  const heard: string[] = [];
  onWorkspaceTitle(({ title }) => heard.push(title));
  const list = [
    { id: "a", title: "Old" },
    { id: "b", title: "B" },
  ];
  // Marks the time of a list request. The announcements that follow are newer, so they apply to
  // this list.
  const early = beginList();
  announceWorkspaceTitle("a", "New");
  announceWorkspaceTitle("a", "New");
  announceWorkspaceTitle("a", "");
  announceWorkspaceDeleted("b");
  // The repeated title and the empty one don't reach the listener.
  expect(heard).toEqual(["New"]);
  expect(applyWorkspaceEvents(list, early)).toEqual([{ id: "a", title: "New" }]);
  // This request begins after the announcements, so its list already counts as current and stays
  // as it is, including "b".
  expect(applyWorkspaceEvents(list, beginList())).toEqual(list);
  // The same title was skipped above, but it is heard again now that a newer list has begun.
  announceWorkspaceTitle("a", "New");
  expect(heard).toEqual(["New", "New"]);
});

// Only an Error or a string can supply the text, so the plain object gets the fallback despite its
// message. Technical messages and the string of 301 characters get it too.
test.each([
  [new TypeError("Failed to fetch"), "The connection to Velmo dropped. It reconnects by itself: try again in a moment."],
  [new Error("This name is taken."), "This name is taken."],
  [new Error("Cannot read property x"), "Later."],
  [new Error("open ENOENT"), "Later."],
  ["x".repeat(301), "Later."],
  [{ message: "no error" }, "Later."],
])("%s has a readable message", (error, text) => expect(friendlyErrorMessage(error, "Later.")).toBe(text));

test("run durations have a short format", () => {
  // Values are rounded, not cut off: 90 seconds are 1.5 minutes and become 2m. 3,599 seconds round
  // to 60 minutes, which must carry over to 1h 0m. 11,100 seconds are 185 minutes, so 3h 5m. A
  // negative length counts as 0s.
  const lengths = [-1, 0.4, 59.4, 90, 3_599, 11_100].map((seconds) => runDuration({ startedAt: 0, endedAt: seconds * 1_000 }));
  expect(lengths).toEqual(["0s", "0s", "59s", "2m", "1h 0m", "3h 5m"]);
});
