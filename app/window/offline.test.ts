/*
 * Runs the offline logic on an event emitter that poses as the home view's page, with fake timers.
 * Each row acts 25 seconds into a load, and the test then counts how often the offline page was
 * loaded.
 */
import { EventEmitter } from "node:events";
import type { WebContents } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { showOfflineWhenUnreachable } from "./offline.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ["never answers", () => {}, 1],
  [
    "answers late again, after the person was told",
    (page: EventEmitter) => {
      // The address marks the failure as reported. The retry below starts a new timer, due at 55
      // seconds, which must stay silent.
      page.emit("did-navigate", {}, "file:///velmo/offline.html?reason=server", -1);
      page.emit("did-start-navigation", { url: "https://velmo.example/", isMainFrame: true, isSameDocument: false });
    },
    0,
  ],
  ["answers late", (page: EventEmitter) => page.emit("did-navigate", {}, "https://velmo.example/", 200), 0],
  ["became a download", (page: EventEmitter) => Object.assign(page, { isLoadingMainFrame: () => false }), 0],
])("a studio URL that %s", (_what, happens, shown) => {
  const loadFile = vi.fn(async () => {});
  const page = Object.assign(new EventEmitter(), { loadFile, isDestroyed: () => false, isLoadingMainFrame: () => true });
  showOfflineWhenUnreachable(page as unknown as WebContents, { uiUrl: "https://velmo.example", file: "offline.html" });
  page.emit("did-start-navigation", { url: "https://velmo.example/", isMainFrame: true, isSameDocument: false });
  // Stays below the 30-second timeout, so nothing may be shown yet.
  vi.advanceTimersByTime(25_000);
  expect(loadFile).not.toHaveBeenCalled();
  happens(page);
  // Reaches 85 seconds, past the first timer and one restarted at 25.
  vi.advanceTimersByTime(60_000);
  expect(loadFile).toHaveBeenCalledTimes(shown);
});
