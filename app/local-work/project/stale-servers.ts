import { realFolder } from "../../common/file-stats.ts";
import { eachName, type ProcessTable, processTable } from "../../programs/process-table.ts";
import { endProcesses, endWindowsTree, type RunningProcess, systemOutput } from "../../programs/processes.ts";

/** A dev server, as stored when it was started. */
type NotedServer = { pid: number; port: number; dir: string };

/**
 * Adds the working folder of processes that listen on a port. Many servers have neither folder nor port on their command line, but all run
 * in their project's folder.
 */
async function nameFolders({ procs, listeners }: ProcessTable) {
  const listening = [...listeners.values()].flat();
  if (process.platform === "win32" || !listening.length) return;
  const folders = new Map<number, string>();
  const held = await systemOutput("lsof", ["-a", "-d", "cwd", "-p", listening.join(","), "-Fpn"]);
  eachName(held, (pid, name) => folders.set(pid, name));
  for (const found of procs) found.cwd = folders.get(found.pid);
}

const normalised = (text: string) => text.replaceAll("\\", "/").toLowerCase();
const VITE_FLAGS = "--strictport --host 127.0.0.1";

/**
 * Returns stored dev servers that are still running: the top process of each tree. They are identified by port and folder, never by process
 * id alone, because the system reuses ids.
 */
export function matchLeftovers(noted: NotedServer[], { procs, listeners }: ProcessTable): number[] {
  const byPid = new Map(procs.map((item) => [item.pid, item]));
  const ancestors = (pid: number) => {
    const above: number[] = [];
    for (let at = byPid.get(pid)?.ppid; at && byPid.has(at) && above.length < 50; at = byPid.get(at)?.ppid) above.push(at);
    return above;
  };
  const matched = new Set<number>();
  for (const { port, dir } of noted) {
    if (!port || !dir) continue;
    const folder = normalised(dir);
    const portFlag = new RegExp(`(?:--port[= ]|-p |:)${port}(?!\\w)`);
    const listening = new Set(listeners.get(port));
    for (const { pid, cmd, cwd } of procs) {
      const line = normalised(cmd);
      const named = line.includes(folder);
      if (portFlag.test(cmd) && (named || line.includes(VITE_FLAGS))) matched.add(pid);
      if (listening.has(pid) && (named || (cwd !== undefined && normalised(cwd) === folder))) matched.add(pid);
    }
  }
  return [...matched].filter((pid) => !ancestors(pid).some((above) => matched.has(above)));
}

/** Ends dev servers that an earlier run left behind. Returns their process ids. */
export async function killLeftovers(noted: NotedServer[] | null | undefined): Promise<number[]> {
  if (!noted?.length) return [];
  // The system reports a process's folder with symbolic links resolved.
  const known = noted.flatMap((server) => [server, { ...server, dir: realFolder(server.dir) }]);
  const table = await processTable();
  await nameFolders(table);
  const pids = matchLeftovers(known, table);
  if (process.platform === "win32") for (const pid of pids) await endWindowsTree(pid);
  else await endProcesses(pids.flatMap((pid) => groupOf(table.procs.find((item) => item.pid === pid)!, noted)));
  return pids;
}

/**
 * Returns the process group that was started with the server and may contain more, such as a watcher. In another program's group, returns
 * only the server.
 */
function groupOf({ pid, group = 0 }: RunningProcess, noted: NotedServer[]): number[] {
  // Ids 0 and 1 are never servers. Signals to these groups would reach every process.
  if (pid <= 1 || group <= 1) return [];
  return [group === pid || noted.some((server) => server.pid === group) ? -group : pid];
}
