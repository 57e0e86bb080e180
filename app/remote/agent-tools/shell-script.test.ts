import { execFile } from "node:child_process";
import { expect, test } from "vitest";
import { type Account, forLoginShell, hasShell } from "./shell-script.ts";

const accountWith = (shell: string) =>
  ({
    exec: (command: string) =>
      new Promise((resolve) =>
        execFile("sh", ["-c", command], { encoding: "buffer", env: { ...process.env, SHELL: shell } }, (_error, stdoutBuffer) =>
          resolve({ code: 0, stdoutBuffer, stderr: "", truncated: false }),
        ),
      ),
  }) as unknown as Account;

test("an account whose login shell is fish runs commands in a POSIX shell", async () => {
  const command = String.raw`echo 'a\b'; ls`;
  const sent = async (shell: string) => {
    const account = accountWith(shell);
    expect(await hasShell(account)).toBe(true);
    return forLoginShell(account, command);
  };
  expect(await sent("/bin/zsh")).toBe(command);
  expect(await sent("/usr/bin/fish")).toBe(String.raw`exec sh -c 'echo \'a\\b\'; ls'`);
});
