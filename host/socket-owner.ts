import { readdir, readFile, readlink } from "node:fs/promises";
import type { Socket } from "node:net";

/**
 * Whether the client of a loopback connection is one of these processes or their descendants. Other accounts and programs of the computer
 * can connect to a loopback port, too. Only Linux tells whose connection it is: elsewhere returns true.
 */
export async function isClientOf(
  { remoteAddress, remotePort, localPort }: Socket,
  owners: readonly (number | undefined)[],
): Promise<boolean> {
  if (process.platform !== "linux") return true;
  // Spoofing: another account can connect from 127.0.0.2, with the port number of an owner's connection.
  if (remoteAddress !== "127.0.0.1") return false;
  const inode = await inodeOf(remotePort, localPort);
  if (!inode) return false;
  const parents = await parentsById();
  const descends = (pid: number | undefined): boolean => Boolean(pid) && (owners.includes(pid) || descends(parents.get(pid!)));
  for (const pid of [...parents.keys()].filter(descends)) if (await hasOpen(pid, `socket:[${inode}]`)) return true;
  return false;
}

/** Returns the inode of the socket that connects these two ports, as seen from the first one. */
async function inodeOf(from = 0, to = 0): Promise<string | undefined> {
  const address = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  const lines = (await readFile("/proc/net/tcp", "utf8")).split("\n").map((line) => line.trim().split(/\s+/));
  return lines.find(([, local, remote]) => local === address(from) && remote === address(to))?.[9];
}

/** Returns the parent of each running process. */
async function parentsById(): Promise<Map<number, number>> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const parents = new Map<number, number>();
  for (const pid of pids) {
    // The process may have ended. Its name, in parentheses, may contain spaces.
    const stat = await readFile(`/proc/${pid}/stat`, "utf8").catch(() => "");
    const parent = /^.*\) \S (\d+)/s.exec(stat)?.[1];
    if (parent) parents.set(Number(pid), Number(parent));
  }
  return parents;
}

async function hasOpen(pid: number, file: string): Promise<boolean> {
  const folder = `/proc/${pid}/fd`;
  // The process may have ended, or closed a file.
  const names = await readdir(folder).catch(() => []);
  const files = await Promise.all(names.map((name) => readlink(`${folder}/${name}`).catch(() => "")));
  return files.includes(file);
}
