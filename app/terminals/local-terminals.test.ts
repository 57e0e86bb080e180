/*
 * Runs `LocalTerminals` with real shells on pseudo-terminals. `start` opens a terminal for a page
 * and records its events in mocks; a test then types a line and polls the collected output until
 * the expected text appears. Most tests share one registry, which is emptied after each test but
 * stays usable. The last two tests call the shell helpers directly and start nothing.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { spawn } from "@lydell/node-pty";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { listProcesses } from "../programs/processes.ts";
import { LocalTerminals } from "./local-terminals.ts";
import { lazySpawn } from "./set-up.ts";
import { shellChoices, terminalEnv } from "./shells.ts";

const dir = mkdtempSync(join(tmpdir(), "velmo-terminals-"));
const appOwned = { configHome: "/data/agent-config", dataHome: "/data/agent-store" };
const env = () => ({ PATH: process.env.PATH, HOME: dir, PS1: "$ " });
const make = (more = {}) => new LocalTerminals({ spawn, isAllowedDirectory: () => true, appOwned, env, ...more });
const terminals = make();
afterEach(() => terminals.closeAll());
afterAll(() => rmSync(dir, { recursive: true, force: true }));

function start(owner = 1, registry = terminals, size: { cols?: unknown; rows?: unknown } = {}) {
  const onData = vi.fn();
  const onExit = vi.fn();
  // `size` comes last, so an explicit `rows: undefined` replaces the 24 and reaches the registry.
  const opened = registry.start({ dir, cols: 80, rows: 24, ...size, owner, onData, onExit });
  if (!opened.ok) throw new Error(opened.error);
  const { id } = opened;
  const text = () => onData.mock.calls.map(([, data]) => data).join("");
  return { id, onData, onExit, text, type: (line: string) => registry.write(id, owner, `${line}\r`) };
}
const shows = (shell: ReturnType<typeof start>, text: string) =>
  vi.waitFor(() => expect(shell.text()).toContain(text), { timeout: 10_000 });

test("a terminal can only be used by its own page", async () => {
  const { id, onExit, type } = start(1);
  expect(terminals.list(dir, 2)).toEqual([]);
  expect([terminals.write(id, 2, "exit\r"), terminals.resize(id, 2, 100, 30), terminals.close(id, 2)]).toEqual([
    false,
    false,
    false,
  ]);
  expect(terminals.write(id, 1, "x".repeat(65_537))).toBe(false);
  type("exit 0");
  await vi.waitFor(() => expect(onExit).toHaveBeenCalledWith(id, { code: 0, signal: null, reason: "The shell ended." }), 10_000);
  // The ended terminal is still registered, but it no longer accepts input or a new size.
  expect([type("ls"), terminals.resize(id, 1, 100, 30)]).toEqual([false, false]);
});

test("a page may have eight terminals, including ended ones, and other pages have their own limit", async () => {
  const first = start();
  first.type("exit");
  for (let more = 1; more < 8; more++) start();
  // Waits until the first shell has ended, to show that an ended terminal still counts: it and the
  // seven others make eight.
  await vi.waitFor(() => expect(first.onExit).toHaveBeenCalled(), 10_000);
  expect(() => start()).toThrow("You have 8 terminals open; close one to open another.");
  start(2);
  terminals.closeOwnedBy(1);
  expect([terminals.list(dir, 1).length, terminals.list(dir, 2).length]).toEqual([0, 1]);
});

test("listed output has been sent, and a closed terminal sends nothing more", async () => {
  // Batches are only sent when the terminals are listed.
  const slow = make({ flushMs: 60_000, keepChars: 50 });
  const shell = start(1, slow);
  // The terminal also echoes the typed line. The sum keeps `end-2` out of that echo, so only the
  // real output matches.
  shell.type("seq 1 100; echo end-$((1 + 1))");
  const listed = await vi.waitFor(() => {
    const [terminal] = slow.list(dir, 1);
    expect(terminal?.buffer).toContain("end-2");
    return terminal;
  }, 10_000);
  // The stored text is cut only when it exceeds 100 characters, twice `keepChars`, so `list`
  // itself has to cut it to the last 50.
  expect(listed?.buffer).toHaveLength(50);
  expect(shell.onData.mock.lastCall?.[2]).toBe(listed?.end);
  expect(shell.text()).toHaveLength(listed?.end ?? 0);
  const calls = shell.onData.mock.calls.length;
  shell.type("echo late");
  slow.close(shell.id, 1);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(shell.onData).toHaveBeenCalledTimes(calls);
  expect(shell.onExit).not.toHaveBeenCalled();
});

test("a program that is still saving when its terminal is closed can finish", async () => {
  const shell = start();
  const saved = join(dir, "saved.txt");
  // The split word keeps `ready` out of the echoed line. Saving takes 1.5 s, longer than the 600
  // ms between SIGTERM and SIGKILL.
  shell.type(`sh -c 'trap "sleep 1.5; echo all > ${saved}; exit" HUP; echo rea""dy; while :; do sleep 0.1; done'`);
  await shows(shell, "ready");
  // `closeAll` would not do here: it aborts the time for saving, and the program would be killed
  // before it writes.
  terminals.closeOwnedBy(1);
  await vi.waitFor(() => expect(readFileSync(saved, "utf8")).toBe("all\n"), 10_000);
});

test("processes that ignore SIGHUP end with their terminal, in the foreground and background", async () => {
  // An empty trap ignores the signal, so only SIGKILL ends this program. The echoed line has `$$`
  // instead of digits, so the pattern below can't match it.
  const stubborn = "sh -c 'trap \"\" HUP TERM; echo pid-$$-; while :; do sleep 0.2; done'";
  const shells = [start(), start()];
  shells[0]!.type(stubborn);
  // The subshell ends at once, so the program is no longer a child of the shell and has to be
  // found by its terminal.
  shells[1]!.type(`(${stubborn} &)`);
  const pids = await vi.waitFor(() => {
    const found = shells.map((shell) => Number(/pid-(\d+)-/.exec(shell.text())?.[1]));
    expect(found.every(Boolean)).toBe(true);
    return found;
  }, 10_000);
  terminals.closeOwnedBy(1);
  // Cuts short the wait of up to 60 s that the line above began, and also waits for those
  // terminals to end.
  await terminals.closeAll();
  const running = (await listProcesses()).map(({ pid }) => pid);
  expect(pids.filter((pid) => running.includes(pid))).toEqual([]);
});

// `stty size` prints rows first. Unusable values become 80 columns or 24 rows; others are rounded
// and limited to 20–500 columns and 5–200 rows. So 1000 by 30.4 gives `30 500`.
test.each([
  [{ cols: "wide", rows: 2 }, "5 80"],
  [{ cols: 10, rows: undefined }, "24 20"],
  [{ cols: 1000, rows: 30.4 }, "30 500"],
])("a size of %j becomes %s", async (size, told) => {
  const shell = start(1, terminals, size);
  shell.type("stty size");
  await shows(shell, told);
});

test("reports a missing pseudo-terminal library, and tries to load it only once", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const load = vi.fn(() => {
    throw new Error("no such module");
  });
  const without = make({ spawn: lazySpawn(load) });
  const sentence = "Could not start a shell: The terminal could not be loaded: no such module";
  // Each start tries the shells in turn, so the spawn function may run more than twice, yet the
  // library is loaded once.
  for (const _again of [1, 2]) expect(() => start(1, without)).toThrow(sentence);
  expect(load).toHaveBeenCalledTimes(1);
  expect(warn).toHaveBeenCalledTimes(1);
  warn.mockRestore();
});

test("the shell gets the person's environment without the application's variables", () => {
  const own = { velmo_code: "1", OPENCODE_SERVER_PASSWORD: "x", ELECTRON_RUN_AS_NODE: "1", GONE: undefined };
  const kept = { LANG: "en", XDG_DATA_HOME: "/home/ada/data", SSH_AUTH_SOCK: "/run/agent" };
  // `XDG_CONFIG_HOME` is dropped because it holds the application's own folder. `XDG_DATA_HOME`
  // points elsewhere, so it is kept.
  expect(terminalEnv({ ...own, ...kept, XDG_CONFIG_HOME: appOwned.configHome }, appOwned)).toEqual({
    ...kept,
    TERM: "xterm-256color",
    COLORTERM: "truecolor",
  });
});

test("returns the shells in order of preference", () => {
  const own = join(dir, "fish");
  writeFileSync(own, "");
  const programs = (platform: NodeJS.Platform, given: NodeJS.ProcessEnv) =>
    shellChoices(platform, given).map(({ program, title }) => `${title}: ${program}`);
  expect(programs("linux", { SHELL: own })).toEqual([`fish: ${own}`, "bash: /bin/bash", "sh: /bin/sh"]);
  // A bare name in `SHELL` is not used, unlike the full path of an existing file above.
  expect(programs("darwin", { SHELL: "fish" })).toEqual(["bash: /bin/bash", "sh: /bin/sh"]);
  expect(programs("win32", { ComSpec: "C:\\cmd.exe" })).toEqual([
    "PowerShell: powershell.exe",
    "Command Prompt: C:\\cmd.exe",
    "Command Prompt: cmd.exe",
  ]);
});
