import { expect, test, vi } from "vitest";
import { clearQueries, defineQuery } from "./query-cache.ts";

/** A list that is asked for, with answers that come when the test says so. */
function follow(freshFor?: number) {
  const asked: { by: string; answer: (list: string[]) => void; fail: () => void }[] = [];
  const list = defineQuery(
    ({ by }: { by: string }, _folder: string) =>
      new Promise<string[]>((answer, reject) => asked.push({ by, answer, fail: () => reject(new Error("No.")) })),
    { what: "things", freshFor },
  );
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return { list, asked, settle, shown: () => list.get(["a"]) };
}
const first = { by: "first" };
const second = { by: "second" };

test("many pages ask once; a new session asks again, and the late answer of the old one is not shown", async () => {
  const { list, asked, settle, shown } = follow();
  list.ensure(first, ["a"]);
  list.ensure(first, ["a"]);
  expect(asked).toHaveLength(1);
  list.ensure(second, ["a"]);
  asked[1]!.answer(["new"]);
  asked[0]!.answer(["old"]);
  await settle();
  expect(shown()).toEqual({ value: ["new"], loading: false, failed: false });
  list.ensure(second, ["a"]);
  expect(asked).toHaveLength(2);
});

test("looking again and again waits for a slow answer, and a reload after a change doesn't", async () => {
  const { list, asked, settle, shown } = follow();
  list.look(first, ["a"]);
  list.look(first, ["a"]);
  asked[0]!.answer(["one"]);
  await settle();
  expect([shown().value, asked.length]).toEqual([["one"], 1]);
  list.look(first, ["a"]);
  void list.load(first, ["a"]);
  asked[2]!.answer(["two"]);
  asked[1]!.answer(["one"]);
  await settle();
  expect(shown().value).toEqual(["two"]);
});

test("a failure keeps what was known, and the next page tries again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { list, asked, settle, shown } = follow();
  list.ensure(first, ["a"]);
  asked[0]!.answer(["one"]);
  await settle();
  void list.load(first, ["a"]);
  asked[1]!.fail();
  await settle();
  expect(shown()).toEqual({ value: ["one"], loading: false, failed: true, error: new Error("No.") });
  list.ensure(first, ["a"]);
  expect(asked).toHaveLength(3);
});

test("work that needs the answer waits for it, also over a new session, and asks again after a failure", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { list, asked, settle } = follow();
  const waiting = list.wait(first, ["a"]);
  list.ensure(second, ["a"]);
  asked[0]!.fail();
  asked[1]!.fail();
  await expect(waiting).rejects.toThrow("No.");
  const again = list.wait(second, ["a"]);
  asked[2]!.answer(["one"]);
  await expect(again).resolves.toEqual(["one"]);
  await expect(list.wait(second, ["a"])).resolves.toEqual(["one"]);

  const left = list.wait(second, ["b"]);
  clearQueries();
  await expect(left).rejects.toThrow();
  await settle();
});

test("a refused change is taken back from what is held by then, and signing out forgets all", async () => {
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
