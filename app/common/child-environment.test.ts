/*
 * Checks that the view passes later changes through, and leaves hidden names out of reads, `in`
 * checks and spreading alike.
 */
import { expect, test } from "vitest";
import { envForPrograms } from "./child-environment.ts";

test("envForPrograms follows later changes, and hides the SSH agent and Velmo's own settings", () => {
  // The second name is hidden only because the first is also set.
  const own = { npm_lifecycle_event: "start", npm_config_ignore_scripts: "true" };
  const env: NodeJS.ProcessEnv = { PATH: "/a", SSH_AUTH_SOCK: "/agent", NODE_ENV: "production", ...own };
  const view = envForPrograms(env);
  env.PATH = "/b";
  expect({ ...view }).toEqual({ PATH: "/b", npm_lifecycle_event: "start" });
  expect([view.SSH_AUTH_SOCK, "SSH_AUTH_SOCK" in view]).toEqual([undefined, false]);
});
