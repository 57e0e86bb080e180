import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createCommands } from "./commands.ts";

test("a command that takes long goes on, is never started twice, and can run again in a later turn", async () => {
  const cwd = mkdtempSync(join(tmpdir(), "velmo-commands-"));
  const commands = createCommands();
  onTestFinished(async () => {
    vi.useRealTimers();
    await commands.end();
    rmSync(cwd, { recursive: true });
  });
  let calls = 0;
  function run(more: { timeout?: number } = {}) {
    const call = {
      session: "ses_1",
      call: `call_${++calls}`,
      command: "echo begun >> log; until [ -e go ]; do sleep 0.1; done; echo moved",
    };
    commands.allow(call);
    return commands.run({ ...call, ...more, cwd }, new AbortController().signal);
  }
  const log = () => readFileSync(join(cwd, "log"), "utf8");
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const first = run();
  await vi.waitFor(() => expect(log()).toBe("begun\n"));
  vi.advanceTimersByTime(120_000);
  vi.useRealTimers();
  expect(await first).toMatchObject({ exit: undefined, output: expect.stringContaining("still running") });

  const second = run();
  writeFileSync(join(cwd, "go"), "");
  // The agent may have changed files since the first call.
  expect(await second).toMatchObject({
    exit: 0,
    output: expect.stringMatching(/earlier call.*run the command again.*\n\nmoved\n$/),
  });
  expect(log()).toBe("begun\n");
  expect(await run()).toMatchObject({ exit: 0, output: "moved\n" });
  expect(log()).toBe("begun\nbegun\n");

  rmSync(join(cwd, "go"));
  expect(await run({ timeout: 300 })).toMatchObject({ exit: null, timedOut: true });
});
