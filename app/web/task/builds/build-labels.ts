/** Titles and status texts of builds. */
import type { BuildKind, BuildSnapshot } from "../../../bridge/records.ts";
import { systemName } from "../../../common/system-name.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

/**
 * Turns a build snapshot into titles, step labels and status lines, and formats sizes and
 * durations. Wording that differs between kinds of build sits in one table, which the title and
 * step functions reach through a shared lookup that falls back to Android. Nothing is stored
 * between calls; the title of a finished desktop build also reads the platform from the desktop
 * bridge.
 */
type KindWords = {
  /** Follows the app's name while the build runs. */
  goal: string;
  /** Follows the app's name after the build. */
  ready: string;
  failed: string;
  steps: Record<string, string>;
};
const KINDS: Readonly<Record<BuildKind, KindWords>> = {
  android: {
    goal: "for Android",
    ready: "is ready to install",
    failed: "The Android build failed",
    steps: {
      toolchains: "Getting the Android tools ready",
      "signing key": "Preparing the signing key",
      "checking the results": "Checking the APK",
      "trying it on the agent phone": "Trying it on the test phone",
    },
  },
  game: {
    goal: "as a game",
    ready: "is ready to play",
    failed: "The game build failed",
    steps: { toolchains: "Getting the game tools ready" },
  },
  desktop: {
    goal: "for the desktop",
    ready: "is ready to run",
    failed: "The desktop build failed",
    steps: { toolchains: "Getting the desktop tools ready" },
  },
};
const wordsFor = ({ kind = "android" }: BuildSnapshot) => KINDS[kind];

export const buildingTitle = (build: BuildSnapshot) => `Building ${build.app?.name || "the app"} ${wordsFor(build).goal}`;
export function readyTitle(build: BuildSnapshot, name: string): string {
  // Falsy for other kinds and without a desktop bridge; the title then ends without a system name.
  const system = build.kind === "desktop" && getDesktopBridge()?.platform;
  return `${name} ${wordsFor(build).ready}${system ? ` on ${systemName(system)}` : ""}`;
}
/** Readable names for build stages. */
const STAGES: Readonly<Record<string, string>> = { detect: "looking at the project", toolchains: "build tools" };
export function failedTitle(build: BuildSnapshot): string {
  const { stage } = build.error ?? {};
  // A stage without a readable name is shown as it came. `toolchains` in a game build gives "The
  // game build failed (build tools)".
  return wordsFor(build).failed + (stage ? ` (${STAGES[stage] ?? stage})` : "");
}

/** Label of the current build step. */
export function buildPhaseLabel(build: BuildSnapshot): string {
  const { step } = build;
  if (!step) return "Starting";
  if (step === "detect") return "Looking at the project";
  // A step without words for this kind keeps its own name with a capital: "signing key" has an
  // Android entry, but a game build shows "Signing key".
  return wordsFor(build).steps[step] ?? step.charAt(0).toUpperCase() + step.slice(1);
}

export function formatBuildSize(bytes: number | null | undefined): string {
  if (!bytes || bytes < 0) return "";
  // Units are decimal. 400 bytes would round to 0 KB, so the minimum of 1 keeps a small file from
  // looking empty.
  return bytes < 1e6 ? `${Math.max(1, Math.round(bytes / 1e3))} KB` : `${(bytes / 1e6).toFixed(1)} MB`;
}

/** Formats a duration: "0:07", "12:40", "1:02:05". */
export function formatBuildClock(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1_000));
  const two = (value: number) => String(value).padStart(2, "0");
  // 3,725 seconds give 1 hour and 62 % 60 = 2 minutes. Minutes are padded only when hours precede
  // them.
  const [hours, minutes] = [Math.floor(seconds / 3_600), Math.floor(seconds / 60) % 60];
  return `${hours ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}

/** Status line of an automatic build. Null for builds that the person or the agent started. */
export function autoBuildLine({ autoBuild, status, error }: BuildSnapshot): string | null {
  if (!autoBuild) return null;
  const { attempts, fixes, awaitingFix, gaveUp, reason } = autoBuild;
  // Checked before `gaveUp`, so a pending repair wins if both are set.
  if (awaitingFix) return `The agent is repairing the project (try ${fixes} of 3). Velmo builds again when it is done.`;
  if (gaveUp && status === "failed") {
    // The reason is dropped when it equals the build's own error text, which avoids giving the
    // same sentence twice.
    const why = reason && reason !== error?.forPerson ? `${reason} ` : "";
    return `${why}Velmo builds again by itself once you write to the task.`;
  }
  return attempts > 1 ? `Built automatically, attempt ${attempts}` : "Built automatically";
}
