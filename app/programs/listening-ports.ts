/** On which ports this computer listens, and which of them are a run's own: its server may be any grandchild of what was started. */
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { descendantsOf, type Run } from "./process-descendants.ts";
import { processTable } from "./process-table.ts";
import { quickList } from "./processes.ts";

type Port = {
  number: number;
  /** Not reached as 127.0.0.1. */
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
    return descendantsOf(run, await quickList()).flatMap((pid) => heldBy(pid, sockets));
  }
  const { procs, listeners } = await processTable();
  const members = new Set(descendantsOf(run, procs));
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
