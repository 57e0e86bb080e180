/*
 * Tests `followActivity` against a fake shell whose events and snapshot reply the test triggers by
 * hand. This makes it possible to send events before the snapshot arrives, which is where messages
 * could be lost or shown twice. Each state passed to the view is collected in `shown`, and the
 * checks look at the newest one.
 */
import { expect, test, vi } from "vitest";
import type { VelmoDesktop } from "../../../../bridge/channels.ts";
import type { ActivityEntry, ActivityMessage, ActivitySnapshot } from "../../../../bridge/records.ts";
import { ACTIVITY_OUTPUT_CAP, type ActivityState, followActivity } from "./activity-state.ts";

const command = (id: string, more: object = {}) =>
  ({ id, kind: "command", at: 1, sessionId: "ses_1", status: "running", ...more }) as ActivityEntry;
const entry = (item: ActivityEntry): ActivityMessage => ({ type: "entry", entry: item });
const chunk = (id: string, seq: number, text: string, more: object = {}): ActivityMessage => ({
  type: "chunk",
  id,
  seq,
  stream: "combined",
  text,
  ...more,
});

/** Opens a view. `answer` resolves its snapshot request. */
function open() {
  // Both placeholders are replaced before `open` returns, because `followActivity` subscribes and
  // requests the snapshot at once.
  let tell: (message: ActivityMessage) => void = () => {};
  let answer: (snapshot: ActivitySnapshot) => void = () => {};
  const shown: ActivityState[] = [];
  const stop = followActivity(
    {
      onEvent: (listener) => {
        tell = listener;
        return () => {};
      },
      snapshot: () => new Promise((resolve) => (answer = resolve)),
    } as VelmoDesktop["activity"],
    "ses_1",
    (state) => shown.push(state),
  );
  const printed = (id: string) =>
    shown
      .at(-1)
      ?.output[id]?.map(({ text }) => text)
      .join("");
  return {
    shown,
    printed,
    stop,
    tell(...messages: ActivityMessage[]) {
      for (const message of messages) tell(message);
    },
    async answer(snapshot: ActivitySnapshot) {
      answer(snapshot);
      // The first state is shown in a promise callback, so `shown` is still empty right after the
      // snapshot is resolved.
      await vi.waitFor(() => expect(shown.length).toBeGreaterThan(0), 10_000);
    },
  };
}

test("output that arrives while the snapshot loads is shown once and complete", async () => {
  const view = open();
  // These messages are held until the snapshot arrives. Its output for "a" ends at seq 3, so
  // chunks 2 and 3 are skipped, even the one with `reset`, and only chunk 4 is added. The snapshot
  // doesn't know "b", so its entry and chunk 1 both apply, in that order.
  view.tell(chunk("a", 2, "old", { reset: true }), chunk("a", 3, "two "), chunk("a", 4, "three "), entry(command("b")));
  view.tell(chunk("b", 1, "other"));
  const piece = (seq: number, text: string) => ({ seq, stream: "combined" as const, text });
  await view.answer({ entries: [command("a")], output: { a: [piece(2, "one "), piece(3, "two ")] } });
  expect([view.printed("a"), view.printed("b")]).toEqual(["one two three ", "other"]);

  view.tell(chunk("a", 5, "four"), entry(command("a", { status: "completed", exit: 0 })), chunk("a", 6, ""));
  expect(view.printed("a")).toBe("one two three four");
  expect(view.shown.at(-1)).toMatchObject({ order: ["a", "b"], entries: { a: { status: "completed", exit: 0 } } });
  // With `reset`, the new text replaces the stored output instead of being added to it.
  view.tell(chunk("a", 7, "anew", { reset: true }));
  expect(view.printed("a")).toBe("anew");
});

test("entries of other tasks and old errors are left out, and long output loses its oldest chunks", async () => {
  const view = open();
  const error = (id: string, at: number) => ({ id, at, kind: "error", sessionId: null, message: "No." }) as ActivityEntry;
  await view.answer({ entries: [error("before", 1), command("a")], output: {} });
  // The error is dated a second ahead so that it is later than the start of the view. The chunk of
  // "other" is dropped because its entry was never stored.
  view.tell(entry(error("now", Date.now() + 1_000)), entry(command("other", { sessionId: "ses_2" })), chunk("other", 1, "x"));
  expect(view.shown.at(-1)).toMatchObject({ order: ["a", "now"], output: {} });

  const long = "x".repeat(ACTIVITY_OUTPUT_CAP);
  // Together the chunks are 5 characters above the cap, so the whole first chunk goes.
  view.tell(chunk("a", 1, "first"), chunk("a", 2, long));
  expect(view.printed("a")).toBe(long);
  // The newest chunk is kept whole even when it alone exceeds the cap, here with 200,004
  // characters.
  view.tell(chunk("a", 3, `${long}more`));
  expect(view.printed("a")).toBe(`${long}more`);
});
