import { realFolder } from "../../common/file-stats.ts";
import { eachName, type ProcessTable, processTable } from "../../programs/process-table.ts";
import { endProcesses, endWindowsTree, type RunningProcess, systemOutput } from "../../programs/processes.ts";

/** A dev server as it was noted when it was started. */
type NotedServer = { pid: number; port: number; dir: string };

/** Many servers name neither folder nor port on their command line, but all of them work in their project's folder. */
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
 * Which processes are dev servers that were noted and never ended: the top of each tree.
 * They are known by port and folder, never by a process number alone, which may belong to somebody else's by now.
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

/** Ends the dev servers that an earlier run noted and left behind, and answers which processes those were. */
export async function killLeftovers(noted: NotedServer[] | null | undefined): Promise<number[]> {
  if (!noted?.length) return [];
  // The system tells a process's folder without the links that led there.
  const known = noted.flatMap((server) => [server, { ...server, dir: realFolder(server.dir) }]);
  const table = await processTable();
  await nameFolders(table);
  const pids = matchLeftovers(known, table);
  if (process.platform === "win32") for (const pid of pids) await endWindowsTree(pid);
  else await endProcesses(pids.flatMap((pid) => groupOf(table.procs.find((item) => item.pid === pid)!, noted)));
  return pids;
}

/** The group that was started with the server; it may hold more, such as a watcher. A server in somebody else's group ends alone. */
function groupOf({ pid, group = 0 }: RunningProcess, noted: NotedServer[]): number[] {
  // 0 and 1 are no server: signalled as a group, they reach every process there is.
  if (pid <= 1 || group <= 1) return [];
  return [group === pid || noted.some((server) => server.pid === group) ? -group : pid];
}
