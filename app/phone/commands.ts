/** Classifies shell commands for the phone. Only commands that read, type text or open an app run without approval. */
import { AGENT_SERIAL } from "./device/sdk.ts";

const HARMLESS = [
  "(?:ls|cat|head|tail|stat|wc|df|du|grep|ps|id|pwd|uname|uptime|getprop)(?: .*)?",
  "logcat(?: -[dsbvtTem]| --pid=\\d+| [\\w.:*]+)*",
  "dumpsys (?:battery|activity(?: activities| top| recents)?|window(?: \\w+)?|package [\\w.]+|meminfo(?: [\\w.]+)?)",
  "(?:pm|cmd package) (?:list(?: [\\w.-]+)*|path [\\w.]+)",
  "settings (?:get|list)(?: \\w+)*",
  "wm (?:size|density)",
  // The keys Back and Home activate nothing.
  "input keyevent (?:3|4|(?:keycode_)?(?:home|back))",
  // Typing sends nothing: the text can't contain Enter.
  "input text .+",
  // Only into the top folder, where no photo of the person can be overwritten.
  "screencap(?: -p)?(?: /(?:sdcard|data/local/tmp)/[\\w-]+\\.png)?",
  // Without data, such as a phone number to call.
  "am start(?: -W| -a android\\.intent\\.action\\.MAIN| -c android\\.intent\\.category\\.LAUNCHER)* (?:-n )?[\\w.]+/[\\w.]+",
  "monkey -p [\\w.]+(?: -c android\\.intent\\.category\\.LAUNCHER)? 1",
  "devices|get-state|version",
];
const IS_HARMLESS = new RegExp(`^(?:${HARMLESS.join("|")})$`, "i");
/** Characters without a special meaning in a shell, also when several shells parse the command. */
const PLAIN = /^[\w ./:=,@%+*!?-]+$/;
/** Only the agent's phone. With another serial number, the command could reach the person's own device. */
const VIA_ADB = new RegExp(`^(?:adb )?(?:-s ${AGENT_SERIAL} )?(?:(?:shell|exec-out) )?`);

const DELETES = /(?<![\w-])(?:(?:pm|package)\s+clear|uninstall|rm|rmdir|unlink|truncate|content\s+delete|-delete)(?![\w-])/i;

/** Returns null for a command that needs no approval. */
export function riskOfCommand(command: string): "delete" | "command" | null {
  const steps = command.trim().split(/\|\|?|&&|[;\n]/);
  const isHarmless = steps.every((step) => {
    // Quotes around plain words have no effect. A carriage return does: typed into a field, it is the Enter key.
    const words = step
      .replace(/["']/g, "")
      .replace(/[ \t]+/g, " ")
      .trim();
    return PLAIN.test(words) && IS_HARMLESS.test(words.replace(VIA_ADB, ""));
  });
  if (isHarmless) return null;
  return DELETES.test(command) ? "delete" : "command";
}
