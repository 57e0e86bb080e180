/*
 * Drives `connectTerminal` with a simulated source and screen that write to one shared log, so the
 * tests can check the order of calls across both. `play` connects at once, but the attach request
 * stays open until a test calls `answer`. Whatever a test does before that call exercises the
 * queueing of early output, input and exits; whatever follows takes the direct path.
 */
import { expect, test } from "vitest";
import { connectTerminal, type TerminalState } from "./terminal-link.ts";
import type { TerminalAttached, TerminalOutput } from "./terminal-source.ts";

/** A simulated terminal that responds on demand, and a log of all calls and states. */
function play() {
  const log: string[] = [];
  const states: TerminalState[] = [];
  let answer = (_: TerminalAttached) => {};
  let print = (_: TerminalOutput) => {};
  let exit = (_: { id: string; reason?: string | null }) => {};
  const link = connectTerminal(
    {
      attach: (cols, rows) => {
        log.push(`attach ${cols}x${rows}`);
        return new Promise((resolve) => (answer = resolve));
      },
      write: (id, data) => log.push(`type ${id} ${data}`),
      resize: (id, cols, rows) => log.push(`resize ${id} ${cols}x${rows}`),
      release: (id) => log.push(`release ${id}`),
      onData(listener) {
        print = listener;
        return () => {};
      },
      onExit(listener) {
        exit = listener;
        return () => {};
      },
    },
    {
      write: (text, drawn) => {
        log.push(text);
        // Reports the text as drawn at once, so input held during the replay is sent before queued
        // output is printed. That is why "type t cd ..\r" precedes "new" in the first test.
        drawn?.();
      },
      size: () => ({ cols: 80, rows: 24 }),
      focus: () => log.push("focus"),
    },
    (state) => states.push(state),
  );
  return {
    link,
    log,
    states,
    print: (output: TerminalOutput) => print(output),
    exit: (id: string, reason?: string) => exit({ id, reason }),
    answer: async (given: TerminalAttached) => {
      answer(given);
      // Lets the link's handler for the resolved promise run before the test continues.
      await Promise.resolve();
    },
  };
}

test("output and input from before the connection arrive once and in order", async () => {
  const { link, log, states, print, answer } = play();
  // Dropped later, because its end of 1200 isn't beyond the replay's end of 1200. The next output
  // ends at 1250 and is printed.
  print({ id: "t", data: "old", end: 1200 });
  print({ id: "t", data: "new", end: 1250 });
  print({ id: "other", data: "not mine" });
  link.type("cd ");
  // Starts with Escape, so it counts as an automatic answer of the screen and is discarded before
  // the connection.
  link.type("\x1b[0n");
  link.type("..\r");
  await answer({ ok: true, id: "t", replay: { data: "all that is old", end: 1200 } });
  print({ id: "t", data: "newer" });
  link.type("ls\r");
  expect(log).toEqual([
    "attach 80x24",
    "all that is old",
    "type t cd ..\r",
    "new",
    "resize t 80x24",
    "focus",
    "newer",
    "type t ls\r",
  ]);
  expect(states).toEqual([{ kind: "open" }]);
  link.end();
  expect(log.at(-1)).toBe("release t");
});

test("a long text is sent in pieces, without splitting characters", async () => {
  const { link, log, answer } = play();
  await answer({ ok: true, id: "t" });
  log.length = 0;
  // The emoji's first half is character 16,384, the last of a full piece, so that piece must grow
  // by one to keep the pair together.
  const text = `${"x".repeat(16_383)}😀${"y".repeat(100_000)}`;
  link.type(text);
  const pieces = log.map((entry) => entry.slice("type t ".length));
  expect(pieces.join("")).toBe(text);
  expect(pieces.every((piece) => piece.length < 65_536)).toBe(true);
  // `encodeURIComponent` throws on half a surrogate pair.
  expect(() => pieces.map(encodeURIComponent)).not.toThrow();
});

test.each([
  ["while running", undefined, "The shell ended."],
  ["before the answer came", "early", "The shell ended."],
  ["long ago", "ended", "exit 1"],
])("a shell that ended %s says why and takes no more typing", async (_when, how, reason) => {
  const { link, log, states, exit, answer } = play();
  if (how === "early") exit("t", reason);
  await answer({ ok: true, id: "t", ...(how === "ended" && { ended: reason }) });
  if (!how) exit("t", reason);
  link.type("x");
  // Adds no "release" entry, since the link gave up its id when the shell ended.
  link.end();
  expect(states.at(-1)).toEqual({ kind: "closed", message: reason });
  expect(log.at(-1)).toBe(`\r\n\x1b[2m[${reason}]\x1b[0m\r\n`);
  expect(log.some((entry) => entry.startsWith("resize"))).toBe(!how);
});

test("a terminal that connects after its pane was closed is released, and a failure is shown", async () => {
  const gone = play();
  // Nothing can be released yet, as the id only comes with the answer.
  gone.link.end();
  await gone.answer({ ok: true, id: "t" });
  expect(gone.log).toEqual(["attach 80x24", "release t"]);
  const refused = play();
  await refused.answer({ ok: false, error: "This terminal is no longer open." });
  expect(refused.states).toEqual([{ kind: "closed", message: "This terminal is no longer open." }]);
});
