/*
 * Feeds fixed text to the parsers for the Windows tools and runs the kill loop against a real `sh`
 * process. The parser cases start no process, so they run on every system. The kill case is
 * skipped on Windows, where `endUntilGone` isn't meant to be used.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { fromNetstat } from "./process-table.ts";
import { endUntilGone, fromWindowsListing, missedByTaskkill } from "./processes.ts";

test("parses the process list of Windows: one process, several, or none", () => {
  const row = { ProcessId: 5, ParentProcessId: 1, CommandLine: "opencode.exe serve", Created: 7 };
  const read = { pid: 5, ppid: 1, cmd: "opencode.exe serve", created: 7 };
  expect(fromWindowsListing(JSON.stringify(row))).toEqual([read]);
  // A missing parent becomes 0 and a null command an empty string. `null` and `{}` have no integer
  // `ProcessId` and are dropped.
  expect(fromWindowsListing(JSON.stringify([row, { ProcessId: 6, CommandLine: null }, null, {}]))).toEqual([
    read,
    { pid: 6, ppid: 0, cmd: "", created: null },
  ]);
  expect([fromWindowsListing("\r\n"), fromWindowsListing("Error")]).toEqual([[], []]);
});

test("parses netstat in any language, for IPv4 and IPv6", () => {
  const printed = [
    "  Proto  Lokale Adresse         Remoteadresse          Status           PID",
    "  TCP    0.0.0.0:3000           0.0.0.0:0              ABHÖREN         41",
    "  TCP    127.0.0.1:3000         127.0.0.1:50000        HERGESTELLT     42",
    "  TCP    [::1]:5173             [::]:0                 ABHÖREN         43",
    "  TCP    [::]:3000              [::]:0                 ABHÖREN         41",
    "  UDP    0.0.0.0:5353           *:*                                    44",
  ];
  // The second row drops out because its remote port is 50000, not 0. PID 41 listens on port 3000
  // twice, for IPv4 and IPv6, but is listed once.
  expect([...fromNetstat(printed.join("\r\n"))]).toEqual([
    [3000, [41]],
    [5173, [43]],
  ]);
});

test("finds processes of a Git Bash command that taskkill missed", () => {
  const listed = [
    "      PID    PPID    PGID     WINPID   TTY         UID    STIME COMMAND",
    "     1201       1    1201      41000  ?         197609 10:12:04 /usr/bin/bash",
    "     1202    1201    1201      42000  ?         197609 10:12:04 /usr/bin/sh",
    "S    1203    1202    1201      43000  ?         197609 10:12:05 /c/Program Files/nodejs/node",
    "     1301       1    1301      51000  pty0      197609 09:00:00 /usr/bin/bash",
    "     1302    1301    1301        700  pty0      197609 09:00:00 /c/Velmo/Velmo",
  ].join("\n");
  const said = [
    "ERFOLGREICH: Der Prozess mit PID 41000 (untergeordnetem Prozess von PID 40000) wurde beendet.",
    "ERFOLGREICH: Der Prozess mit PID 40000 (untergeordnetem Prozess von PID 700) wurde beendet.",
  ].join("\r\n");
  // PID 41000 was ended, so its group 1201 counts as killed, and 42000 and 43000 are what is left
  // of it. Without leaving out 700, group 1301 would count too and 51000 would be returned.
  expect(missedByTaskkill(listed, said, 700)).toEqual([42000, 43000]);
  expect(missedByTaskkill("", said, 700)).toEqual([]);
});

test.runIf(process.platform !== "win32")("kills a process even if the first listing takes longer than all timeouts", async () => {
  const stubborn = spawn("sh", ["-c", "trap '' TERM; echo ready; while :; do sleep 0.1; done"]);
  // "ready" is printed after the trap is set, so SIGTERM can't arrive before the shell ignores it.
  await once(stubborn.stdout, "data");
  let listings = 0;
  const find = async () => {
    // 1,300 ms exceeds the grace period of 100 ms plus the 1,000 ms allowed after SIGKILL.
    // Counting from before this listing would use up both at once.
    if (!listings++) await pause(1_300);
    return stubborn.signalCode ? [] : [stubborn.pid!];
  };
  expect(await endUntilGone(find, { graceMs: 100 })).toBe(true);
  expect(stubborn.signalCode).toBe("SIGKILL");
});
