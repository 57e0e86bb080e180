/** Engines are known by the port that was noted for them: no engine of the person's own, or of another build, is touched. */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { endProcesses, endWindowsTree, listProcesses } from "../programs/processes.ts";

const GRACE = 2_000;

const isPort = (port: number) => Number.isInteger(port) && port > 0;

/** Whether a command line is an engine serving on that port. */
export function isStaleServeCommand(command: unknown, port: number): boolean {
  if (typeof command !== "string" || !isPort(port)) return false;
  return new RegExp(`opencode(\\.exe)?"? serve .*--port=${port}( |$)`, "i").test(command);
}

/** The engines on a port and every process below them: the commands that the agent runs are groups of their own. */
async function enginesOn(port: number): Promise<number[]> {
  const all = await listProcesses();
  const found = all.filter(({ pid, cmd }) => pid !== process.pid && isStaleServeCommand(cmd, port)).map(({ pid }) => pid);
  // The list grows while it is walked: children of children follow.
  for (const engine of found) {
    for (const { pid, ppid } of all) if (ppid === engine && !found.includes(pid)) found.push(pid);
  }
  return found;
}

/** Ends the engine on a port with everything it runs, and waits until it is gone. Never fails. */
export async function stopEnginesOn(port: number) {
  try {
    const found = await enginesOn(port);
    if (process.platform === "win32") await Promise.all(found.map((pid) => endWindowsTree(pid)));
    else await endProcesses(found, { graceMs: GRACE });
  } catch (error) {
    console.error("cleanupStaleOpencodeServe:", error);
  }
}

/** The note by which a later start finds an engine that outlived its shell. */
export function createEngineNote(file: string) {
  function notedPort(): number | null {
    try {
      const port = Number(JSON.parse(readFileSync(file, "utf8"))?.port);
      return isPort(port) ? port : null;
    } catch {
      return null;
    }
  }

  /** Removes the note, unless it names another engine by now. */
  function forget(port: number) {
    if (notedPort() === port) rmSync(file, { force: true });
  }

  return {
    rememberCodeServer(port: number) {
      try {
        writeFileSync(file, JSON.stringify({ port, startedBy: process.pid }), { mode: 0o600 });
      } catch {
        // Then a later start cannot find this engine; this one can still run.
      }
    },
    forget,
    isThere: () => notedPort() !== null,
    /** Ends the engine that the note names. Never fails. */
    async cleanupStaleOpencodeServe() {
      const port = notedPort();
      if (port === null) return;
      await stopEnginesOn(port);
      forget(port);
    },
  };
}

export type EngineNote = ReturnType<typeof createEngineNote>;
