/** Notes on disk which dev servers run now, so that a crash cannot leave one holding its port for good. */
import { readFileSync, writeFileSync } from "node:fs";

export type LiveServer = { pid: number; port: number; dir: string };

export function createLiveServers(file: string) {
  const live = new Map<number, LiveServer>();

  function write() {
    try {
      writeFileSync(file, JSON.stringify([...live.values()]));
    } catch {
      // At worst the next start finds nothing to stop.
    }
  }

  return {
    add(server: LiveServer) {
      live.set(server.pid, server);
      write();
    },
    remove(pid: number) {
      live.delete(pid);
      write();
    },
    /** Stops what a run that did not end properly left behind. */
    async stopLeftovers(killLeftovers: (servers: LiveServer[]) => Promise<number[]>) {
      let noted: unknown;
      try {
        noted = JSON.parse(readFileSync(file, "utf8"));
      } catch {
        return;
      }
      const stopped = Array.isArray(noted) ? await killLeftovers(noted).catch(() => []) : [];
      if (stopped.length) console.log(`[velmo] stopped ${stopped.length} dev server(s) left by the previous run`);
      write();
    },
  };
}

export type LiveServers = ReturnType<typeof createLiveServers>;
