import type { Config } from "@opencode-ai/sdk";
import { startToolServer } from "../tools/tool-server.ts";
import { type LentTools, MCP_KEYS, type McpEntries, type McpEntry, type ToolSet } from "./engine.ts";
import type { CodeModels } from "./model-catalog.ts";

type Settings = {
  model: string;
  models: CodeModels;
  proxy: { url: string; key: string };
  mcp: McpEntries;
  /** The file with the agent's instructions. */
  instructions: string;
};

const AGENT_VOICE =
  "You are Velmo. You build software together with the person who writes to you, in a folder that they chose, and you work by the instructions below.";

/** Everything the engine is told at its start. The commands it runs can read it, so it holds no session token. */
export function engineConfiguration({ model, models, proxy, mcp, instructions }: Settings): Config {
  const lent = MCP_KEYS.flatMap((key) => (mcp[key] ? [[key, mcp[key]] as const] : []));
  const configuration = {
    model,
    ...(lent.length && { mcp: Object.fromEntries(lent) }),
    instructions: [instructions],
    // The engine decides nothing by itself: it asks about every call, and Velmo judges it.
    permission: { "*": "ask" },
    // Its prompt takes the place of the engine's own, which speaks for another product.
    agent: {
      build: { prompt: AGENT_VOICE },
      general: { prompt: AGENT_VOICE },
      // It looks around and reports; without this the rules above would lend it tools that write.
      explore: { permission: { edit: "deny" } },
    },
    // A refusal is an answer: the agent reads it and goes on.
    experimental: { continue_loop_on_deny: true },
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

/** How the engine reaches a tool server of the shell. */
export function remoteEntry({ url, token }: { url: string; token: string }, timeout?: number): McpEntry {
  const headers = { Authorization: `Bearer ${token}` };
  return { type: "remote", url, headers, enabled: true, oauth: false, ...(timeout !== undefined && { timeout }) };
}

export const toolServer = ({ key, label, spec, timeout }: LentTools): ToolSet => ({
  label,
  async start() {
    const server = await startToolServer(spec);
    return { entries: { [key]: remoteEntry(server, timeout) }, close: server.close };
  },
});
