/** Finds listening TCP ports, and which of them belong to a run. A dev server may be any descendant of the started program. */
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { descendantsOf, type Run } from "./process-descendants.ts";
import { processTable } from "./process-table.ts";
import { quickList } from "./processes.ts";

type Port = {
  number: number;
  /** Listens only on `::1`, so it can't be reached at 127.0.0.1. */
  onlyIpv6: boolean;
};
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

/** Linux: all listening sockets by inode. `/proc/<pid>/fd` links to the same inodes. */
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

function portsOfProcess(pid: number, sockets: Map<string, Port>): Port[] {
  return numbersIn(`/proc/${pid}/fd`).flatMap((fd) => {
    const inode = /^socket:\[(\d+)\]$/.exec(attempt(() => readlinkSync(`/proc/${pid}/fd/${fd}`), ""))?.[1];
    return (inode && sockets.get(inode)) || [];
  });
}

/** Ports on which the run's processes listen. */
export async function portsOf(run: Run): Promise<Port[]> {
  if (isLinux) {
    const sockets = linuxSockets();
    return descendantsOf(run, await quickList()).flatMap((pid) => portsOfProcess(pid, sockets));
  }
  const { procs, listeners } = await processTable();
  const members = new Set(descendantsOf(run, procs));
  return [...listeners]
    .filter(([, pids]) => pids.some((pid) => members.has(pid)))
    .map(([number]) => ({ number, onlyIpv6: false }));
}

export async function takenPorts(): Promise<Set<number>> {
  if (isLinux) return new Set([...linuxSockets().values()].map(({ number }) => number));
  return new Set((await processTable()).listeners.keys());
}

/** Whether a visible process owns the port. Processes of other users and of containers aren't visible. */
export async function hasKnownOwner(port: number): Promise<boolean> {
  if (!isLinux) return (await processTable()).listeners.has(port);
  const sockets = linuxSockets();
  return numbersIn("/proc").some((pid) => portsOfProcess(pid, sockets).some(({ number }) => number === port));
}
