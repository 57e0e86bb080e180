/** Paths and settings of Google's Android SDK in Velmo's own folder, and of the agent's virtual phone. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { AGENT_AVD_NAME, agentAdb } from "../../builds/android/agent-phone.ts";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { isFile, isFolder } from "../../common/file-stats.ts";

/** The last port that adb scans for emulators. The person's own emulators start at the first port, so they rarely use it. */
const PORT = "5584";
export const AGENT_SERIAL = `emulator-${PORT}`;

const API = 35;
const PHONE_IMAGE_TAG = "google_apis_playstore";
/** System image of earlier versions, without the Play Store. */
const RETIRED_IMAGE_TAG = "google_apis";

const AVD_SETTINGS = {
  "PlayStore.enabled": "true",
  "hw.keyboard": "yes",
  "hw.gpu.enabled": "yes",
  "hw.gpu.mode": "auto",
  "hw.lcd.width": "1080",
  "hw.lcd.height": "2400",
  "hw.lcd.density": "420",
  "disk.dataPartition.size": "6G",
};

export function agentSdk(data: string, arch: string) {
  const root = join(data, "android-sdk");
  const androidHome = join(root, "home");
  const avdHome = join(androidHome, "avd");
  const avdPath = join(avdHome, `${AGENT_AVD_NAME}.avd`);
  const avdConfigPath = join(avdPath, "config.ini");
  const bin = join(root, "cmdline-tools/latest/bin");
  const unfinished = join(root, "phone-unfinished");
  const systemImage = (tag: string) => `system-images;android-${API};${tag};${arch === "arm64" ? "arm64-v8a" : "x86_64"}`;
  const hasPhone = () => isFolder(avdPath) && !isFile(unfinished);
  return {
    root,
    avds: avdHome,
    /** Marker file that exists while the phone is created. It remains after an interrupted creation. */
    unfinished,
    toolsZip: join(data, "android-tools.zip"),
    sdkmanager: join(bin, "sdkmanager"),
    avdmanager: join(bin, "avdmanager"),
    emulator: join(root, "emulator/emulator"),
    adb: agentAdb(data),
    image: systemImage(PHONE_IMAGE_TAG),
    retiredImage: systemImage(RETIRED_IMAGE_TAG),
    /** Needed by each of the SDK's tools. If one of the four is missing, some tools write to the person's own Android settings. */
    env: { ANDROID_SDK_ROOT: root, ANDROID_HOME: root, ANDROID_USER_HOME: androidHome, ANDROID_AVD_HOME: avdHome },
    hasAdb: () => isFile(agentAdb(data)),
    /** Whether the phone's data exists. The emulator that runs it may be missing. */
    hasPhone,
    agentPhoneReady: () => hasPhone() && isFile(join(root, "emulator/emulator")),
    /** Whether the phone has an old system image without the Play Store. */
    agentPhoneNeedsUpgrade() {
      try {
        const tag = phoneImageTag(readFileSync(avdConfigPath, "utf8"));
        return tag !== null && tag !== PHONE_IMAGE_TAG;
      } catch {
        return false;
      }
    },
    applyPhoneSettings: () => writeFileAtomic(avdConfigPath, withAvdSettings(readFileSync(avdConfigPath, "utf8"), AVD_SETTINGS)),
  };
}
export type AgentSdk = ReturnType<typeof agentSdk>;

const keyOf = (line: string) => /^([^=]+)=/.exec(line)?.[1]?.trim();

/** Returns the text of a phone's settings file with these settings changed or added. */
export function withAvdSettings(text: string, settings: Record<string, string>): string {
  const left = new Map(Object.entries(settings));
  const lines = text.split(/\r?\n/).map((line) => {
    const key = keyOf(line) ?? "";
    const value = left.get(key);
    left.delete(key);
    return value === undefined ? line : `${key}=${value}`;
  });
  while (lines.length && !lines.at(-1)!.trim()) lines.pop();
  return `${[...lines, ...[...left].map(([key, value]) => `${key}=${value}`)].join("\n")}\n`;
}

/** Returns the kind of system image from a phone's settings file. */
export function phoneImageTag(text: string): string | null {
  const value = (key: string) =>
    text
      .split(/\r?\n/)
      .find((line) => keyOf(line) === key)
      ?.replace(/^[^=]*=/, "")
      .trim();
  const folders = value("image.sysdir.1")?.split(/[/\\]/).filter(Boolean);
  return value("tag.id") || folders?.at(-2) || null;
}
