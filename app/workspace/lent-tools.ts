/** The tool servers that the workspace lends to the engine. One that runs serves every later engine start as well. */
import type { McpEntries } from "../engine/engine.ts";
import { remoteEntry } from "../engine/engine-configuration.ts";
import { startToolServer, type ToolServer, type ToolSpec } from "../tools/tool-server.ts";

export type LentTools = {
  key: keyof McpEntries;
  /** What the log calls them. */
  label: string;
  spec: ToolSpec;
  /** How long the engine waits for one call, in ms. */
  timeout: number;
};

/** The first set is the one that the others make no sense without: when it does not start, none is lent. */
export function createLentTools(sets: readonly LentTools[]) {
  const running = new Map<LentTools, ToolServer>();

  return {
    async mcpEntry(): Promise<McpEntries> {
      const entries: McpEntries = {};
      for (const set of sets) {
        try {
          const server = running.get(set) ?? (await startToolServer(set.spec));
          running.set(set, server);
          entries[set.key] = remoteEntry(server, { oauth: false, timeout: set.timeout });
        } catch (error) {
          console.warn(`[velmo] ${set.label} did not start:`, error);
          if (set === sets[0]) return {};
        }
      }
      return entries;
    },
    async close() {
      const servers = [...running.values()];
      running.clear();
      for (const server of servers) await server.close().catch(() => {});
    },
  };
}
