import type { Config } from "@opencode-ai/sdk";
import { app } from "electron";
import { startToolServer } from "../tools/tool-server.ts";
import { type LentTools, MCP_KEYS, type McpEntries, type McpEntry, TOOL_CALL_TIMEOUT, type ToolSet } from "./engine.ts";
import type { CodeModels } from "./model-catalog.ts";

type Settings = {
  model: string;
  models: CodeModels;
  proxy: { url: string; key: string };
  mcp: McpEntries;
  /** Path of the file with the agent's instructions. */
  instructions: string;
};

const AGENT_VOICE =
  "You are Velmo. You build software together with the person who writes to you, in a folder that they chose, and you work by the instructions below.";

/** Returns the engine's configuration. Commands that the engine runs can read it, so it contains no session token. */
export function engineConfiguration({ model, models, proxy, mcp, instructions }: Settings): Config {
  const lent = MCP_KEYS.flatMap((key) => (mcp[key] ? [[key, mcp[key]] as const] : []));
  const configuration = {
    model,
    ...(lent.length && { mcp: Object.fromEntries(lent) }),
    instructions: [instructions],
    // The engine decides nothing itself: it requests permission for every call, and the tool policy decides.
    permission: { "*": "ask" },
    // Replaces the engine's own prompt, which names another product.
    agent: {
      build: { prompt: AGENT_VOICE },
      general: { prompt: AGENT_VOICE },
      // Read-only subagent. Without this, the rule above would give it tools that write.
      explore: { permission: { edit: "deny" } },
    },
    // After a rejected call the agent continues: it reads the reason.
    experimental: { continue_loop_on_deny: true },
    // No copies of the task's folder in a Git repository: they would contain its secrets, and block the engine after large changes.
    snapshot: false,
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
  // The client library's type lists only the engine's own tools as permissions.
  return configuration as unknown as Config;
}

export const toolServer = ({ key, label, spec }: LentTools): ToolSet => ({
  label,
  async start() {
    const { url, token, close } = await startToolServer({ name: key.replaceAll("_", "-"), version: app.getVersion(), ...spec });
    const headers = { Authorization: `Bearer ${token}` };
    const entry: McpEntry = { type: "remote", url, headers, enabled: true, oauth: false, timeout: TOOL_CALL_TIMEOUT };
    return { entries: { [key]: entry }, close };
  },
});
