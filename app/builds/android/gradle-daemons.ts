import { existsSync, readdirSync, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { killTree } from "../../programs/kill-tree.ts";
import { newMark } from "../../programs/process-marker.ts";
import { listProcesses } from "../../programs/processes.ts";

/** Whether the daemon is building this folder now, according to its log file. */
function worksFor(dir: string, log: string): boolean {
  const begun = log.slice(log.lastIndexOf("Daemon is about to start building"));
  return begun.split("\n", 1)[0]!.includes(`currentDir=${dir}}`) && !begun.includes("Marking the daemon as idle");
}

/**
 * Kills the Gradle daemons that work on a stopped build. A daemon isn't a child of the build and would continue. Daemons that build other
 * folders keep running.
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
