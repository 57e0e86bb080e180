/** How the agent's own phone, an emulator, is known: whatever else is connected belongs to the person. */
import { join } from "node:path";
import { listProcesses } from "../../programs/processes.ts";

export const AGENT_AVD_NAME = "Velmo_Agent_Phone";

/** The adb of the SDK that runs it. Two versions of adb would end each other's work. */
export const agentAdb = (dataFolder: string) =>
  join(dataFolder, "android-sdk/platform-tools", process.platform === "win32" ? "adb.exe" : "adb");

/** How an emulator is told to run it: a task's text or the path of a file may name it, too. */
const RUNS_IT = new RegExp(`(?:-avd |@)${AGENT_AVD_NAME}(?: |$)`);
/** Whether its window is open, also where it still starts. */
export const isAgentPhoneOpen = async (): Promise<boolean> => (await listProcesses()).some(({ cmd }) => RUNS_IT.test(cmd));

/** The running phone's name for adb. `ask` calls adb and gives what it said, nothing when it failed. */
export async function findAgentPhone(ask: (args: string[]) => Promise<string>): Promise<string | null> {
  // Any question to adb leaves a program in the background, which then asks for the person's own phone.
  if (!(await isAgentPhoneOpen())) return null;
  for (const [, serial] of (await ask(["devices"])).matchAll(/^(emulator-\S+)\s+device\b/gm)) {
    const [name] = (await ask(["-s", serial!, "emu", "avd", "name"])).split("\n");
    if (name!.trim() === AGENT_AVD_NAME) return serial!;
  }
  return null;
}
