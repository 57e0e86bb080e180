/*
 * Runs whyNotStarted against a bash script placed where the entry expects the Python interpreter,
 * so real processes, pipes and signals are used without a runtime. A failure arrives as a resolved
 * text, not as a rejection.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { mobileMcpEntry, whyNotStarted } from "./runtime-entry.ts";

test.each([
  ["lists its tools", `read; read; read; echo '{"id": 2, "result": {}}'; exec sleep 60`, null],
  ["lacks a dependency", "echo 'Traceback:\nNo module named mcp' >&2; exit 1", /does not start: No module named mcp$/],
  ["hangs until the person stops it", "exec sleep 60", /aborted/],
])("a runtime that %s", async (_what, python, expected) => {
  const home = mkdtempSync(join(tmpdir(), "velmo-runtime-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, ".venv/bin"), { recursive: true });
  writeFileSync(join(home, ".venv/bin/python"), `#!/bin/bash\n${python}\n`, { mode: 0o755 });
  const entry = mobileMcpEntry({ home, guardFolder: home, server: { guardUrl: "", guardToken: "" } });
  // Only the hanging case is aborted after 200 ms; the others get 20 seconds, so a slow machine
  // doesn't abort them.
  const problem = await whyNotStarted(entry, { signal: AbortSignal.timeout(expected?.source === "aborted" ? 200 : 20_000) });
  if (expected) expect(problem).toMatch(expected);
  else expect(problem).toBeNull();
});
