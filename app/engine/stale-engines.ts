/**
 * Ends engines that an earlier run left behind. An engine is identified by its recorded port, so that the person's own engines and those of
 * other builds aren't touched.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { endProcesses, endWindowsTree, listProcesses } from "../programs/processes.ts";

/** Time between SIGTERM and SIGKILL. */
const GRACE_MS = 2_000;

const isPort = (port: number) => Number.isInteger(port) && port > 0;

/** Whether a command line belongs to an engine that serves on this port. */
export function isStaleServeCommand(command: unknown, port: number): boolean {
  if (typeof command !== "string" || !isPort(port)) return false;
  return new RegExp(`opencode(\\.exe)?"? serve .*--port=${port}( |$)`, "i").test(command);
}

/** Returns the processes of the engine on a port with all their descendants. The agent's commands have process groups of their own. */
async function enginesOn(port: number): Promise<number[]> {
  const all = await listProcesses();
  const found = all.filter(({ pid, cmd }) => pid !== process.pid && isStaleServeCommand(cmd, port)).map(({ pid }) => pid);
  // The array grows during the loop, so that all descendants are found.
  for (const engine of found) {
    for (const { pid, ppid } of all) if (ppid === engine && !found.includes(pid)) found.push(pid);
  }
  return found;
}

/** Ends the engine on a port with all its descendants, and waits until they are gone. Never rejects. */
export async function stopEnginesOn(port: number) {
  try {
    const found = await enginesOn(port);
    if (process.platform === "win32") await Promise.all(found.map((pid) => endWindowsTree(pid)));
    else await endProcesses(found, { graceMs: GRACE_MS });
  } catch (error) {
    console.error("cleanupStaleOpencodeServe:", error);
  }
}

/** Records the engine's port in a file, so that a later start can end an engine that outlived the application. */
export function createEnginePortFile(file: string) {
  function savedPort(): number | null {
    try {
      const port = Number(JSON.parse(readFileSync(file, "utf8"))?.port);
      return isPort(port) ? port : null;
    } catch {
      return null;
    }
  }

  /** Deletes the file, unless it already contains the port of another engine. */
  function forget(port: number) {
    if (savedPort() === port) rmSync(file, { force: true });
  }

  return {
    /** Saves the engine's port. */
    rememberCodeServer(port: number) {
      try {
        writeFileSync(file, JSON.stringify({ port, startedBy: process.pid }), { mode: 0o600 });
      } catch {
        // Continue without the file: only a later start needs the port, to find this engine.
      }
    },
    forget,
    hasSavedPort: () => savedPort() !== null,
    /** Ends the recorded engine. Never rejects. */
    async cleanupStaleOpencodeServe() {
      const port = savedPort();
      if (port === null) return;
      await stopEnginesOn(port);
      forget(port);
    },
  };
}

export type EnginePortFile = ReturnType<typeof createEnginePortFile>;
