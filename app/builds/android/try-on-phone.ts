/** Installs and opens a new APK on the agent's phone, an emulator. Other connected devices belong to the person and aren't used. */
import { type RunOptions, run, ToolFailure } from "../signing/run.ts";
import type { PhoneTest } from "../types.ts";
import { findAgentPhone } from "./agent-phone.ts";

const OPENS_WITHIN_MS = 7_000;
/** Timeout in ms for a call of adb, except for the installation. A frozen phone must not delay the finished files. */
const ADB_TIMEOUT_MS = 60_000;
const CRASH_LINES = 25;
/** Minimum size of a screenshot in bytes. Anything smaller is an error message. */
const MIN_PICTURE = 1_000;

/** Installation errors if an app with the same package name has another signature or a newer version. */
const TAKEN = /INSTALL_FAILED_(?:UPDATE_INCOMPATIBLE|VERSION_DOWNGRADE)/;

type Options = {
  apk: string;
  packageName: string | null | undefined;
  adb: string;
  env: NodeJS.ProcessEnv;
  /** Ends the test, which then rejects with the signal's reason. */
  signal: AbortSignal;
  wait: (ms: number) => Promise<void>;
};

const notTried = (detail: string): PhoneTest => ({ ran: false, detail });

export async function tryOnPhone({ apk, packageName, adb, env, signal, wait }: Options): Promise<PhoneTest> {
  const ask = (args: string[], options: RunOptions = {}) =>
    run(adb, args, { env, signal, timeoutMs: ADB_TIMEOUT_MS, ...options }).then(
      ({ stdout }) => stdout,
      (error) => {
        signal.throwIfAborted();
        // adb prints errors to either stream.
        return error instanceof ToolFailure ? `${error.output.stdout}${error.output.stderr}` : "";
      },
    );
  const serial = await findAgentPhone(ask);
  if (!serial) return notTried("Velmo's emulator phone is not running, so the APK was not tried on a phone.");
  // Command injection: `adb shell` passes the name to the phone's shell.
  if (!packageName || !/^[\w.]+$/.test(packageName)) return notTried("The APK names no package, so it was not tried on a phone.");

  const onPhone = (...args: string[]) => ask(["-s", serial, ...args]);
  // adb lists the emulator before it can install apps.
  if ((await onPhone("shell", "getprop", "sys.boot_completed")).trim() !== "1") {
    return notTried("Velmo's emulator phone is still starting, so the APK was not tried on it.");
  }
  const install = () => ask(["-s", serial, "install", "-r", apk], { timeoutMs: 0 });
  let installed = await install();
  if (TAKEN.test(installed)) {
    const listed = await onPhone("shell", "pm", "list", "packages", "-i", packageName);
    const store = new RegExp(`^package:${packageName}\\s+installer=(?!null)(\\S+)`, "m").exec(listed)?.[1];
    // Don't uninstall apps from a store: the agent works with them, and they may contain data.
    if (store) return notTried(`${packageName} is on Velmo's emulator phone already, from ${store}, so the APK was not tried.`);
    await onPhone("uninstall", packageName);
    installed = await install();
  }
  if (!installed.includes("Success")) {
    return { ran: true, ok: false, step: "install", detail: installed.trim().slice(-400) || "adb install failed" };
  }

  await onPhone("logcat", "-c");
  await onPhone("shell", "monkey", "-p", packageName, "-c", "android.intent.category.LAUNCHER", "1");
  await wait(OPENS_WITHIN_MS);
  const isInFront = new RegExp(`mCurrentFocus=.*\\b${packageName.replaceAll(".", "\\.")}(?![\\w.])`);
  const inFront = isInFront.test(await onPhone("shell", "dumpsys", "window"));
  const crash = ownCrash(await onPhone("logcat", "-d", "-b", "crash"), packageName);
  const picture = Buffer.from(await ask(["-s", serial, "exec-out", "screencap", "-p"], { encoding: "latin1" }), "latin1");
  const screenshot = picture.length > MIN_PICTURE ? picture.toString("base64") : null;
  return { ran: true, ok: inFront && crash === null, inFront, crash, screenshot };
}

/** Returns the last crash log lines of this app, or null. The log contains crashes of all apps; they are told apart by process id. */
function ownCrash(log: string, packageName: string): string | null {
  const lines = log.trim().split(/\r?\n/);
  const writerOf = (line: string) => /^\S+\s+\S+\s+(\d+)\s/.exec(line)?.[1];
  const name = packageName.replaceAll(".", "\\.");
  const namesIt = new RegExp(`(?:Process: |>>> )${name}(?![\\w.])`);
  const writers = new Set(lines.filter((line) => namesIt.test(line)).map(writerOf));
  const own = lines.filter((line) => writers.has(writerOf(line)));
  return own.length ? own.slice(-CRASH_LINES).join("\n") : null;
}
