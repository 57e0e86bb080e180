/*
 * Plays an application exit by closing the guard's pipe, then checks which processes are gone. The
 * display variable must be stubbed before the program with a window and the guard start, since
 * both take it from the environment at that moment.
 */
import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { killOnExit, runMark } from "./kill-on-exit.ts";
import { startProgram } from "./program.ts";

test.runIf(process.platform === "linux")(
  "kills all started programs when the application exits, except for programs with a window",
  async () => {
    const run = (command: string, mark: Record<string, string>) =>
      spawn("sh", ["-c", command], { env: { PATH: process.env.PATH, ...mark }, stdio: ["ignore", "pipe", "ignore"] });
    // `setsid` moves the sleep into its own session, so the mark in its environment has to
    // identify it.
    const own = run("setsid sleep 60 & wait", runMark);
    // `env -i` empties the environment, so only the file lock limit can identify this one.
    const { exited } = startProgram("env", ["-i", "sleep", "60"], { dir: "/", env: process.env });
    const other = run("exec sleep 60", { VELMO_RUN: "another" });
    const screen = createServer().listen(join(mkdtempSync(join(tmpdir(), "screen-")), "socket"));
    vi.stubEnv("WAYLAND_DISPLAY", String(screen.address()));
    const opensWindow = `require("net").connect(process.env.WAYLAND_DISPLAY)`;
    const letter = startProgram(process.execPath, ["-e", opensWindow], { dir: "/", env: process.env });
    // Before it has connected, the guard couldn't tell this program from one without a window.
    await new Promise((resolve) => screen.once("connection", resolve));
    // The pipe stays open until all processes of this command have exited.
    const isOver = new Promise((resolve) => own.stdout.resume().once("close", () => resolve("over")));
    const guard = killOnExit()!;
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect([own.signalCode, other.signalCode]).toEqual([null, null]);
    guard.stdin!.destroy();
    expect(await isOver).toBe("over");
    expect(await exited).toEqual({ code: null });
    expect(other.signalCode).toBe(null);
    other.kill();
    // Signal 0 only checks that the process exists, and throws if it doesn't.
    expect(process.kill(letter.run.pid, 0)).toBe(true);
    process.kill(letter.run.pid);
    expect(await letter.exited).toEqual({ code: null });
    screen.close();
    vi.unstubAllEnvs();
  },
);
