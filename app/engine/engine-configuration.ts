import type { Config } from "@opencode-ai/sdk";
import type { ToolSpec } from "../tools/tool-server.ts";
import { startToolServer } from "../tools/tool-server.ts";
import { MCP_KEYS, type McpEntries, type McpEntry, type ToolSet } from "./engine.ts";
import type { CodeModels } from "./model-catalog.ts";
import { codePermissions } from "./permissions.ts";

type Settings = {
  model: string;
  models: CodeModels;
  proxy: { url: string; key: string };
  mcp: McpEntries;
  /** The file with the agent's instructions. */
  instructions: string | null;
};

/** Everything the engine is told at its start. The commands it runs can read it, so it holds no session token. */
export function engineConfiguration({ model, models, proxy, mcp, instructions }: Settings): Config {
  const lent = MCP_KEYS.flatMap((key) => (mcp[key] ? [[key, mcp[key]] as const] : []));
  const configuration = {
    model,
    ...(lent.length && { mcp: Object.fromEntries(lent) }),
    ...(instructions && { instructions: [instructions] }),
    permission: codePermissions(),
    enabled_providers: ["velmo"],
    provider: {
      velmo: {
        npm: "@ai-sdk/openai-compatible",
        name: "Velmo",
        options: { baseURL: `${proxy.url}/code`, apiKey: proxy.key },
        models,
      },
    },
  };
  // The client library's type knows only the engine's own tools among the permissions.
  return configuration as unknown as Config;
}

type RemoteOptions = { timeout?: number; oauth?: false };

/** How the engine reaches a tool server of the shell. */
export function remoteEntry({ url, token }: { url: string; token: string }, options: RemoteOptions = {}): McpEntry {
  return { type: "remote", url, headers: { Authorization: `Bearer ${token}` }, enabled: true, ...options };
}

type LentTools = { key: keyof McpEntries; label: string; spec: ToolSpec } & RemoteOptions;

/** A tool set served by a server of its own, which is made anew for each run of the engine. */
export function toolsForEachRun({ key, label, spec, ...options }: LentTools): ToolSet {
  return {
    label,
    async start() {
      const server = await startToolServer(spec);
      return { entries: { [key]: remoteEntry(server, options) }, close: server.close };
    },
  };
}
