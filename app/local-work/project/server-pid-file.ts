/** Notes on disk which dev servers run now, so that a crash cannot leave one holding its port for good. */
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
    /** Stops what a run that did not end properly left behind. */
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
