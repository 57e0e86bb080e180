/*
 * Checks which view is stored for a given list of apps, and which tab opens after a turn, judged
 * by the names of the written files. An app with a `chatId` is a draft of that chat.
 */
import { expect, test } from "vitest";
import type { Workpiece } from "../../../../server-api/index.ts";
import { confirmedViewMode, tabAfterTurn } from "./view-mode.ts";

const app = (id: number, chatId?: number): Workpiece => ({
  id,
  type: "brimlo",
  title: `${id}`,
  filesRoot: `${id}`,
  codeVersion: 0,
  chatId,
});

test("only existing apps are stored", () => {
  const apps = [app(1), app(2), app(3, 7)];
  expect(confirmedViewMode({ mode: "app" }, apps, 2)).toEqual({ mode: "app", appId: 2 });
  // App 9 is gone and the default 8 doesn't exist either, so the first accepted app is taken.
  expect(confirmedViewMode({ mode: "app", appId: 9 }, apps, 8)).toEqual({ mode: "app", appId: 1 });
  expect(confirmedViewMode({ mode: "app", appId: 3 }, apps, 1)).toEqual({ mode: "app", appId: 3 });
  // A draft can't stand in for a missing app, which leaves only the chat.
  expect(confirmedViewMode({ mode: "app" }, [app(3, 7)], 3)).toEqual({ mode: "chat" });
  expect(confirmedViewMode(null, apps, 1)).toBeNull();
});

test.each([
  [[], null],
  [["notes.md", "types.d.ts", "other.js"], "code"],
  [["client.js", "shop.png"], "app"],
  [["server.js"], "app"],
  [["data.json", "a.tsx"], "app"],
])("after a turn that wrote %j, the tab is %s", (files, tab) => {
  expect(tabAfterTurn(files)).toBe(tab);
});
