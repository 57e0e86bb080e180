/*
 * Starts real programs through `startProgram` and checks the output they deliver and which of
 * their processes survive `end` or the registry. Survival is judged from a fresh `listProcesses`
 * call, independently of the code that does the killing. Tests that look for processes by command
 * rely on a shared counter that makes each `sleep` command unique. Most cases need a POSIX shell,
 * and those about detached processes or windows run only on Linux.
 */
import { mkdirSync, mkdtempSync, symlinkSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { orphansOf } from "./process-descendants.ts";
import { supportsMarkers } from "./process-marker.ts";
import { createProcessRegistry } from "./process-registry.ts";
import { listProcesses } from "./processes.ts";
import { startProgram } from "./program.ts";

// With `spy`, the module keeps its real behaviour, but a test can override single functions such
// as `supportsMarkers`.
vi.mock("./process-marker.ts", { spy: true });
afterEach(() => {
  vi.mocked(supportsMarkers).mockRestore();
  vi.unstubAllEnvs();
});

const here = { dir: tmpdir(), env: process.env };
/**
 * Leaves 100 numbers per test process: PID 4321 counts from 1,432,100, PID 4322 from 1,432,200. As
 * seconds, these are over eleven days, so no sleeper ends by itself during a test.
 */
let length = 1_000_000 + process.pid * 100;
/** Each call returns a unique command, so that parallel tests don't find each other's processes. */
const sleeper = () => `sleep ${length++}`;
/**
 * Needs `listProcesses`, because `quickList` leaves `cmd` empty on Linux. The result keeps the
 * order of the arguments, not that of the process list.
 */
const running = async (...commands: string[]) => {
  const now = await listProcesses();
  return commands.filter((command) => now.some(({ cmd }) => cmd === command));
};

// `marks: false` tests the fallback for macOS: process groups and parent PIDs.
test.runIf(process.platform !== "win32").each([true, false])(
  "an abort signal kills a program with all descendants, and secrets in its output are masked (marks: %s)",
  async (marks) => {
    vi.mocked(supportsMarkers).mockReturnValue(marks);
    const lines: string[] = [];
    const over = new AbortController();
    const [stubborn, apart] = [sleeper(), sleeper()];
    // The key's name and its value are written 50 ms apart, so masking has to work across separate
    // writes. An ignored signal stays ignored after `exec`, so the first sleeper survives SIGTERM,
    // and `setsid` takes it out of the process group. `wait` keeps the shell alive until the
    // abort.
    const script = `printf 'API_KEY='; sleep 0.05; echo hidden; (trap '' TERM; exec setsid ${stubborn}) & ${apart} & sleep 0.2; echo ready; wait`;
    const { exited, end } = startProgram("sh", ["-c", script], {
      ...here,
      signal: over.signal,
      graceMs: 100,
      onLine(_stream, line) {
        lines.push(line);
        if (line === "ready") over.abort();
      },
    });
    await exited;
    expect(await end()).toBe(true);
    expect(lines).toEqual(["API_KEY=****", "ready"]);
    expect(await running(stubborn, apart)).toEqual([]);
  },
);

test.runIf(process.platform !== "win32").each([
  [false, ["Name: ", "Ada"]],
  [true, ["Name: Ada"]],
])("emits an unfinished line after a pause, unless wholeLines is set (%s)", async (wholeLines, expected) => {
  const lines: string[] = [];
  const onRawLine = (_stream: string, line: string) => void lines.push(line);
  // `printf` leaves the line open for 0.6 s. Without `wholeLines`, the prompt is delivered by
  // itself in that time, as a person would need it in order to answer.
  await startProgram("sh", ["-c", "printf 'Name: '; sleep 0.6; echo Ada"], { ...here, wholeLines, onRawLine }).exited;
  expect(lines).toEqual(expected);
});

test.runIf(process.platform !== "win32")("of a long output, the beginning and the end are kept", async () => {
  const { exited, text } = startProgram("sh", ["-c", "echo 'Error: no tea'; seq 1 100000; echo Failed"], here);
  await exited;
  // `seq` alone prints 588,895 characters, so a text below 300,000 must have lost its middle. The
  // `s` flag lets `.*` run across line breaks.
  expect(text()).toMatch(/^Error: no tea\n1\n.*\n\[…\]\n\d+\n.*\n100000\nFailed\n$/s);
  expect(text().length).toBeLessThan(300_000);
});

test("the error for a missing program contains its name", async () => {
  const { exited, text, end } = startProgram("no-such-tool", [], here);
  expect((await exited).code).not.toBe(0);
  // `withMark` leaves a missing program unwrapped, so the error names the tool and not `prlimit`.
  expect(text()).toMatch(process.platform === "win32" ? /no-such-tool/ : /spawn no-such-tool ENOENT/);
  expect(await end()).toBe(true);
});

test.runIf(process.platform === "linux")("the registry finds background and detached processes of a task", async () => {
  const book = createProcessRegistry();
  const [watcher, hidden, others] = [sleeper(), sleeper(), sleeper()];
  const start = (owner: string, label: string, script: string) => {
    const { run, exited } = startProgram("bash", ["-c", script], here);
    book.note({ owner, label, run }, exited);
    return exited;
  };
  // The shells exit after 0.1 s at most, but their sleepers go on. "hide" loses its parent, group
  // and environment, so only the marker can still find it. "npm test" leaves nothing running and
  // must vanish from the registry.
  await Promise.all([
    start("ada", "npm run watch", `${watcher} & sleep 0.1`),
    start("ada", "hide", `(setsid env -i ${hidden} &) & sleep 0.1`),
    start("ada", "npm test", "true"),
    start("bob", "serve", `nohup ${others} & sleep 0.1`),
  ]);
  expect(await running(watcher, hidden, others)).toHaveLength(3);
  expect((await book.running(new Set(["ada"]))).map(({ label }) => label)).toEqual(["npm run watch", "hide"]);
  // Programs from earlier turns aren't killed together with those of the current turn.
  book.leave(new Set(["ada"]));
  const later = sleeper();
  await start("ada", "npm run dev", `${later} & sleep 0.1`);
  await book.end(new Set(["ada"]));
  // With owners given, `evenLeft` is false: ada's first two programs are marked as left and bob's
  // isn't chosen, so only `later` is killed.
  expect(await running(watcher, hidden, others, later)).toEqual([watcher, hidden, others]);
  expect((await book.running()).map(({ label }) => label)).toEqual(["npm run watch", "hide", "serve"]);
  // Without owners, `evenLeft` defaults to true, so programs from earlier turns go as well.
  await book.end();
  expect(await running(watcher, hidden, others)).toEqual([]);
});

test.runIf(process.platform === "linux")(
  "kills all descendants, except for programs with a window and terminal multiplexers",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "programs-"));
    // A Unix socket plays the part of the Wayland display; connecting to it is what makes `letter`
    // count as a program with a window.
    const screen = createServer().listen(join(folder, "screen.socket"));
    vi.stubEnv("WAYLAND_DISPLAY", join(folder, "screen.socket"));
    const waits = "setTimeout(() => {}, 1e6)";
    const opensWindow = `require("net").connect(process.env.WAYLAND_DISPLAY, () => console.log("ready")); require("child_process").spawn("sleep", ["1000"])`;
    // The first three merely have a browser-like name in their path and must be killed. `screen`
    // runs the same idle code, so only its name can spare it.
    const programs = {
      "chrome-x/server": waits,
      operator: waits,
      "firefox/oosplash": waits,
      screen: waits,
      letter: opensWindow,
    };
    const pids: Record<string, number> = {};
    const lines = Object.entries(programs).map(([name, code]) => {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      // Every link points to the Node executable, so the programs differ only in path and code.
      symlinkSync(process.execPath, join(folder, name));
      return `'${join(folder, name)}' -e '${code}' & echo "${name} $!"`;
    });
    const isReady = new AbortController();
    const { end } = startProgram("bash", ["-c", `${lines.join("\n")}\nwait`], {
      ...here,
      env: process.env,
      onLine(_stream, line) {
        const [name = "", pid] = line.split(" ");
        if (name === "ready") isReady.abort();
        else pids[name] = Number(pid);
      },
    });
    await vi.waitUntil(() => isReady.signal.aborted, 10_000);
    const livesOn = async () => {
      const now = await listProcesses();
      return Object.keys(programs).filter((name) => now.some(({ pid }) => pid === pids[name]));
    };
    expect(await livesOn()).toEqual(Object.keys(programs));
    expect(await end()).toBe(true);
    expect(await livesOn()).toEqual(["screen", "letter"]);
    // The child of a protected program has to survive too, although it has no window itself.
    const below = (await listProcesses()).filter(({ ppid }) => ppid === pids.letter);
    expect(below.map(({ cmd }) => cmd)).toEqual(["sleep 1000"]);
    // What `end` spared would outlive the test, so it is killed here by PID.
    for (const pid of [pids.screen!, pids.letter!, below[0]!.pid]) process.kill(pid);
    screen.close();
  },
);

test("the orphans of an exited shell are the processes created during its lifetime", () => {
  const shell = { pid: 7, startedAt: 1_000, exitedAt: 2_000 };
  // The index serves as PID: 1 and 2 were created exactly at the start and the exit, which both
  // count. PID 4 has no creation time and is left out.
  const made = [999, 1_000, 2_000, 2_001, null].map((created, at) => ({ pid: at, ppid: 7, cmd: "", created }));
  expect(orphansOf(shell, made)).toEqual([1, 2]);
});
