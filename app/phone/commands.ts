/** Classifies shell commands for the phone. Only commands known to be read-only run without approval. */
import { AGENT_SERIAL } from "./device/sdk.ts";

const READINGS = [
  "(?:ls|cat|head|tail|stat|wc|df|du|grep|ps|id|pwd|uname|uptime|getprop)(?: .*)?",
  "logcat(?: -[dsbvtTem]| --pid=\\d+| [\\w.:*]+)*",
  "dumpsys (?:battery|activity(?: activities| top| recents)?|window(?: \\w+)?|package [\\w.]+|meminfo(?: [\\w.]+)?)",
  "(?:pm|cmd package) (?:list(?: [\\w.-]+)*|path [\\w.]+)",
  "settings (?:get|list)(?: \\w+)*",
  "wm (?:size|density)",
  // The keys Back and Home activate nothing.
  "input keyevent (?:3|4|(?:keycode_)?(?:home|back))",
  "devices|get-state|version",
];
const READS = new RegExp(`^(?:${READINGS.join("|")})$`, "i");
/** Characters without a special meaning in a shell, also when several shells parse the command. */
const PLAIN = /^[\w ./:=,@%+*-]+$/;
/** Only the agent's phone. With another serial number, the command could reach the person's own device. */
const VIA_ADB = new RegExp(`^(?:adb )?(?:-s ${AGENT_SERIAL} )?(?:(?:shell|exec-out) )?`);

const DELETES = /(?<![\w-])(?:(?:pm|package)\s+clear|uninstall|rm|rmdir|unlink|truncate|content\s+delete|-delete)(?![\w-])/i;

/** Returns null for a read-only command. */
export function riskOfCommand(command: string): "delete" | "command" | null {
  const steps = command.trim().split(/\|\|?|&&|[;\n]/);
  const reads = steps.every((step) => {
    // Quotes around plain words have no effect.
    const words = step.replace(/["']/g, "").replace(/\s+/g, " ").trim();
    return PLAIN.test(words) && READS.test(words.replace(VIA_ADB, ""));
  });
  if (reads) return null;
  return DELETES.test(command) ? "delete" : "command";
}
