import { type Account, runScript } from "./agent-tools/shell-script.ts";

/** Whether a program is running in a terminal of this connection. Returns true if this can't be determined. */
export async function runsInTerminal(session: Account): Promise<boolean> {
  const script = "echo $$; ps -e -o pid= -o ppid= -o tty= -o comm=";
  const run = await runScript(session, script, [], { timeoutMs: 5_000, maxBytes: 1_000_000 }).catch(() => null);
  if (run?.code !== 0) return true;
  const [own = "", ...lines] = run.text.split("\n");
  const rows = lines.map((line) => line.trim().split(/\s+/));
  const parents = new Map(rows.map(([pid = "", parent = "", , name = ""]) => [pid, { parent, name }]));
  // The `sshd` process of this connection is the parent of this script and of all terminal shells.
  let server = own.trim();
  while (parents.has(server) && !parents.get(server)?.name.includes("sshd")) server = parents.get(server)?.parent ?? "";
  if (!parents.has(server)) return true;
  const shells = rows.filter(([, parent, terminal = "?"]) => parent === server && !terminal.startsWith("?"));
  return rows.some(([pid, , terminal]) => shells.some((shell) => shell[2] === terminal && shell[0] !== pid));
}
