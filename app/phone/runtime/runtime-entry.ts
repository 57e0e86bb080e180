/** How the engine starts the mobile runtime. */
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import type { McpEntry } from "../../engine/engine.ts";
import type { PhoneServer } from "../phone-server.ts";
import { stripJsonComments, velmoRuntimeConfig } from "./model-config.ts";

/** A step on the phone may wait for the person. */
export const CALL_TIMEOUT = 3_600_000;
/** An interpreter's start and a look at the devices. */
const ANSWERS_WITHIN = 30_000;

type Given = {
  home: string;
  guardFolder: string;
  server: Pick<PhoneServer, "guardUrl" | "guardToken">;
  /** Which phone it drives, and how it reaches its models. */
  environment?: Record<string, string>;
};

/** Never without the guard, which Python finds first in its search path. */
export const runtimeEntry = ({ home, guardFolder, server, environment }: Given) =>
  ({
    type: "local",
    command: [join(home, ".venv/bin/python"), "-m", "mcp_server"],
    // Python looks for the module here first: a project has no say in what drives the phone.
    cwd: home,
    environment: {
      ...environment,
      PYTHONPATH: `${guardFolder}:${home}`,
      OOAHZ_GCZMF_GUARD_URL: server.guardUrl,
      OOAHZ_GCZMF_GUARD_TOKEN: server.guardToken,
    },
    enabled: true,
    timeout: CALL_TIMEOUT,
  }) satisfies McpEntry;

/**
 * The variables by which the runtime reaches the person's models; none when its own configuration can't be read. Its name for the
 * variable that leads to another configuration is made of its package's name and the configuration file's.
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

/** Whether it lists its tools in time: with one that hangs at its start, every message to the agent would wait. */
export function listsTools({ command, cwd, environment }: ReturnType<typeof runtimeEntry>, within = ANSWERS_WITHIN) {
  const [python = "", ...args] = command;
  const env = { ...envForPrograms(), ...environment };
  const child = spawn(python, args, { cwd, env, stdio: ["pipe", "pipe", "ignore"] });
  let timer: NodeJS.Timeout;
  return new Promise<boolean>((resolve) => {
    const failed = () => resolve(false);
    timer = setTimeout(failed, within);
    child.once("error", failed).once("exit", failed);
    createInterface({ input: child.stdout }).on("line", (line) => {
      if (/"id":\s*2\b/.test(line) && line.includes('"result"')) resolve(true);
    });
    child.stdin.on("error", () => {});
    for (const message of GREETING) child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }).finally(() => {
    clearTimeout(timer);
    child.kill("SIGKILL");
  });
}
