/*
 * Tests how leftover dev servers are recognised and ended. Made-up process tables go through
 * matchLeftovers without touching a real process. The last test starts two real servers and lets
 * killLeftovers choose between them, while a replaced process.kill throws for a wrong target.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import type { RunningProcess } from "../../programs/processes.ts";
import { folderWith } from "./fixture.ts";
import { killLeftovers, matchLeftovers } from "./stale-servers.ts";

const noted = { pid: 10, port: 5173, dir: "C:\\Work\\Shop" };
const proc = (pid: number, ppid: number, cmd: string, cwd?: string): RunningProcess & { cwd?: string } => ({
  pid,
  ppid,
  cmd,
  cwd,
});

// Each row gives the processes, the ids listening on port 5173 and the ids expected back. In the
// first, 2 and 3 both match, but 3 is dropped because its parent 2 matched too. Port 51730 fails
// because no further digit may follow 5173.
test.each<[string, RunningProcess[], number[], number[]]>([
  [
    "the top of its tree",
    [
      proc(2, 1, "npm run dev --port 5173 --strictPort --host 127.0.0.1"),
      proc(3, 2, "node c:/work/shop/node_modules/vite --port 5173"),
    ],
    [3],
    [2],
  ],
  ["a server that names only its folder", [proc(4, 1, "node c:/work/shop/server.js")], [4], [4]],
  [
    "a server identified by its working folder",
    [proc(10, 1, "npm start"), proc(11, 10, "node server.js", "C:/Work/Shop")],
    [11],
    [11],
  ],
  ["another folder on that port", [proc(5, 1, "node /other/server.js --port 5173", "/other")], [5], []],
  ["another port", [proc(6, 1, "vite --port 51730 --strictPort --host 127.0.0.1")], [], []],
  ["a program that has reused the process id", [proc(10, 1, "editor")], [], []],
])("%s", (_name, procs, listening, expected) => {
  expect(matchLeftovers([noted], { procs, listeners: new Map([[5173, listening]]) })).toEqual(expected);
});

const SERVER = `process.on("SIGTERM", () => {});require("http").createServer().listen(0,"127.0.0.1",function(){console.log(this.address().port)})`;

test.runIf(process.platform !== "win32")(
  "kills a leftover server that ignores SIGTERM, and no other program's server",
  { timeout: 30_000 },
  async () => {
    const dir = folderWith({});
    const start = async () => {
      // A detached child leads its own process group, whose id equals its pid. That is why the
      // signal below goes to the negative pid.
      const child = spawn(process.execPath, ["-e", SERVER], { cwd: dir, detached: true, stdio: ["ignore", "pipe", "ignore"] });
      const [port] = await once(child.stdout!, "data");
      return { child, port: Number(String(port)) };
    };
    const [forgotten, other] = await Promise.all([start(), start()]);
    // The system may have reused a stored id. So only this server may be signalled, and never -1, which means every process.
    const signalled = vi.spyOn(process, "kill").mockImplementation((pid, name) => {
      if (pid !== -forgotten.child.pid!) throw new Error(`signalled ${pid}`);
      return forgotten.child.kill(name as NodeJS.Signals) as true;
    });
    // Listen before the kill, or the exit event could pass unnoticed and the wait would never end.
    const gone = once(forgotten.child, "exit");
    // The port is right but the folder isn't the one this server runs in, so it must survive.
    const elsewhere = { pid: other.child.pid!, port: other.port, dir: folderWith({}) };
    // The stored id 1 is wrong on purpose of the check: port and working folder alone must lead to
    // the server.
    expect(await killLeftovers([{ pid: 1, port: forgotten.port, dir }, elsewhere])).toEqual([forgotten.child.pid]);
    await gone;
    expect(new Set(signalled.mock.calls.map(([pid]) => pid))).toEqual(new Set([-forgotten.child.pid!]));
    signalled.mockRestore();
    expect(other.child.exitCode).toBeNull();
    other.child.kill("SIGKILL");
  },
);
