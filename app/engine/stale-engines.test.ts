/*
 * Checks how a leftover engine is recognised by its command line and ended through its recorded
 * port. Shell processes stand in for engines, and the tests share one port file, which they write
 * directly or through the functions under test.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { freePort } from "../programs/ports.ts";
import { createEnginePortFile, isStaleServeCommand } from "./stale-engines.ts";

// The port must match as a whole: neither 409 nor 40960 matches 4096.
test.each([
  ["opencode serve --hostname=127.0.0.1 --port=4096", 4096, true],
  ['"C:\\Velmo\\OPENCODE.EXE" serve --hostname=127.0.0.1 --port=4096 --log-level=INFO', 4096, true],
  ["opencode serve --hostname=127.0.0.1 --port=4096", 409, false],
  ["opencode serve --hostname=127.0.0.1 --port=4096", 40960, false],
  ["opencode run --port=4096", 4096, false],
  [null, 4096, false],
])("%s on %i: %s", (command, port, stale) => expect(isStaleServeCommand(command, port)).toBe(stale));

describe.skipIf(process.platform === "win32")("the record of an engine", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-note-"));
  const file = join(folder, "code-server.json");
  const { rememberCodeServer, cleanupStaleOpencodeServe, forget } = createEnginePortFile(file);
  /** Starts a fake engine that runs a command in another process group. */
  function engine(port: number, { stubborn = false } = {}) {
    // The text after # does nothing in the shell but puts the engine's command line into the
    // process list. The trap makes the shell ignore SIGTERM.
    const script = `${stubborn ? 'trap "" TERM; ' : ""}(exec setsid sleep ${port}) & wait; wait`;
    return spawn("sh", ["-c", `${script} # opencode serve --hostname=127.0.0.1 --port=${port}`], { stdio: "ignore" });
  }

  test("ends that engine with its child processes, and no other engine", async () => {
    const [port, other] = [await freePort(), await freePort()];
    const [left, own] = [engine(port, { stubborn: true }), engine(other)];
    // Gives the shell time to set its trap; before that, SIGTERM would end it.
    await new Promise((resolve) => setTimeout(resolve, 100));
    // A port stored as text is accepted too, because it is converted to a number when read.
    writeFileSync(file, JSON.stringify({ port: String(port) }));
    await cleanupStaleOpencodeServe();
    // SIGTERM is ignored here, so SIGKILL follows after the grace period.
    await expect.poll(() => left.signalCode).toBe("SIGKILL");
    // Both stay null while a process runs.
    expect([own.exitCode, own.signalCode]).toEqual([null, null]);
    expect(existsSync(file)).toBe(false);
    rememberCodeServer(other);
    await cleanupStaleOpencodeServe();
    await expect.poll(() => own.signalCode).toBe("SIGTERM");
  });

  test("stays if it contains another port or an invalid one", async () => {
    rememberCodeServer(4097);
    forget(4096);
    expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ port: 4097, startedBy: process.pid });
    // An invalid port reads as none, so the cleanup returns before it ends or deletes anything.
    for (const port of [0, -1, 1.5, "x"]) {
      writeFileSync(file, JSON.stringify({ port }));
      await cleanupStaleOpencodeServe();
      expect(existsSync(file)).toBe(true);
    }
  });
});
