import { existsSync, readdirSync, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { killTree } from "../../programs/kill-tree.ts";
import { newMark } from "../../programs/process-marker.ts";
import { listProcesses } from "../../programs/processes.ts";

/** The log of a background process says which folder it works for. */
function worksFor(dir: string, log: string): boolean {
  const begun = log.slice(log.lastIndexOf("Daemon is about to start building"));
  return begun.split("\n", 1)[0]!.includes(`currentDir=${dir}}`) && !begun.includes("Marking the daemon as idle");
}

/**
 * Ends what Gradle's background process still does for a folder whose build was stopped: it belongs to nobody's process tree, and
 * outlives whoever asked it. Those that work for other folders go on.
 */
export async function endGradleBuild(dir: string, env: NodeJS.ProcessEnv): Promise<void> {
  const home = join(env.GRADLE_USER_HOME || join(homedir(), ".gradle"), "daemon");
  const processes = await listProcesses();
  const daemons = processes.filter(({ cmd }) => cmd.includes("GradleDaemon"));
  if (!daemons.length || !existsSync(home)) return;
  const place = realpathSync(dir);
  for (const file of readdirSync(home, { recursive: true, encoding: "utf8" })) {
    const pid = Number(/^daemon-(\d+)\.out\.log$/.exec(basename(file))?.[1]);
    if (!daemons.some((daemon) => daemon.pid === pid)) continue;
    if (!worksFor(place, await readFile(join(home, file), "utf8"))) continue;
    await killTree([{ pid, mark: newMark(), startedAt: 0, exitedAt: null }], { graceMs: 0 });
  }
}
