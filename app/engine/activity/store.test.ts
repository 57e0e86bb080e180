/*
 * Exercises the in-memory store through `open`, which wraps a fresh store in short helpers for
 * adding entries, printing output and reading both back. The limits are tiny, so that a few calls
 * are enough to reach them.
 */
import { expect, test } from "vitest";
import type { ActivityEntry } from "../../bridge/records.ts";
import { createActivityStore } from "./store.ts";

function open(limits: { limit?: number; maxOutput?: number }) {
  const store = createActivityStore(limits);
  let seq = 0;
  return {
    ...store,
    add: (id: string, fields: object = {}) =>
      store.apply({
        type: "entry",
        entry: { id, kind: "error", at: 1, sessionId: "a", message: id, ...fields } as ActivityEntry,
      }),
    // Leaves `reset` out unless it is given, as in an ordinary chunk.
    print: (id: string, text: string, reset?: true) =>
      store.apply({ type: "chunk", id, seq: ++seq, stream: "combined", text, ...(reset && { reset }) }),
    ids: (session: string | null = null) => store.snapshot(session).entries.map(({ id }) => id),
    printed: (id: string) => store.snapshot(null).output[id]?.map(({ text }) => text),
  };
}

test("stores the newest entries in order, each with its latest fields", () => {
  const { add, print, ids, printed, snapshot } = open({ limit: 3 });
  for (const id of ["1", "2", "3"]) add(id);
  print("1", "gone with it");
  // Updating an entry merges its fields and leaves its position unchanged, so the directory
  // survives the next update.
  add("1", { directory: "/shop" });
  add("1", { message: "new" });
  expect(ids()).toEqual(["1", "2", "3"]);
  expect(snapshot(null).entries[0]).toMatchObject({ message: "new", directory: "/shop" });
  // Exceeds the limit of 3 and drops "1", the first added, although it was updated last.
  add("4");
  print("1", "too late");
  expect(ids()).toEqual(["2", "3", "4"]);
  expect(printed("1")).toBeUndefined();
});

test("stores the latest output of each command", () => {
  const { add, print, printed } = open({ maxOutput: 10 });
  add("1");
  print("1", "1234567");
  // 7 + 5 characters exceed 10, so the older piece is dropped whole rather than trimmed.
  print("1", "89012");
  expect(printed("1")).toEqual(["89012"]);
  // A single piece of 15 characters is itself too long, so only its last 10 remain.
  print("1", "abcdefghijklmno");
  expect(printed("1")).toEqual(["fghijklmno"]);
  print("1", "", true);
  expect(printed("1")).toEqual([""]);
});

test("a task's snapshot has its own entries and those without a task", () => {
  const { add, ids, clear, size } = open({});
  add("own");
  add("other", { sessionId: "b" });
  add("none", { sessionId: null });
  expect(ids("a")).toEqual(["own", "none"]);
  clear("a");
  // The entry of "b" and the one without a task remain.
  expect(size()).toBe(2);
  expect(ids()).toEqual(["other", "none"]);
});
