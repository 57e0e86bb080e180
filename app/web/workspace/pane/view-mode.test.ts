import { expect, test } from "vitest";
import type { Workpiece } from "../../../../server-api/index.ts";
import { confirmedViewMode, isAppCodeFile, newTurn, tabAfterTurn } from "./view-mode.ts";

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
  expect(confirmedViewMode({ mode: "app", appId: 9 }, apps, 8)).toEqual({ mode: "app", appId: 1 });
  expect(confirmedViewMode({ mode: "app", appId: 3 }, apps, 1)).toEqual({ mode: "app", appId: 3 });
  expect(confirmedViewMode({ mode: "app" }, [app(3, 7)], 3)).toEqual({ mode: "chat" });
  expect(confirmedViewMode(null, apps, 1)).toBeNull();
});

test("after a turn, the tab with its result is shown, unless the person chose a tab", () => {
  const turn = newTurn(0);
  expect(tabAfterTurn(turn)).toBeNull();
  expect(tabAfterTurn({ ...turn, wroteFile: true })).toBe("code");
  expect(tabAfterTurn({ ...turn, wroteFile: true, wroteAppCode: true })).toBe("app");
  expect(tabAfterTurn({ ...turn, wroteFile: true, wroteAppCode: true, personChose: true })).toBeNull();
  expect(["a.tsx", "server.js", "types.d.ts", "notes.md", "other.js"].map(isAppCodeFile)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});
