import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { killTree } from "./kill-tree.ts";
import { orphansOf } from "./orphans.ts";
import { RUN_MARK, strayMembers } from "./own-processes.ts";
import { listProcesses } from "./processes.ts";
import { startProgram } from "./program.ts";

test.runIf(process.platform !== "win32")("a tree ends whole, also when its leader has gone before", async () => {
  // The grandchild ignores the polite signal and outlives its parent.
  const stubborn = `process.on("SIGTERM",()=>{});setInterval(()=>{},1e3);console.log(process.pid)`;
  const leader = spawn(
    process.execPath,
    [
      "-e",
      `require("child_process").spawn(process.execPath,["-e",${JSON.stringify(stubborn)}],{stdio:"inherit"}).unref();setTimeout(()=>process.exit(),300)`,
    ],
    {
      detached: true,
      stdio: ["ignore", "pipe", "ignore"],
    },
  );
  const exited = once(leader, "exit");
  const [line] = await once(leader.stdout, "data");
  await exited;
  // One that has ended may be listed as a zombie until init has taken note.
  const runs = () => /^\s*[^Z\s]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(line).trim()], { encoding: "utf8" }).stdout);
  expect(runs()).toBe(true);
  expect(await killTree(leader, { graceMs: 200 })).toBe(true);
  expect(runs()).toBe(false);
});

test("an exited shell's processes are those made while its number was its own", () => {
  const shell = { pid: 7, startedAt: 1_000, exitedAt: 2_000 };
  const made = [999, 1_000, 2_000, 2_001, null].map((created, at) => ({ pid: at, ppid: 7, cmd: "", created }));
  expect(orphansOf(shell, made)).toEqual([1, 2]);
});

test.runIf(process.platform === "linux")("a process whose parent has gone belongs to its run, whoever took it in", () => {
  const left = spawn("sleep", ["60"], { env: { ...process.env, [RUN_MARK]: "gone" }, detached: true, stdio: "ignore" });
  expect(strayMembers({ pid: 0, mark: "gone" })).toEqual([left.pid]);
  left.kill();
});

test.runIf(process.platform !== "win32")("a signal ends a program with all it started, and its lines hide secrets", async () => {
  const lines: string[] = [];
  const over = new AbortController();
  // Lengths that no other process has: one ignores the polite signal, the other has left its process group.
  const [stubborn, apart] = [process.pid + 100_000, process.pid + 900_000];
  const script = `printf 'API_KEY='; sleep 0.05; echo hidden; (trap '' TERM; sleep ${stubborn}) & setsid sleep ${apart} & echo ready; wait`;
  const { exited, end } = startProgram("sh", ["-c", script], {
    dir: tmpdir(),
    env: process.env,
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
  const left = (await listProcesses()).filter(({ cmd }) => cmd === `sleep ${stubborn}` || cmd === `sleep ${apart}`);
  expect(left).toEqual([]);
});
