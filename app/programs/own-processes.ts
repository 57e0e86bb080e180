/**
 * Which processes belong to a project's run, and on which ports they listen. A server may be any grandchild of the command that
 * was started, and one that went its own way keeps the run's mark in its environment.
 */
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { processTable } from "./process-table.ts";
import type { RunningProcess } from "./processes.ts";

/** The variable that marks every process of a run. */
export const RUN_MARK = "VELMO_RUN";

export type Run = { pid: number; mark: string };
type Port = {
  number: number;
  /** Not reached as 127.0.0.1. */
  onlyIpv6: boolean;
};
type Process = Pick<RunningProcess, "pid" | "ppid" | "group">;

const isLinux = process.platform === "linux";

function attempt<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}

const numbersIn = (folder: string) =>
  attempt(() => readdirSync(folder), []).flatMap((name) => (/^\d+$/.test(name) ? [Number(name)] : []));

function linuxProcesses(): Process[] {
  return numbersIn("/proc").flatMap((pid) => {
    const stat = attempt(() => readFileSync(`/proc/${pid}/stat`, "utf8"), "");
    const [state, ppid, group] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    return !stat || state === "Z" || state === "X" ? [] : [{ pid, ppid: Number(ppid), group: Number(group) }];
  });
}

const hasMark = (pid: number, mark: string) =>
  isLinux && attempt(() => readFileSync(`/proc/${pid}/environ`, "latin1"), "").includes(`${RUN_MARK}=${mark}\0`);

/** A browser that the project opened for the person is the person's from then on; one that only a program drives is not. */
function isPersonsBrowser(pid: number): boolean {
  if (!isLinux) return false;
  const [program = "", ...args] = attempt(() => readFileSync(`/proc/${pid}/cmdline`, "utf8"), "").split("\0");
  const isBrowser = /(?:^|\/)(?:google-)?(?:chrom|firefox|brave|msedge|microsoft-edge|opera|vivaldi|epiphany)/i.test(program);
  return isBrowser && !args.some((arg) => /^--(?:headless|remote-debugging)/.test(arg));
}

/** Everything that a run started and that still lives. */
function membersOf({ pid, mark }: Run, processes: readonly Process[]): number[] {
  const found = new Set<number>();
  const add = (item: number) => {
    if (item <= 1 || found.has(item) || isPersonsBrowser(item)) return;
    found.add(item);
    for (const { pid: child, ppid } of processes) if (ppid === item) add(child);
  };
  // Where a parent has gone, a process above this one took its children in, and only the mark still tells.
  const parents = new Map(processes.map((item) => [item.pid, item.ppid]));
  const above = new Set([0, 1]);
  for (let at = process.pid; !above.has(at); at = parents.get(at) ?? 0) above.add(at);
  for (const item of processes) {
    // A run that could not be started has no number, and 0 is the group of the system's own processes.
    const isOwn = pid > 0 && (item.pid === pid || item.group === pid);
    if (isOwn || (above.has(item.ppid) && hasMark(item.pid, mark))) add(item.pid);
  }
  return [...found];
}

/** What Linux says of every socket that listens: its port, by the number that its owner holds it under. */
function linuxSockets(): Map<string, Port> {
  const sockets = new Map<string, Port>();
  for (const file of ["tcp", "tcp6"]) {
    for (const line of attempt(() => readFileSync(`/proc/net/${file}`, "utf8"), "")
      .split("\n")
      .slice(1)) {
      const [, local = "", , state, , , , , , inode = ""] = line.trim().split(/\s+/);
      if (state !== "0A") continue;
      const [address = "", port = ""] = local.split(":");
      const onlyIpv6 = file === "tcp6" && address === "00000000000000000000000001000000";
      sockets.set(inode, { number: Number.parseInt(port, 16), onlyIpv6 });
    }
  }
  return sockets;
}

function heldBy(pid: number, sockets: Map<string, Port>): Port[] {
  return numbersIn(`/proc/${pid}/fd`).flatMap((fd) => {
    const inode = /^socket:\[(\d+)\]$/.exec(attempt(() => readlinkSync(`/proc/${pid}/fd/${fd}`), ""))?.[1];
    return (inode && sockets.get(inode)) || [];
  });
}

/** The ports on which a run's own processes listen. */
export async function portsOf(run: Run): Promise<Port[]> {
  if (isLinux) {
    const sockets = linuxSockets();
    return membersOf(run, linuxProcesses()).flatMap((pid) => heldBy(pid, sockets));
  }
  const { procs, listeners } = await processTable();
  const members = new Set(membersOf(run, procs));
  return [...listeners]
    .filter(([, pids]) => pids.some((pid) => members.has(pid)))
    .map(([number]) => ({ number, onlyIpv6: false }));
}

/** Every port of this computer that somebody listens on. */
export async function takenPorts(): Promise<Set<number>> {
  if (isLinux) return new Set([...linuxSockets().values()].map(({ number }) => number));
  return new Set((await processTable()).listeners.keys());
}

/** Whether a process that can be seen holds the port; those of other people and of containers can't. */
export async function hasKnownOwner(port: number): Promise<boolean> {
  if (!isLinux) return (await processTable()).listeners.has(port);
  const sockets = linuxSockets();
  return numbersIn("/proc").some((pid) => heldBy(pid, sockets).some(({ number }) => number === port));
}

/** The members of a run that a signal to its process group would miss. Only Linux tells them. */
export const strayMembers = (run: Run): number[] => {
  if (!isLinux) return [];
  const processes = linuxProcesses();
  const groups = new Map(processes.map(({ pid, group }) => [pid, group]));
  return membersOf(run, processes).filter((pid) => groups.get(pid) !== run.pid);
};
