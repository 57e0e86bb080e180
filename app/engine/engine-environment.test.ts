/*
 * Checks the environment that the engine is started with, first as a set of changes computed from
 * a made-up environment, then on a real child process. The child prints its folder and variables,
 * while this process must be unchanged once `withEngineEnvironment` returns or throws.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { engineCredentials, engineEnvironment, withEngineEnvironment } from "./engine-environment.ts";

afterEach(() => vi.unstubAllEnvs());
const settings = {
  dataFolder: "/data",
  store: "/data/agent-store",
  programFolder: "/velmo/bin",
  workingFolder: "/project",
  commandServer: { url: "http://127.0.0.1:1", key: "key" },
  offline: false,
};

test("gives the engine its own program, settings, tasks and password, whatever the person's environment contains", () => {
  const credentials = engineCredentials();
  const env = {
    PATH: ["/usr/bin", "/velmo/bin"].join(delimiter),
    HOME: "/ada",
    XDG_CONFIG_HOME: "/ada/settings",
    XDG_DATA_HOME: "/big",
    OPENCODE_PERMISSION: '{"*":"allow"}',
    OPENCODE_PURE: "0",
    NO_PROXY: "intranet",
  };
  const changes = engineEnvironment({ ...settings, env, credentials });
  // The program folder moves from second to first place in PATH without a duplicate. `undefined`
  // stands for a variable that `apply` deletes.
  expect(changes).toMatchObject({
    PATH: ["/velmo/bin", "/usr/bin"].join(delimiter),
    XDG_CONFIG_HOME: join("/data", "agent-config"),
    XDG_DATA_HOME: "/data/agent-store",
    OPENCODE_SERVER_PASSWORD: expect.stringMatching(/^[0-9a-f]{64}$/),
    OPENCODE_PERMISSION: undefined,
    OPENCODE_PURE: "1",
    NO_PROXY: "intranet,127.0.0.1,localhost",
    no_proxy: "intranet,127.0.0.1,localhost",
  });
  expect(changes.OPENCODE_SERVER_PASSWORD).not.toBe(engineCredentials().password);
});

test("only the engine's process gets its environment, also when spawn throws", async () => {
  vi.stubEnv("SSH_AUTH_SOCK", "/agent");
  // A variable that wasn't set must be deleted again afterwards: assigning `undefined` to
  // `process.env` would store the text "undefined".
  vi.stubEnv("SSH_AGENT_PID", undefined);
  vi.stubEnv("XDG_CONFIG_HOME", "/ada/settings");
  // The temporary folder can be a symbolic link, as on macOS, but the child reports the resolved
  // path.
  const workingFolder = realpathSync(mkdtempSync(join(tmpdir(), "velmo-engine-")));
  // `process.env` is live, so only a copy can show a later difference.
  const before = { env: { ...process.env }, folder: process.cwd() };
  const changes = engineEnvironment({ ...settings, workingFolder, env: process.env, credentials: engineCredentials() });
  // `spawn` gets neither `env` nor `cwd`, so the child inherits what this process has at that
  // moment.
  const child = withEngineEnvironment(changes, workingFolder, () =>
    spawn(process.execPath, ["-e", "console.log(JSON.stringify([process.cwd(), process.env]))"]),
  );
  expect({ env: { ...process.env }, folder: process.cwd() }).toEqual(before);
  let text = "";
  for await (const chunk of child.stdout) text += chunk;
  const [folder, seen] = JSON.parse(text);
  expect(folder).toBe(workingFolder);
  expect(seen.SSH_AUTH_SOCK).toBeUndefined();
  expect(seen.OPENCODE_SERVER_PASSWORD).toBe(changes.OPENCODE_SERVER_PASSWORD);

  // Throws after the changes are applied, so only the `finally` block can restore them.
  const fail = () => {
    throw new Error("no such program");
  };
  expect(() => withEngineEnvironment(changes, workingFolder, fail)).toThrow("no such program");
  expect({ env: { ...process.env }, folder: process.cwd() }).toEqual(before);
});
