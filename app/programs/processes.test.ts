import { expect, test } from "vitest";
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
