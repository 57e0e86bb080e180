/** Commands for the phone's own shell: a few are known to read only, and all others are asked about. */
import { AGENT_SERIAL } from "./device/sdk.ts";

const READINGS = [
  "(?:ls|cat|head|tail|stat|wc|df|du|grep|ps|id|pwd|uname|uptime|getprop)(?: .*)?",
  "logcat(?: -[dsbvtTem]| --pid=\\d+| [\\w.:*]+)*",
  "dumpsys (?:battery|activity(?: activities| top| recents)?|window(?: \\w+)?|package [\\w.]+|meminfo(?: [\\w.]+)?)",
  "(?:pm|cmd package) (?:list(?: [\\w.-]+)*|path [\\w.]+)",
  "settings (?:get|list)(?: \\w+)*",
  "wm (?:size|density)",
  // Back and Home press nothing.
  "input keyevent (?:3|4|(?:keycode_)?(?:home|back))",
  "devices|get-state|version",
];
const READS = new RegExp(`^(?:${READINGS.join("|")})$`, "i");
/** Nothing else means something to a shell, however often it is read by one. */
const PLAIN = /^[\w ./:=,@%+*-]+$/;
/** Any other device that a command names may be the person's own. */
const VIA_ADB = new RegExp(`^(?:adb )?(?:-s ${AGENT_SERIAL} )?(?:(?:shell|exec-out) )?`);

const DELETES = /(?<![\w-])(?:(?:pm|package)\s+clear|uninstall|rm|rmdir|unlink|truncate|content\s+delete|-delete)(?![\w-])/i;

/** Null for a command that only reads. */
export function riskOfCommand(command: string): "delete" | "command" | null {
  const steps = command.trim().split(/\|\|?|&&|[;\n]/);
  const reads = steps.every((step) => {
    // Around plain words quotes change nothing.
    const words = step.replace(/["']/g, "").replace(/\s+/g, " ").trim();
    return PLAIN.test(words) && READS.test(words.replace(VIA_ADB, ""));
  });
  if (reads) return null;
  return DELETES.test(command) ? "delete" : "command";
}
