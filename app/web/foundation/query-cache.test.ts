/*
 * Checks the query cache with requests that the test answers by hand, in whatever order it likes.
 * `follow` defines a fresh query for each test and records what it sends in `asked`, so the length
 * of that list shows how many requests went out. After an answer, the test awaits `settle` or the
 * promise under test before it looks at the cached value.
 */
import { expect, test, vi } from "vitest";
import { clearQueries, defineQuery } from "./query-cache.ts";

/** Defines a query whose responses the test sends. */
function follow(freshFor?: number) {
  // In sending order: `asked[0]` is the first request, and stays answerable after a newer one has
  // replaced it.
  const asked: { by: string; answer: (list: string[]) => void; fail: () => void }[] = [];
  const list = defineQuery(
    ({ by }: { by: string }, _folder: string) =>
      new Promise<string[]>((answer, reject) => asked.push({ by, answer, fail: () => reject(new Error("No.")) })),
    { what: "things", freshFor },
  );
  // A timer fires after the pending promise callbacks, so by then `load` has stored the answer or
  // dropped it.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return { list, asked, settle, shown: () => list.get(["a"]) };
}
const first = { by: "first" };
const second = { by: "second" };

test("components share one request; a new session sends another, and late responses of the old session are ignored", async () => {
  const { list, asked, settle, shown } = follow();
  list.ensure(first, ["a"]);
  list.ensure(first, ["a"]);
  expect(asked).toHaveLength(1);
  // Another source counts as another session, so this replaces the running request. The answer to
  // `asked[0]` then no longer matches the entry's current request and is dropped.
  list.ensure(second, ["a"]);
  asked[1]!.answer(["new"]);
  asked[0]!.answer(["old"]);
  await settle();
  expect(shown()).toEqual({ value: ["new"], loading: false, failed: false });
  list.ensure(second, ["a"]);
  expect(asked).toHaveLength(2);
});

test("polling waits for a slow response, and a reload after a change doesn't", async () => {
  const { list, asked, settle, shown } = follow();
  list.look(first, ["a"]);
  list.look(first, ["a"]);
  asked[0]!.answer(["one"]);
  await settle();
  expect([shown().value, asked.length]).toEqual([["one"], 1]);
  // `look` sends `asked[1]`, since nothing is running. `load` doesn't check for that and sends
  // `asked[2]`, whose answer must survive the older one that arrives after it.
  list.look(first, ["a"]);
  void list.load(first, ["a"]);
  asked[2]!.answer(["two"]);
  asked[1]!.answer(["one"]);
  await settle();
  expect(shown().value).toEqual(["two"]);
});

test("a failed request preserves the cached value, and the next component retries", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { list, asked, settle, shown } = follow();
  list.ensure(first, ["a"]);
  asked[0]!.answer(["one"]);
  await settle();
  void list.load(first, ["a"]);
  asked[1]!.fail();
  await settle();
  expect(shown()).toEqual({ value: ["one"], loading: false, failed: true, error: new Error("No.") });
  // The failure set the entry's time to 0, which `ensure` treats as not fresh, so a third request
  // goes out although "one" is still cached.
  list.ensure(first, ["a"]);
  expect(asked).toHaveLength(3);
});

test("`wait` resolves with the value, also across a new session, and retries after a failure", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { list, asked, settle } = follow();
  const waiting = list.wait(first, ["a"]);
  // `wait` listens to the cache entry and not to one request. The failure of `asked[0]` is
  // therefore ignored, and the promise rejects only through `asked[1]`.
  list.ensure(second, ["a"]);
  asked[0]!.fail();
  asked[1]!.fail();
  await expect(waiting).rejects.toThrow("No.");
  const again = list.wait(second, ["a"]);
  asked[2]!.answer(["one"]);
  await expect(again).resolves.toEqual(["one"]);
  await expect(list.wait(second, ["a"])).resolves.toEqual(["one"]);

  const left = list.wait(second, ["b"]);
  // Clearing removes the entry and calls its listeners. The waiting promise ends although its
  // request was never answered, and rejects because there is no value.
  clearQueries();
  await expect(left).rejects.toThrow();
  await settle();
});

test("a failed optimistic update is undone on the current value, and signing out clears the cache", async () => {
  const { list, asked, settle, shown } = follow();
  list.ensure(first, ["a"]);
  asked[0]!.answer(["one"]);
  await settle();
  let refuse = () => {};
  const changing = list.change(["a"], {
    now: (values) => [...values, "mine"],
    undo: (values) => values.filter((value) => value !== "mine"),
    send: () => new Promise((_resolve, reject) => (refuse = () => reject(new Error("Refused.")))),
  });
  // Arrives while the change is still being sent. `undo` works on the list as it is then, so it
  // removes "mine" and keeps "theirs"; putting back the earlier list would lose both.
  list.update(["a"], (values) => [...values, "theirs"]);
  expect(shown().value).toEqual(["one", "mine", "theirs"]);
  refuse();
  await expect(changing).rejects.toThrow("Refused.");
  expect(shown().value).toEqual(["one", "theirs"]);
  const heard = vi.fn();
  list.subscribe(["a"], heard);
  clearQueries();
  expect([shown().value, heard.mock.calls.length]).toEqual([undefined, 1]);
});
