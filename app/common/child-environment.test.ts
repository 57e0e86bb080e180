import { expect, test } from "vitest";
import { envWithoutSshAgent } from "./child-environment.ts";

test("project programs see later changes of the shell's environment, but never the SSH agent", () => {
  const env: NodeJS.ProcessEnv = { PATH: "/a", SSH_AUTH_SOCK: "/agent" };
  const view = envWithoutSshAgent(env);
  env.PATH = "/b";
  expect({ ...view }).toEqual({ PATH: "/b" });
  expect([view.SSH_AUTH_SOCK, "SSH_AUTH_SOCK" in view]).toEqual([undefined, false]);
});
