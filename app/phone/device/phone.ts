/** Starts and stops the agent's phone, and reports which devices the agent can use. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { AGENT_AVD_NAME, findAgentPhone, isAgentPhoneOpen } from "../../builds/android/agent-phone.ts";
import { run } from "../../builds/signing/run.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import { isFile } from "../../common/file-stats.ts";
import { AGENT_SERIAL, type AgentSdk } from "./sdk.ts";

const ADB_WITHIN = 10_000;
const CLOSES_WITHIN = 3_000;
/** Time in ms in which an emulator reports a failed start. */
const FAILS_WITHIN = 2_000;

/** Returns a function that calls adb: the one from Velmo's SDK if installed, otherwise the person's. */
export function adbOf(sdk: AgentSdk) {
  const own = sdk.hasAdb();
  const env = { ...envForPrograms(), ...(own && sdk.env) };
  return (args: string[], timeoutMs = ADB_WITHIN) =>
    run(own ? sdk.adb : "adb", args, { env, timeoutMs }).then(({ stdout }) => stdout);
}

/** Parses `adb devices`. Skips devices that aren't authorised yet. */
export const parseDevices = (listed: string): string[] =>
  listed.split("\n").flatMap((line, index) => {
    const [serial = "", state] = line.trim().split(/\s+/);
    return index > 0 && state === "device" ? [serial] : [];
  });
const parseAvds = (listed: string) =>
  listed
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line && !line.includes(" "));

export function createAgentPhone(sdk: AgentSdk) {
  let agentPhoneProcess: ChildProcess | null = null;

  return {
    isOpen: () => agentPhoneProcess !== null || isAgentPhoneOpen(),

    /** Starts the emulator. It continues to run after Velmo has quit; the person closes its window. */
    async start() {
      const args = ["-avd", AGENT_AVD_NAME, "-port", AGENT_SERIAL.split("-")[1]!];
      // Ignore the output: nobody reads it, and a full pipe would block the emulator.
      const phone = spawn(sdk.emulator, [...args, "-no-audio", "-no-snapshot-save", "-no-boot-anim"], {
        env: { ...envForPrograms(), ...sdk.env },
        stdio: "ignore",
        detached: true,
      });
      await once(phone, "spawn");
      agentPhoneProcess = phone;
      phone.unref();
      const ended = once(phone, "exit").finally(() => {
        if (agentPhoneProcess === phone) agentPhoneProcess = null;
      });
      const [code, killedBy] = (await Promise.race([ended, pause(FAILS_WITHIN, [])])) as [number?, string?];
      if (code || killedBy) throw new Error("It closed again at once. Free some disk space and memory, then start it again.");
    },

    /** Stops the emulator, including one started by an earlier run of Velmo. */
    async stop() {
      const adb = adbOf(sdk);
      const serial = await findAgentPhone((args) => adb(args).catch(() => ""));
      if (serial) await adb(["-s", serial, "emu", "kill"]).catch(() => {});
      agentPhoneProcess?.kill();
      await pause(CLOSES_WITHIN);
    },

    /** Returns the devices that the agent can use, and what is missing if there are none. */
    async deviceReadiness(): Promise<Readiness> {
      const own = sdk.hasAdb();
      const env = { ...envForPrograms(), ...(own && sdk.env) };
      const root = own ? sdk.root : env.ANDROID_SDK_ROOT || env.ANDROID_HOME || join(homedir(), "Library/Android/sdk");
      const emulator = join(root, "emulator/emulator");
      const hasEmulator = isFile(emulator);
      const listed = await adbOf(sdk)(["devices"]).catch(() => null);
      const avds = hasEmulator
        ? await run(emulator, ["-list-avds"], { env, timeoutMs: 15_000 }).then(
            // Skip the agent's phone if its creation was interrupted.
            ({ stdout }) => parseAvds(stdout).filter((name) => name !== AGENT_AVD_NAME || sdk.hasPhone()),
            () => [],
          )
        : [];
      // If the agent has its own phone, it must not use any other device.
      const usable = parseDevices(listed ?? "").filter((serial) => !sdk.hasPhone() || serial === AGENT_SERIAL);
      return { devices: usable, missing: missing({ hasAdb: listed !== null, devices: usable, hasEmulator, avds }) };
    },
  };
}
export type AgentPhone = ReturnType<typeof createAgentPhone>;

type Missing = { what: "adb" | "device" | "emulator" | "avd"; say: string };
export type Readiness = { devices: string[]; missing: Missing | null };
type Found = { hasAdb: boolean; devices: string[]; hasEmulator: boolean; avds: string[] };

function missing({ hasAdb, devices, hasEmulator, avds }: Found): Missing | null {
  if (!hasAdb) return { what: "adb", say: "Android Platform Tools (adb) are not on this machine." };
  if (devices.length) return null;
  if (avds[0]) return { what: "device", say: `No device is connected. Start the emulator "${avds[0]}" or plug a phone in.` };
  if (hasEmulator) return { what: "avd", say: "The emulator is installed but has no virtual device yet." };
  return { what: "emulator", say: "No phone is connected and there is no emulator to start." };
}
