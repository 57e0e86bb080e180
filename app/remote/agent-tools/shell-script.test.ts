/*
 * Checks the quoting for zsh, fish and tcsh by running the real detection script in a local `sh`
 * whose SHELL variable names the login shell. None of these shells has to be installed.
 */
import { execFile } from "node:child_process";
import { expect, test } from "vitest";
import { type Account, forLoginShell, hasShell, scriptCommand } from "./shell-script.ts";

const accountWith = (shell: string) =>
  ({
    exec: (command: string) =>
      new Promise((resolve) =>
        execFile("sh", ["-c", command], { encoding: "buffer", env: { ...process.env, SHELL: shell } }, (_error, stdoutBuffer) =>
          resolve({ code: 0, stdoutBuffer, stderr: "", truncated: false }),
        ),
      ),
  }) as unknown as Account;

test.each([
  ["/bin/zsh", "echo 'a\\b'\n! ls", "sh -c 'a\n! b' 'sh'"],
  ["/usr/bin/fish", "exec sh -c 'echo \\'a\\\\b\\'\n! ls'", "sh -c 'a\n! b' 'sh'"],
  ["/bin/tcsh", "exec sh -c 'echo '\\''a\\b'\\''\\\n\\! ls'", "sh -c 'a\\\n\\! b' 'sh'"],
])("an account whose login shell is %s runs commands and scripts in a POSIX shell", async (shell, command, script) => {
  // The three checks share one account object, because the detected shell is remembered per object
  // and `forLoginShell` doesn't detect it itself.
  const account = accountWith(shell);
  expect(await scriptCommand(account, "a\n! b", [])).toBe(script);
  expect(await hasShell(account)).toBe(true);
  expect(forLoginShell(account, "echo 'a\\b'\n! ls")).toBe(command);
});
