import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { shellFor } from "./posix-shell.ts";

/** Creates a folder of Windows programs with these files. */
function computerWith(files: string[]) {
  const folder = mkdtempSync(join(tmpdir(), "velmo-shell-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const file of files) {
    mkdirSync(join(folder, file, ".."), { recursive: true });
    writeFileSync(join(folder, file), "");
  }
  return folder;
}

test("on Windows a command runs in Git's bash exactly as it was written", () => {
  const files = computerWith(["Git/cmd/git.exe", "Git/bin/bash.exe", "System32/bash.exe"]);
  const bash = join(files, "Git/bin/bash.exe");
  const command = String.raw`printf '%s|' 'a\\b' "it's \"here\"" C:\\x; cat; [ -p /dev/stdin ] && echo pipe; cat <<'END'
 $HOME \n
END
exit 3`;
  const found = shellFor(command, { Path: `${join(files, "System32")};${join(files, "Git/cmd")}` }, "win32");
  expect([found.bin, shellFor("ls", { ProgramFiles: files }, "win32").bin]).toEqual([bash, bash]);
  const run = () => execFileSync("bash", found.args, { input: found.input, encoding: "utf8" });
  expect(run).toThrow(expect.objectContaining({ status: 3, stdout: 'a\\\\b|it\'s "here"|C:\\x| $HOME \\n\n' }));
  // Without Git, the Windows shell is the fallback.
  expect(shellFor("npm test", { Path: join(files, "System32") }, "win32")).toMatchObject({ bin: "npm test", shell: true });
});
