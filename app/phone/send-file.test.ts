/*
 * Runs the real file sender against a fake adb script in a temporary folder, which also holds the
 * files to send. The script appends pushes and broadcasts to a `calls` file beside itself, so the
 * test can compare the exact commands. One send gets through unprompted, then a mocked prompt that
 * refuses shows which cases ask.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { run } from "../builds/signing/run.ts";
import { createSendFile } from "./send-file.ts";

/** Fake adb. Like the real one, it passes everything after "shell" to a shell as one line. */
const ADB = `#!/bin/bash
cd "$(dirname "$0")"
case "$3 $*" in
  *name) printf 'Velmo_Agent_Phone\\r\\nOK\\r\\n';;
  *devices) printf 'List of devices attached\\nR58M\\tdevice\\nemulator-5584\\tdevice\\n';;
  shell*) mkdir() { :; }; am() { echo "am \${@: -1}" >> calls; }; eval "\${*:4}";;
  push*) echo "$*" >> calls;;
esac
`;

test("copies a file to the phone's media folders, and needs approval for files outside the project", async () => {
  // The sender resolves links before it checks the folder, so an unresolved temporary path would
  // not match `folder` below.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "velmo-sent-")));
  const emulator = spawn(process.execPath, ["-e", "setInterval(() => {}, 1e6)", "--", "-avd", "Velmo_Agent_Phone"]);
  onTestFinished(() => {
    emulator.kill();
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, "adb"), ADB, { mode: 0o755 });
  // Response 1 is the index of "Don’t copy", so a send that prompts is rejected.
  const ask = vi.fn(async () => ({ response: 1, checkboxChecked: false }));
  const send = createSendFile({
    adb: async (args) => (await run(join(folder, "adb"), args)).stdout,
    async resolveToolDir({ directory }) {
      if (directory !== folder) throw new Error("not chosen");
      return directory;
    },
    ask,
  });
  // Unquoted, the `$(touch gone)` in this name would run in the fake's `eval`.
  const odd = join(folder, "it's $(touch gone) & more.png");
  writeFileSync(odd, "");
  expect(await send({ path: odd, device: undefined })).toMatch(/^it's .* is on the phone now, in Pictures\/Velmo\./);
  const target = "/sdcard/Pictures/Velmo/it's $(touch gone) & more.png";
  // `encodeURIComponent` turns `$` into %24 but keeps quotes and parentheses. The last entry is
  // empty because the log ends with a newline.
  expect(readFileSync(join(folder, "calls"), "utf8").split("\n")).toEqual([
    `-s emulator-5584 push ${odd} ${target}`,
    `am file:///sdcard/Pictures/Velmo/it's%20%24(touch%20gone)%20%26%20more.png`,
    "",
  ]);
  expect(ask).not.toHaveBeenCalled();

  // A symbolic link in the project to a file outside.
  symlinkSync("/etc/passwd", join(folder, "list.txt"));
  await expect(send({ path: join(folder, "list.txt"), device: undefined })).rejects.toThrow(/does not want/);
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ detail: expect.stringMatching(/^\/etc\/passwd\n/) }));
  // Copying to the person's own phone needs approval.
  ask.mockClear();
  await expect(send({ path: odd, device: "R58M" })).rejects.toThrow(/does not want/);
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ message: "Let the agent copy this file to R58M?" }));
  // Naming the agent's own serial counts as naming no device, so the prompt count stays at one.
  await send({ path: odd, device: "emulator-5584" });
  expect(ask).toHaveBeenCalledOnce();
  await expect(send({ path: undefined, device: undefined })).rejects.toThrow("absolute path");
});
