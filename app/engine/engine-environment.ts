import { randomBytes } from "node:crypto";
import { delimiter, join } from "node:path";
import { runMark } from "../programs/kill-on-exit.ts";
import { PUBLIC_MODELS_FILE } from "./config-folder.ts";

/** The person's SSH agent can log in to their servers, so the engine and its commands must not reach it. */
const HIDDEN_FROM_ENGINE = ["SSH_AUTH_SOCK", "SSH_AGENT_PID"];

const HERE = ["127.0.0.1", "localhost"];

export type EngineCredentials = { username: string; password: string; authorization: string };

/** Creates a password for one run of the engine. Its port is open to every local program, and its API runs commands. */
export function engineCredentials(): EngineCredentials {
  const username = "opencode";
  const password = randomBytes(32).toString("hex");
  return { username, password, authorization: `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}` };
}

/** Environment variables to set; `undefined` removes one. */
export type EnvironmentChanges = Record<string, string | undefined>;

type Settings = {
  env: NodeJS.ProcessEnv;
  dataFolder: string;
  /** Folder with the tasks of the account that the engine works for. */
  store: string;
  /** Folder of the engine's program. It becomes the first entry of PATH, so that no other installed version runs instead. */
  programFolder: string;
  workingFolder: string;
  credentials: EngineCredentials;
  /** The server that runs the agent's commands. */
  commandServer: { url: string; key: string };
  /** Disables the engine's check for updates. */
  offline: boolean;
};

/**
 * Returns the differences between the engine's environment and this process's. The engine has its own settings and data, never the
 * person's.
 */
export function engineEnvironment(settings: Settings): EnvironmentChanges {
  const { env, dataFolder, store, programFolder, workingFolder, credentials, commandServer, offline } = settings;
  const path = Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
  // Remove the person's `OPENCODE_` variables: they are meant for an engine of their own, and may allow everything.
  const persons = Object.keys(env).filter((name) => /^opencode_/i.test(name));
  const near = [env.no_proxy || env.NO_PROXY, ...HERE].filter(Boolean).join(",");
  const folders = (env[path] ?? "").split(delimiter).filter((folder) => folder && folder !== programFolder);
  return {
    ...Object.fromEntries([...persons, ...HIDDEN_FROM_ENGINE].map((name) => [name, undefined])),
    [path]: [programFolder, ...folders].join(delimiter),
    ...(process.platform !== "win32" && { PWD: workingFolder }),
    XDG_DATA_HOME: store,
    XDG_CONFIG_HOME: engineConfigHome(dataFolder),
    // Ignore settings, tools and plugins of the project folder, its parents, the home folder and the whole computer: they could disable
    // every permission rule.
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    OPENCODE_PURE: "1",
    OPENCODE_TEST_HOME: join(dataFolder, "agent-home"),
    OPENCODE_TEST_MANAGED_CONFIG_DIR: join(dataFolder, "agent-home"),
    OPENCODE_MODELS_PATH: join(engineConfigHome(dataFolder), "opencode", PUBLIC_MODELS_FILE),
    // Otherwise the engine downloads the list of public models every hour, without using it.
    OPENCODE_DISABLE_MODELS_FETCH: "1",
    ...runMark,
    // The engine's models and tools are on this computer, which a company's proxy can't reach. Programs read only one of the two names, so
    // set both.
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
 * Removes the engine's keys from the environment of a tool server. The engine passes its environment to the tool servers that it starts,
 * including the keys to its API, to the agent's commands and to all its tools.
 */
export const WITHOUT_ENGINE_KEYS = { OPENCODE_SERVER_PASSWORD: "", OPENCODE_CONFIG_CONTENT: "", VELMO_COMMANDS_KEY: "" };

/** The engine's configuration home, instead of the person's own. */
export const engineConfigHome = (dataFolder: string) => join(dataFolder, "agent-config");

/**
 * Calls `start` with a changed environment and working folder, and restores both when it returns. `start` must spawn synchronously.
 * Processes that are started later don't see the engine's password and settings.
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

/** Changes the working folder and returns a function that restores it. Does nothing if the folder can't be entered. */
function enter(folder: string): () => void {
  try {
    const before = process.cwd();
    process.chdir(folder);
    return () => process.chdir(before);
  } catch {
    return () => {};
  }
}
