/** Finds the agent's own phone, an Android emulator. Other connected devices belong to the person and must not be used. */
import { join } from "node:path";
import { listProcesses } from "../../programs/processes.ts";

export const AGENT_AVD_NAME = "Velmo_Agent_Phone";

/** Path of `adb` in the SDK that runs the emulator. Different versions of adb stop each other's servers. */
export const agentAdb = (dataFolder: string) =>
  join(dataFolder, "android-sdk/platform-tools", process.platform === "win32" ? "adb.exe" : "adb");

/** Matches the emulator's command line argument. The device name alone may also occur in file paths or texts. */
const RUNS_IT = new RegExp(`(?:-avd |@)${AGENT_AVD_NAME}(?: |$)`);
/** Whether the emulator is running, also while it starts. */
export const isAgentPhoneOpen = async (): Promise<boolean> => (await listProcesses()).some(({ cmd }) => RUNS_IT.test(cmd));

/** Returns the emulator's serial number for adb, or null. `ask` calls adb and returns its output, or an empty string on failure. */
export async function findAgentPhone(ask: (args: string[]) => Promise<string>): Promise<string | null> {
  // Check the process list first: any adb command starts a background server, which then connects to the person's own phone.
  if (!(await isAgentPhoneOpen())) return null;
  for (const [, serial] of (await ask(["devices"])).matchAll(/^(emulator-\S+)\s+device\b/gm)) {
    const [name] = (await ask(["-s", serial!, "emu", "avd", "name"])).split("\n");
    if (name!.trim() === AGENT_AVD_NAME) return serial!;
  }
  return null;
}
