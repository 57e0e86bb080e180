/*
 * Puts small scripts into a temporary folder and checks which command line is built for them. The
 * Linux test runs the result for real, while the Windows test passes in its platform and only
 * compares values.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findProgram, invocation } from "./invocation.ts";

function folderWith(names: string[]) {
  // The space in the folder's name is what makes the batch file's path need quotes.
  const folder = mkdtempSync(join(tmpdir(), "velmo programs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "bin"));
  for (const name of names) {
    writeFileSync(join(folder, "bin", name), '#!/bin/sh\nenv | grep "^project" ; echo "$1"\n');
    chmodSync(join(folder, "bin", name), 0o755);
  }
  return join(folder, "bin");
}

test.runIf(process.platform === "linux")(
  "passes environment variables with dots in their names to sh scripts, started by path or by name",
  () => {
    const bin = folderWith(["gradlew"]);
    const env = { PATH: `${bin}:${process.env.PATH}`, "project.signing.key": "upload" };
    // The bare name is looked up in PATH, the path is taken as it is. Both lead to the `#!/bin/sh`
    // line and so to bash.
    for (const name of ["gradlew", join(bin, "gradlew")]) {
      const { command, args } = invocation(name, ["two words"], { env });
      expect(execFileSync(command, args, { env }).toString()).toBe("project.signing.key=upload\ntwo words\n");
    }
  },
);

test("on Windows, finds batch files in PATH and quotes paths and arguments for the shell", () => {
  const bin = folderWith(["flutter.bat", "keytool.exe"]);
  const at = { env: { Path: `C:\\nowhere;${bin}` }, platform: "win32" } as const;
  // `cmd.exe` would split an argument at `=`, so `a=b` gets quotes and `build` doesn't.
  expect(invocation("flutter", ["build", "a=b"], at)).toEqual({
    command: `"${join(bin, "flutter.bat")}"`,
    args: ["build", '"a=b"'],
    shell: true,
  });
  expect(invocation("keytool", ["two words"], at)).toEqual({
    command: join(bin, "keytool.exe"),
    args: ["two words"],
    shell: false,
  });
  expect(findProgram("godot", at.env, "win32")).toBeNull();
});
