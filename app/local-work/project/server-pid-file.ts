/** Stores on disk which dev servers are running. A server that survives a crash would otherwise keep its port forever. */
import { JsonFile } from "../../common/json-file.ts";

type LiveServer = { pid: number; port: number; dir: string };

export function createServerPidFile(file: string) {
  const live = new Map<number, LiveServer>();

  const notes = new JsonFile<LiveServer[]>(file, {
    what: "which dev servers run",
    understand: (stored) => (Array.isArray(stored) ? stored : null),
    disposable: true,
  });
  const write = () => notes.save([...live.values()]);

  return {
    add(server: LiveServer) {
      live.set(server.pid, server);
      write();
    },
    remove(pid: number) {
      live.delete(pid);
      write();
    },
    /** Ends dev servers that an interrupted run left behind. */
    async stopLeftovers(killLeftovers: (servers: LiveServer[]) => Promise<number[]>) {
      const noted = notes.load();
      if (!noted) return;
      const stopped = await killLeftovers(noted).catch(() => []);
      if (stopped.length) console.log(`[velmo] stopped ${stopped.length} dev server(s) left by the previous run`);
      write();
    },
  };
}

export type ServerPidFile = ReturnType<typeof createServerPidFile>;
