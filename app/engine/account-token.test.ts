import type { BaseWindow, WebContents } from "electron";
import { expect, test, vi } from "vitest";
import { createTokenReader } from "./account-token.ts";

test("reads the stored token first, then the token of an older studio page, and keeps the last one during an outage", async () => {
  vi.useFakeTimers();
  const state = { kept: null as string | null, url: "velmo://app/", page: "ada:1" as string | null };
  const identify = vi.fn();
  const page = { isDestroyed: () => false, getURL: () => state.url, executeJavaScript: async () => state.page };
  const reader = createTokenReader({
    kept: () => state.kept,
    homePage: () => page as unknown as WebContents,
    isStudio: (url) => url.startsWith("velmo://app/"),
    identify,
  });
  const read = async () => {
    const token = reader.readAuthToken({ isDestroyed: () => false } as BaseWindow);
    await vi.advanceTimersByTimeAsync(3_000);
    return token;
  };
  expect(await read()).toBe("ada:1");
  state.url = "file:///offline.html";
  expect(await read()).toBe("ada:1");
  state.kept = "bob:2";
  expect(await read()).toBe("bob:2");
  // The person signs out while no studio page can be read.
  state.kept = null;
  reader.forget();
  expect(await read()).toBeNull();
  expect(identify.mock.calls).toEqual([["ada"], ["bob"], [null]]);
  vi.useRealTimers();
});
