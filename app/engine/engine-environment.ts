import { randomBytes } from "node:crypto";
import { delimiter, join } from "node:path";
import { runMark } from "../programs/kill-on-exit.ts";
import { PUBLIC_MODELS_FILE } from "./config-folder.ts";

/** The person's SSH agent signs in to their servers: neither the engine nor what it runs may use it. */
const HIDDEN_FROM_ENGINE = ["SSH_AUTH_SOCK", "SSH_AGENT_PID"];

const HERE = ["127.0.0.1", "localhost"];

export type EngineCredentials = { username: string; password: string; authorization: string };

/** A new password for one run of the engine: its port is open to every program here, and its interface runs commands. */
export function engineCredentials(): EngineCredentials {
  const username = "opencode";
  const password = randomBytes(32).toString("hex");
  return { username, password, authorization: `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}` };
}

/** Variables to set; `undefined` takes one away. */
export type EnvironmentChanges = Record<string, string | undefined>;

type Settings = {
  env: NodeJS.ProcessEnv;
  dataFolder: string;
  /** Where the engine keeps the tasks of the account that it works for. */
  store: string;
  /** The folder with the engine's program. It goes to the front: another version further on must not run instead. */
  programFolder: string;
  workingFolder: string;
  credentials: EngineCredentials;
  /** Runs the agent's commands. */
  commandServer: { url: string; key: string };
  /** Look for no update. */
  offline: boolean;
};

/** How the engine's environment differs from the shell's. Its settings and data are its own, never the person's. */
export function engineEnvironment(settings: Settings): EnvironmentChanges {
  const { env, dataFolder, store, programFolder, workingFolder, credentials, commandServer, offline } = settings;
  const path = Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
  // What the person set for an engine of their own, such as to allow it everything, is not for this one.
  const persons = Object.keys(env).filter((name) => /^opencode_/i.test(name));
  const near = [env.no_proxy || env.NO_PROXY, ...HERE].filter(Boolean).join(",");
  const folders = (env[path] ?? "").split(delimiter).filter((folder) => folder && folder !== programFolder);
  return {
    ...Object.fromEntries([...persons, ...HIDDEN_FROM_ENGINE].map((name) => [name, undefined])),
    [path]: [programFolder, ...folders].join(delimiter),
    ...(process.platform !== "win32" && { PWD: workingFolder }),
    XDG_DATA_HOME: store,
    XDG_CONFIG_HOME: engineConfigHome(dataFolder),
    // Settings, tools and plugins of a folder, of those above it, of the home folder and of the whole computer would lift every rule.
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    OPENCODE_PURE: "1",
    OPENCODE_TEST_HOME: join(dataFolder, "agent-home"),
    OPENCODE_TEST_MANAGED_CONFIG_DIR: join(dataFolder, "agent-home"),
    OPENCODE_MODELS_PATH: join(engineConfigHome(dataFolder), "opencode", PUBLIC_MODELS_FILE),
    // It would fetch the list of public models each hour, and never read it.
    OPENCODE_DISABLE_MODELS_FETCH: "1",
    ...runMark,
    // Its models and tools are on this computer, to which a company's proxy doesn't lead.
    // One name hides the other, so that both have to say the same.
    NO_PROXY: near,
    no_proxy: near,
    VELMO_COMMANDS_URL: commandServer.url,
    VELMO_COMMANDS_KEY: commandServer.key,
    ...(offline && { OPENCODE_DISABLE_AUTOUPDATE: "1" }),
    OPENCODE_SERVER_USERNAME: credentials.username,
    OPENCODE_SERVER_PASSWORD: credentials.password,
  };
}

/**
 * The engine hands its environment down to the tool servers that it starts, and in it the keys to itself, to the agent's commands and
 * to all of its tools. This in a server's own environment takes them away.
 */
export const WITHOUT_ENGINE_KEYS = { OPENCODE_SERVER_PASSWORD: "", OPENCODE_CONFIG_CONTENT: "", VELMO_COMMANDS_KEY: "" };

/** Where the engine looks for settings, in place of the person's own. */
export const engineConfigHome = (dataFolder: string) => join(dataFolder, "agent-config");

/**
 * Calls `start`, which spawns before it returns, in a changed environment and working folder, and puts both back at once:
 * what the shell starts later sees neither the engine's password nor its settings.
 */
export function withEngineEnvironment<Result>(changes: EnvironmentChanges, folder: string, start: () => Result): Result {
  const before = Object.keys(changes).map((name) => [name, process.env[name]] as const);
  const leave = enter(folder);
  try {
    apply(Object.entries(changes));
    return start();
  } finally {
    apply(before);
    leave();
  }
}

function apply(variables: (readonly [string, string | undefined])[]) {
  for (const [name, value] of variables) {
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
}

/** A folder that cannot be entered changes nothing. */
function enter(folder: string): () => void {
  try {
    const before = process.cwd();
    process.chdir(folder);
    return () => process.chdir(before);
  } catch {
    return () => {};
  }
}
