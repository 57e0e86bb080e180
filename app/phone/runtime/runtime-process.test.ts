/*
 * Runs startRuntime against a bash script in place of the Python interpreter. Unlike a failed
 * start, which rejects with the reason, a successful one leaves the process running until close is
 * called.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { runtimeCommand } from "./runtime-command.ts";
import { startRuntime } from "./runtime-process.ts";

/**
 * Each read takes one message: initialize, the initialized notification, then tools/list. Hello
 * isn't JSON and must be skipped, and the ids 1 and 2 match the order of the requests.
 */
const LISTS = `read; echo Hello; echo '{"id": 1, "result": {}}'; read; read; echo '{"id": 2, "result": {"tools": []}}'; exec sleep 60`;
test.each([
  ["lists its tools", LISTS, null],
  ["lacks a dependency", "echo 'Traceback:\nNo module named mcp' >&2; exit 1", /does not run: No module named mcp$/],
  ["hangs", "exec sleep 60", /did not start within/],
])("a runtime that %s", async (_what, python, expected) => {
  const home = mkdtempSync(join(tmpdir(), "velmo-runtime-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, ".venv/bin"), { recursive: true });
  writeFileSync(join(home, ".venv/bin/python"), `#!/bin/bash\n${python}\n`, { mode: 0o755 });
  const command = runtimeCommand({ home, guardFolder: home, server: { guardUrl: "", guardToken: "" } });
  const started = startRuntime(command, { within: expected?.source.includes("within") ? 200 : 20_000 });
  if (expected) await expect(started).rejects.toThrow(expected);
  else await (await started).close();
});
