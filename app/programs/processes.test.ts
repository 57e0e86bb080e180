import { expect, test } from "vitest";
import { fromNetstat } from "./process-table.ts";
import { fromWindowsListing } from "./processes.ts";

test("reads what Windows lists: one process, several, or nothing", () => {
  const row = { ProcessId: 5, ParentProcessId: 1, CommandLine: "opencode.exe serve", Created: 7 };
  const read = { pid: 5, ppid: 1, cmd: "opencode.exe serve", created: 7 };
  expect(fromWindowsListing(JSON.stringify(row))).toEqual([read]);
  expect(fromWindowsListing(JSON.stringify([row, { ProcessId: 6, CommandLine: null }, null, {}]))).toEqual([
    read,
    { pid: 6, ppid: 0, cmd: "", created: null },
  ]);
  expect([fromWindowsListing("\r\n"), fromWindowsListing("Error")]).toEqual([[], []]);
});

test("finds who listens on Windows, whatever its language and by either kind of address", () => {
  const printed = [
    "  Proto  Lokale Adresse         Remoteadresse          Status           PID",
    "  TCP    0.0.0.0:3000           0.0.0.0:0              ABHÖREN         41",
    "  TCP    127.0.0.1:3000         127.0.0.1:50000        HERGESTELLT     42",
    "  TCP    [::1]:5173             [::]:0                 ABHÖREN         43",
    "  TCP    [::]:3000              [::]:0                 ABHÖREN         41",
    "  UDP    0.0.0.0:5353           *:*                                    44",
  ];
  expect([...fromNetstat(printed.join("\r\n"))]).toEqual([
    [3000, [41]],
    [5173, [43]],
  ]);
});
