/** How the coding engine starts the mobile runtime, as an MCP server. */
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import { redact } from "../../common/redact.ts";
import { type McpEntry, TOOL_CALL_TIMEOUT } from "../../engine/engine.ts";
import { WITHOUT_ENGINE_KEYS } from "../../engine/engine-environment.ts";
import type { PhoneServer } from "../phone-server.ts";
import { stripJsonComments, velmoRuntimeConfig } from "./model-config.ts";

type Given = {
  home: string;
  guardFolder: string;
  server: Pick<PhoneServer, "guardUrl" | "guardToken">;
  /** Environment variables that select the phone and the AI models. */
  environment?: Record<string, string>;
};

/** The guard's folder is first in PYTHONPATH, so the runtime never starts without the guard. */
export const mobileMcpEntry = ({ home, guardFolder, server, environment }: Given) =>
  ({
    type: "local",
    command: [join(home, ".venv/bin/python"), "-m", "mcp_server"],
    // Python searches the working folder first. In a project folder, files of the project could replace the runtime.
    cwd: home,
    environment: {
      ...WITHOUT_ENGINE_KEYS,
      ...environment,
      PYTHONPATH: `${guardFolder}:${home}`,
      OOAHZ_GCZMF_GUARD_URL: server.guardUrl,
      OOAHZ_GCZMF_GUARD_TOKEN: server.guardToken,
    },
    enabled: true,
    timeout: TOOL_CALL_TIMEOUT,
  }) satisfies McpEntry;

/**
 * Returns the environment variables that route the runtime's AI requests through Velmo's proxy. Empty if its configuration can't be read.
 * The name of the variable for the configuration file consists of the package's name and that file's name.
 */
export function modelRoute(home: string, file: string, proxy: { url: string; key: string }): Record<string, string> {
  try {
    const configuration = readdirSync(join(home, "config")).find((name) => name.endsWith(".jsonc"));
    const itsPackage = readdirSync(home).find((name) => existsSync(join(home, name, "mcp/action_session.py")));
    if (!configuration || !itsPackage) throw new Error("it has no configuration that Velmo knows");
    const text = readFileSync(join(home, "config", configuration), "utf8");
    const config = velmoRuntimeConfig(JSON.parse(stripJsonComments(text)));
    writeFileAtomic(file, `${JSON.stringify(config, null, 2)}\n`);
    const variable = `${itsPackage}_${configuration.split(".", 1)[0]}`.toUpperCase().replace(/\W/g, "_");
    return { OPENAI_BASE_URL: `${proxy.url}/phone`, OPENAI_API_KEY: proxy.key, [variable]: file };
  } catch (error) {
    console.warn("[velmo] could not prepare the mobile runtime config:", (error as Error).message);
    return {};
  }
}

const GREETING = [
  {
    id: 1,
    method: "initialize",
    params: { protocolVersion: "2025-06-18", capabilities: {}, clientInfo: { name: "velmo", version: "1" } },
  },
  { method: "notifications/initialized" },
  { id: 2, method: "tools/list" },
];

/**
 * Starts the runtime until it has listed its tools. Resolves with the reason if that fails, or null. There is no timeout: at the first
 * start, Python compiles the runtime, which takes minutes on a slow computer.
 */
export function whyNotStarted(
  { command, cwd, environment }: ReturnType<typeof mobileMcpEntry>,
  { signal }: { signal: AbortSignal },
) {
  const [python = "", ...args] = command;
  const env = { ...envForPrograms(), ...environment };
  const child = spawn(python, args, { cwd, env, stdio: "pipe", signal, killSignal: "SIGKILL" });
  let lastWords = "";
  return new Promise<string | null>((resolve) => {
    child.once("error", ({ message }) => resolve(`The mobile runtime does not start: ${message}`));
    child.once("close", () => resolve(`The mobile runtime does not start: ${lastWords || "it closed at once."}`));
    createInterface({ input: child.stderr }).on("line", (line) => {
      lastWords = redact(line.trim()).slice(0, 500) || lastWords;
    });
    createInterface({ input: child.stdout }).on("line", (line) => {
      if (/"id":\s*2\b/.test(line) && line.includes('"result"')) resolve(null);
    });
    child.stdin.on("error", () => {});
    for (const message of GREETING) child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }).finally(() => child.kill("SIGKILL"));
}
