/*
 * Checks defineSetting against a fake localStorage: parsing, the stored format, resets and a full
 * storage. Writing to the values map directly bypasses set and so imitates another window.
 */
import { expect, test, vi } from "vitest";
import { defineSetting, numberOrNull, oneOf } from "./setting.ts";

/** Fake localStorage that can be full. */
function stubStorage(first: Record<string, string> = {}) {
  const values = new Map(Object.entries(first));
  const storage = { values, full: false };
  const localStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    removeItem: (key: string) => values.delete(key),
    setItem(key: string, value: string) {
      if (storage.full) throw new Error("QuotaExceededError");
      values.set(key, value);
    },
  };
  // Works after the import because localStore looks up window.localStorage on every access.
  vi.stubGlobal("window", { localStorage });
  return storage;
}

test("settings keep the stored format, ignore invalid values, and follow changes by another window", () => {
  const { values } = stubStorage({ view: "list", width: " 320 ", sizes: "{" });
  const view = defineSetting("view", oneOf("grid", "list"));
  const width = defineSetting("width", numberOrNull);
  const sizes = defineSetting<number[]>("sizes", (stored) => JSON.parse(stored ?? "[]"));
  // Number ignores the spaces around 320. Parsing "{" throws, so sizes falls back to read(null),
  // which gives [].
  expect([view.get(), width.get(), sizes.get()]).toEqual(["list", 320, []]);
  // useSyncExternalStore needs the same object while nothing has changed.
  expect(sizes.get()).toBe(sizes.get());

  view.set("grid");
  width.set(400);
  sizes.set([1, 2]);
  expect(Object.fromEntries(values)).toEqual({ view: "grid", width: "400", sizes: "[1,2]" });

  for (const [key, text] of Object.entries({ view: "tiles", width: "wide", sizes: "[3]" })) values.set(key, text);
  expect([view.get(), width.get(), sizes.get()]).toEqual(["grid", null, [3]]);

  sizes.set(null);
  expect([sizes.get(), values.has("sizes")]).toEqual([[], false]);
});

test("a value that doesn't fit into a full storage stays valid in this page until another window stores one", () => {
  const storage = stubStorage({ view: "grid" });
  const view = defineSetting("view", oneOf("grid", "list"));
  storage.full = true;
  view.set("list");
  // The write failed and storage still holds "grid", as it did right after set, so the page's own
  // "list" counts.
  expect([view.get(), storage.values.get("view")]).toEqual(["list", "grid"]);
  // Now storage differs from what set saw, so "list" is dropped and the default applies.
  storage.values.delete("view");
  expect(view.get()).toBe("grid");
});
