/*
 * Runs a shell command through followTools and the tracker, from begin over finish to reject, and
 * checks the file in the fixture's folder at the end.
 */
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type CommandRun, createCommands } from "../../engine/commands/commands.ts";
import { dir, listed, put, text, tracker } from "./fixture.ts";
import { followTools } from "./follow-tools.ts";

test("what a command left in the background changes between the task's tools is listed, and can be undone", async () => {
  put("bundle.js", "old");
  let tell = (_run: CommandRun) => {};
  // The arrow looks up tell at each run, so the listener that followTools registers later is still
  // reached.
  const commands = createCommands({ onRun: (run) => tell(run) });
  const on = (name: string, listener: typeof tell) => {
    if (name === "command") tell = listener;
  };
  const turns = { taskOf: (session: string) => session, folders: { folderOf: () => dir } };
  followTools({ feed: { on, turns } as never, changes: tracker });

  await tracker.begin("ses_1", dir);
  // The last sleep outlasts the write by 30 seconds, while finish is called about half a second
  // after it.
  const call = { session: "ses_1", call: "call_1", command: "(sleep 3; echo built > bundle.js; sleep 30) > /dev/null 2>&1 &" };
  commands.allow(call);
  await commands.run({ ...call, cwd: dir } as never, new AbortController().signal);
  while (text("bundle.js") === "old") await pause(100);
  await pause(500);
  await tracker.finish("ses_1");
  await commands.end();
  // Whether the change is marked as shared is left open here.
  expect((await listed()).map((row) => row.replace(" (shared)", ""))).toEqual(["modified bundle.js"]);
  await tracker.reject("ses_1", dir, ["bundle.js"]);
  expect(text("bundle.js")).toBe("old");
});
