/*
 * Drives the engine host with a shell script in place of the engine's program, so that a start can
 * fail or hang on demand while the processes and files are real. One temporary folder per test
 * serves as data, program and project folder. The tests start the host, then check the returned
 * reason, the number of runs recorded on disk and what was closed.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createCommands } from "./commands/commands.ts";
import { createEngineHost } from "./engine-host.ts";
import { engineFolder, OPENCODE_EXE } from "./find-engine.ts";
import { createEnginePortFile } from "./stale-engines.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmo-engine-host-"));
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

describe.skipIf(process.platform === "win32")("an engine that cannot start", () => {
  /** Creates a fake engine program that records each run and executes `script`. */
  function hostWith({ script = "exit 3", token = "ada:1" as string | null, missing = false } = {}) {
    writeFileSync(join(folder, OPENCODE_EXE), `#!/bin/sh\necho ran >> "${folder}/runs"\n${script}\n`);
    chmodSync(join(folder, OPENCODE_EXE), 0o755);
    // `close` is looked up when `start` runs, after `tools` is assigned. Every start hands out the
    // same spy, so equal call counts mean that each opened tool set was closed.
    const tools = { start: vi.fn(async () => ({ entries: {}, close: tools.close })), close: vi.fn(async () => {}) };
    // Kept in an object because the host reads the token again at each call, so a test can change
    // the account during a start.
    const account = { token };
    const host = createEngineHost({
      dataFolder: folder,
      routes: { code: "http://127.0.0.1:1" },
      modelOverride: null,
      offline: true,
      readToken: async () => account.token,
      findEngine: () => (missing ? null : folder),
      productSite: "https://velmo.example",
      projectFolder: () => folder,
      instructionsPath: () => join(folder, "instructions.md"),
      beforeUse: async () => {},
      portFile: createEnginePortFile(join(folder, "code-server.json")),
      commands: createCommands(),
    });
    host.lendTools({ label: "tools", ...tools });
    // Splitting gives one piece more than there are runs: "ran\nran\n" has three pieces, so two
    // runs.
    const runs = () =>
      existsSync(join(folder, "runs")) ? readFileSync(join(folder, "runs"), "utf8").split("ran").length - 1 : 0;
    return { host, tools, runs, account };
  }

  test.each([
    [{ token: null }, "auth", 0],
    [{ missing: true }, "missing", 0],
    // Each start tries a second port, in case the first was taken.
    [{ script: "exit 3" }, "failed", 4],
  ])("%j: returns the reason, closes what it opened, and starts again at the next request", async (how, reason, times) => {
    const { host, tools, runs } = hostWith(how);
    // Two starts with two attempts each make the 4 runs of the "failed" case. Without a token or
    // program, the start ends before a process is spawned.
    for (const _again of [1, 2]) expect(await host.startForStudio(null)).toEqual({ ok: false, reason });
    // A start rejects before its resources are closed. This waits for that cleanup, which the
    // checks below depend on.
    await host.shutdownCodeAgent();
    expect(runs()).toBe(times);
    expect(tools.close).toHaveBeenCalledTimes(tools.start.mock.calls.length);
    expect(existsSync(join(folder, "code-server.json"))).toBe(false);
  });

  test("reports damaged task data once, and moves it to a backup for the next start", async () => {
    const store = join(folder, "agent-store/opencode");
    mkdirSync(store, { recursive: true });
    for (const name of ["opencode.db", "opencode.db-wal"]) writeFileSync(join(store, name), "garbage");
    // The message appears only while the database file exists, so the start after the backup fails
    // for an ordinary reason.
    const { host } = hostWith({ script: `test -e "${store}/opencode.db" && echo "file is not a database" >&2; exit 1` });
    // The host makes the backup only for a start that has a window.
    const window = {} as never;
    const damaged = { ok: false, reason: "damaged" };
    // Both calls share one run and get its error. The second finds no files left to move, but
    // still reports the damage.
    expect(await Promise.all([host.restart(window), host.startForStudio(window)])).toEqual([damaged, damaged]);
    expect(await host.startForStudio(window)).toEqual({ ok: false, reason: "failed" });
    const [aside] = readdirSync(store);
    expect(readdirSync(join(store, aside!))).toEqual(["opencode.db", "opencode.db-wal"]);
  });

  test("ends and is never used if the account changes while it starts", async () => {
    // With `exec`, `sleep` replaces the shell, so killing the process leaves no child behind.
    const { host, runs, account } = hostWith({ script: "exec sleep 60" });
    const stopped = vi.fn();
    host.events.on("stopped", stopped);
    const started = host.startForStudio(null);
    // By the time the process runs, the run has its token. `holdTo` ignores a run without one.
    await expect.poll(runs).toBe(1);
    account.token = null;
    host.holdTo(null);
    expect(await started).toEqual({ ok: false, reason: "auth" });
    expect(stopped).toHaveBeenCalledTimes(1);
    expect(host.codeServerOrigin()).toBeNull();
  });
});

test("uses the first folder that has the engine, also when the development override has another file name", () => {
  const places = { shipped: join(folder, "app"), home: join(folder, "home"), override: join(folder, "other-name") };
  expect(engineFolder({ ...places, override: undefined, platform: "win32", env: {} })).toBeNull();
  writeFileSync(join(folder, OPENCODE_EXE), "");
  // The override names a file that doesn't exist here, yet its parent folder is found through the
  // engine's usual file name.
  expect(engineFolder(places)).toBe(folder);
});
