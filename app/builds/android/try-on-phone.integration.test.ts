/*
 * Builds a small project against a fake `adb` and checks how the phone's answers change the
 * result. Script and test communicate through files in one folder: `tell` writes what the phone
 * will answer, and the script logs its arguments to `calls`. One build object and one folder serve
 * the whole test, so the sections depend on their order: a file such as `front` or `crash` keeps
 * its content until a later section changes it.
 */
import { spawn } from "node:child_process";
import { chmodSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { describeBuild } from "../describe.ts";
import { androidFiles, servicesForTest } from "../fixture.ts";
import { ProjectBuild } from "../project-build.ts";

/**
 * Fake adb with three devices: a phone on USB, the person's emulator and the agent's emulator. On the last one, another app has the same
 * package name.
 */
const ADB = `#!/bin/bash
cd "$(dirname "$0")"; echo "$*" >> calls
case "$*" in
  devices) printf 'List of devices attached\\nR58M\\tdevice\\nemulator-5554\\tdevice\\nemulator-5556\\tdevice\\n';;
  *5554*name) printf 'Pixel\\r\\nOK\\r\\n';;
  *5556*name) printf 'Velmo_Agent_Phone\\r\\nOK\\r\\n';;
  *boot_completed) cat booted;;
  *install\\ -r*) while [ -e slow ]; do sleep 0.1; done; [ -e refusal ] && { cat refusal >&2; exit 1; }
    [ -e taken ] && { echo "adb: failed to install: Failure [INSTALL_FAILED_UPDATE_INCOMPATIBLE: signatures do not match]" >&2; exit 1; }; echo Success;;
  *"list packages"*) echo "package:com.example.notes  installer=$(cat taken)";;
  *uninstall*) rm taken;;
  *"dumpsys window") echo "  mCurrentFocus=Window{1 u0 $(cat front)}";;
  *"-b crash") cat crash;;
  *screencap*) head -c 2000 /dev/zero;;
esac
`;
/**
 * Only the middle line names the process in the form that the crash filter looks for. The other
 * two are matched by process id.
 */
const crashOf = (pid: number, name: string) =>
  `08-30 12:00:00.001  ${pid}  ${pid} E AndroidRuntime: FATAL EXCEPTION: main\n08-30 12:00:00.001  ${pid}  ${pid} E AndroidRuntime: Process: ${name}, PID: ${pid}\n08-30 12:00:00.002  ${pid}  ${pid} E AndroidRuntime: java.lang.Error: ${name}\n`;

test("tests an APK only on the agent's phone, and fails only if the phone refuses the APK or this app crashes", async () => {
  // `taken` makes the first installation fail; its text `null` means that no store installed the
  // app, so it may be uninstalled. The crash of `com.example.notes2` must not count for
  // `com.example.notes`, although the names begin alike.
  const phone = folderWith({
    adb: ADB,
    booted: "",
    taken: "null",
    front: "com.example.notes/.Main",
    crash: crashOf(7, "com.example.notes2"),
  });
  chmodSync(join(phone, "adb"), 0o755);
  const tell = (name: string, text: string) => writeFileSync(join(phone, name), text);
  const services = { ...servicesForTest(), adb: () => join(phone, "adb"), wait: async () => {} };
  const build = new ProjectBuild(folderWith(androidFiles()), services);
  const start = (more = {}) => build.start({ formats: ["apk"], ...more });

  // If the emulator isn't running, adb must not be called at all: that would start its server.
  const none = await start();
  expect([none.status, describeBuild(none)]).toEqual([
    "succeeded",
    expect.stringContaining("phone: Velmo's emulator phone is not running, so the APK was not tried on a phone."),
  ]);
  expect(() => readFileSync(join(phone, "calls"))).toThrow();

  // An idle Node process with these arguments is enough to count as the running emulator. `booted`
  // is still empty, so the next build doesn't install anything.
  const emulator = spawn(process.execPath, ["-e", "setInterval(() => {}, 1e6)", "--", "-avd", "Velmo_Agent_Phone"]);
  onTestFinished(() => void emulator.kill());
  expect(await start()).toMatchObject({ status: "succeeded", phoneTest: { ran: false } });
  tell("booted", "1\r\n");
  rmSync(join(phone, "calls"));
  const opened = await start();
  // The first installation is refused, the uninstall deletes `taken`, and the second one succeeds.
  // The screenshot's 2000 zero bytes exceed the minimum of 1000 and start with `AAAA` in base64.
  expect(opened).toMatchObject({
    status: "succeeded",
    phoneTest: { ok: true, crash: null, screenshot: expect.stringMatching(/^AAAA/) },
  });
  expect(describeBuild(opened)).toContain("ok: Installed and opened on the agent phone; it stayed open");
  // Drops the first call and the empty string after the last newline. Of the rest, the person's
  // emulator may only be asked its name, and the USB phone nothing.
  const calls = readFileSync(join(phone, "calls"), "utf8").split("\n").slice(1, -1);
  expect(calls.filter((call) => !call.startsWith("-s emulator-5556 "))).toEqual(["-s emulator-5554 emu avd name"]);

  // Stop ends only the test: the files are finished.
  tell("slow", "");
  const stopped = start();
  await expect.poll(() => build.state.step, { timeout: 60_000 }).toBe("trying it on the agent phone");
  await build.stop();
  expect(await stopped).toMatchObject({
    status: "succeeded",
    error: null,
    phoneTest: { ran: false },
    artifacts: [{ kind: "apk" }],
  });
  // While `slow` exists, the script's installation loops, and the installation has no timeout.
  rmSync(join(phone, "slow"));

  tell("front", "com.android.permissioncontroller/.Ask");
  expect(await start()).toMatchObject({
    status: "succeeded",
    phoneTest: { ok: false },
    warnings: expect.arrayContaining(["On the agent phone: it did not stay in front after opening"]),
  });

  // Puts the status first, then warnings and failed checks, so that one pattern can test both the
  // outcome and its reason.
  const installWith = async (reason: string) => {
    tell("refusal", `adb: failed to install notes.apk: Failure [${reason}]`);
    const { status, warnings, checks } = await start();
    return [status, ...warnings!, ...checks!.filter(({ ok }) => !ok).map(({ what }) => what)].join(" ");
  };
  // An APK that can't run on the phone fails the build; a full phone, below, only causes a
  // warning.
  expect(await installWith("INSTALL_FAILED_NO_MATCHING_ABIS: res=-113")).toMatch(/^failed .*refused the APK: .*NO_MATCHING_ABIS/);
  expect(await installWith("INSTALL_FAILED_INSUFFICIENT_STORAGE")).toMatch(/^succeeded .*install failed: /);
  rmSync(join(phone, "refusal"));

  // Only process 8 belongs to this app, so the report must contain its three lines and none of 7
  // or 9.
  tell("crash", crashOf(7, "com.example.notes2") + crashOf(8, "com.example.notes") + crashOf(9, "com.android.launcher"));
  const crashed = await start();
  expect(crashed).toMatchObject({ status: "failed", error: { category: "check" }, artifacts: [{ kind: "apk" }] });
  expect(describeBuild(crashed)).toContain(`--- crash log ---\n${crashOf(8, "com.example.notes").trim()}\nnote:`);

  // An app from a store, in which the agent may be signed in, must not be replaced.
  tell("taken", "com.android.vending");
  expect(await start()).toMatchObject({ status: "succeeded", phoneTest: { ran: false } });
  // An uninstall would have deleted this file.
  expect(readFileSync(join(phone, "taken"), "utf8")).toBe("com.android.vending");
  rmSync(join(phone, "calls"));
  expect(await start({ testOnPhone: false })).toMatchObject({ status: "succeeded", phoneTest: null });
  expect(() => readFileSync(join(phone, "calls"))).toThrow();
}, 240_000);
