import { win32 } from "node:path";
import { SYSTEM32 } from "../common/commands.ts";
import { listProcesses, type RunningProcess, systemOutput } from "./processes.ts";

export type ProcessTable = { procs: (RunningProcess & { cwd?: string })[]; listeners: Map<number, number[]> };
type Listeners = ProcessTable["listeners"];

/** All processes, and which of them listen on which port. Empty if the system tools fail. */
export function processTable(): Promise<ProcessTable> {
  return process.platform === "win32" ? windowsTable() : posixTable();
}

async function windowsTable(): Promise<ProcessTable> {
  const [procs, sockets] = await Promise.all([listProcesses(), systemOutput(win32.join(SYSTEM32, "netstat.exe"), ["-ano"])]);
  return { procs, listeners: fromNetstat(sockets) };
}

/** Parses `netstat -ano`. The state column ("LISTENING") is localised, so listening sockets are recognised by their remote port 0. */
export function fromNetstat(sockets: string): Listeners {
  const listeners: Listeners = new Map();
  for (const [, port, pid] of sockets.matchAll(/^\s*TCP\s+\S+:(\d+)\s+\S+:0\s.*?(\d+)\s*$/gm)) {
    note(listeners, Number(port), Number(pid));
  }
  return listeners;
}

async function posixTable(): Promise<ProcessTable> {
  const [procs, sockets] = await Promise.all([listProcesses(), systemOutput("lsof", ["-nP", "-iTCP", "-sTCP:LISTEN", "-Fpn"])]);
  const listeners: Listeners = new Map();
  eachName(sockets, (pid, name) => note(listeners, Number(/:(\d+)$/.exec(name)?.[1]), pid));
  return { procs, listeners };
}

/** Parses `lsof -F pn`: a `p<pid>` line, followed by an `n<name>` line for each open file of this process. */
export function eachName(text: string, take: (pid: number, name: string) => void) {
  let pid = 0;
  for (const line of text.split("\n")) {
    if (line.startsWith("p")) pid = Number(line.slice(1));
    else if (line.startsWith("n") && pid) take(pid, line.slice(1));
  }
}

function note(listeners: Listeners, port: number, pid: number) {
  if (port) listeners.set(port, [...new Set([...(listeners.get(port) ?? []), pid])]);
}
