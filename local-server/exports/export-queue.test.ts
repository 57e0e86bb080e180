/*
 * Checks the order and the end of queued exports with stubs that stand in for the browser. A stub
 * records each export that reaches it and leaves it pending until the test aborts its signal or
 * calls its function in `finish`. An export with a free place starts synchronously, while later
 * ones start in promise callbacks, hence `vi.waitFor`.
 */
import { expect, test, vi } from "vitest";
import { queueExports } from "./export-queue.ts";

test("an export ends when its page disconnects, running or not", async () => {
  const started: AbortSignal[] = [];
  const pdf = ({ session: { signal } }: { session: { signal: AbortSignal } }) => {
    started.push(signal);
    return new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(new Error("Ended."))));
  };
  const queue = queueExports({ pdf, png: pdf, mp4: pdf });
  const page = new AbortController();
  const ask = (closed: AbortSignal) =>
    queue.pdf({
      session: { accountId: "ann", key: "", signal: new AbortController().signal, closed },
      workspaceId: "",
      brimloId: 1,
    });
  // The first starts at once. The second waits, because it has the same account.
  const lost = Promise.allSettled([ask(page.signal), ask(page.signal)]);
  void ask(new AbortController().signal);
  page.abort();
  expect((await lost).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  // Two signals for three requests: the second was aborted while waiting, so it never reached the
  // stub.
  await vi.waitFor(() => expect(started.map(({ aborted }) => aborted)).toEqual([true, false]));
});

test("two exports run at a time, one per person, and people take turns", async () => {
  const started: string[] = [];
  const finish = new Map<string, () => void>();
  const pdf = async ({ workspaceId }: { workspaceId: string }) => {
    started.push(workspaceId);
    await new Promise<void>((resolve) => finish.set(workspaceId, resolve));
    if (workspaceId === "ann 1") throw new Error("It failed.");
    return new Blob([workspaceId]).stream();
  };
  const queue = queueExports({ pdf, png: pdf, mp4: pdf });
  const ben = new AbortController();
  const ask = (accountId: string, count: number, { signal } = new AbortController()) =>
    queue.pdf({ session: { accountId, key: "", signal }, workspaceId: `${accountId} ${count}`, brimloId: 1 });
  const [first] = [1, 2, 3].map((count) => ask("ann", count));
  const gone = ask("ben", 1, ben);
  void ask("cleo", 1);
  void ask("ben", 2);
  expect(started).toEqual(["ann 1", "ben 1"]);
  finish.get("ann 1")!();
  await expect(first).rejects.toThrow("It failed.");
  // After its turn, "ann" stands behind "cleo", and "ben" is still running.
  await vi.waitFor(() => expect(started.slice(2)).toEqual(["cleo 1"]));
  // Shares its controller with "ben 1", unlike "ben 2", which must still run.
  const cancelled = ask("ben", 3, ben);
  ben.abort();
  finish.get("ben 1")!();
  await gone;
  await vi.waitFor(() => expect(started.slice(3)).toEqual(["ann 2"]));
  finish.get("cleo 1")!();
  await vi.waitFor(() => expect(started.slice(4)).toEqual(["ben 2"]));
  finish.get("ben 2")!();
  // A waiting export that was aborted is rejected when its turn comes.
  await expect(cancelled).rejects.toThrow("Invalid session token");
  finish.get("ann 2")!();
  await vi.waitFor(() => expect(started.slice(5)).toEqual(["ann 3"]));
});
