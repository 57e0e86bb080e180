/*
 * Runs real shells against a temporary home folder to check how a login shell's PATH is read and
 * merged into `process.env.PATH`. HOME and PATH are stubbed before each test and restored
 * afterwards.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { adoptShellPath, mergePath, parseShellPath, readLoginShellPath } from "./login-path.ts";
import { listProcesses } from "./programs/processes.ts";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "velmo-login-"));
  vi.stubEnv("HOME", home);
  // The empty entry and the duplicate must both disappear: merging starts with `/usr/bin:/bin`.
  vi.stubEnv("PATH", "/usr/bin::/bin:/usr/bin");
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test("adds the folders of the person's terminal first, however long its start-up files take", async () => {
  // The DEBUG trap prints each command before it runs, including the `printf` with the split
  // marker, which must not be parsed as the result.
  const profile = ['echo "Welcome!"', 'export PATH="/opt/mine:./node_modules/.bin:$PATH"', "trap 'echo \"$BASH_COMMAND\"' DEBUG"];
  writeFileSync(join(home, ".bash_profile"), profile.join("\n"));
  vi.stubEnv("SHELL", "/bin/bash");
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const adopting = adoptShellPath();
  // Would fire any time limit based on `setTimeout` while the shell is still starting.
  vi.advanceTimersByTime(600_000);
  vi.useRealTimers();
  expect(process.env.PATH).toMatch(/^\/usr\/bin:\/bin(?!.*\/usr\/bin:)/);
  await adopting;
  expect(process.env.PATH).toMatch(/^\/opt\/mine:(?!.*node_modules).*\/usr\/bin/);
  expect(mergePath(["/a", "", "b", "/a"], ["/c", "/a"])).toBe("/a:/c");
});

test("shell start-up files that hang are killed with their child processes when the application ends", async () => {
  const shell = join(home, "shell");
  // Ignores the milder signals, so only SIGKILL to the process group ends both the shell and
  // `sleep`.
  writeFileSync(shell, "#!/bin/bash\ntrap '' TERM INT HUP\nsleep 300 & echo $! > \"$HOME/pid\"\nwait\n");
  chmodSync(shell, 0o755);
  const began = Date.now();
  expect(await readLoginShellPath({ shell, signal: AbortSignal.timeout(300) })).toBeNull();
  expect(Date.now() - began).toBeLessThan(2_000);
  const pid = Number(readFileSync(join(home, "pid"), "utf8"));
  await vi.waitFor(async () => expect((await listProcesses()).some((item) => item.pid === pid)).toBe(false));
  expect(await readLoginShellPath({ shell: join(home, "missing") })).toBeNull();
  // A single marker means incomplete output: `split` yields two parts, so `after` is undefined.
  expect(parseShellPath("__VELMO_PATH__/a")).toBeNull();
});
