import { expect, test } from "vitest";
import { envForPrograms } from "./child-environment.ts";

test("project programs see later changes of the shell's environment, but never the SSH agent nor how Velmo installs itself", () => {
  const own = { npm_lifecycle_event: "start", npm_config_ignore_scripts: "true" };
  const env: NodeJS.ProcessEnv = { PATH: "/a", SSH_AUTH_SOCK: "/agent", ...own };
  const view = envForPrograms(env);
  env.PATH = "/b";
  expect({ ...view }).toEqual({ PATH: "/b", npm_lifecycle_event: "start" });
  expect([view.SSH_AUTH_SOCK, "SSH_AUTH_SOCK" in view]).toEqual([undefined, false]);
});
