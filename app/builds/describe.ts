/*
 * Turns a build snapshot into the plain text that the agent reads. The lines keep a fixed order:
 * status, project, artifacts, checks, phone test, warnings with their reasons, and last either the
 * failure or advice for a success. Lists missing from the snapshot count as empty, so a build that
 * is still running yields a short text with its current step.
 */
import { systemName } from "../common/system-name.ts";
import { retryableAdvice } from "./failures.ts";
import type { BuildArtifact, BuildSnapshot } from "./types.ts";

/**
 * Units are decimal. Below 1 MB the size is rounded to whole KB but never to 0, so 400 bytes give
 * 1 KB; 1,500,000 bytes give 1.5 MB.
 */
const sizeOf = (bytes: number) =>
  bytes < 1e6 ? ` (${Math.max(1, Math.round(bytes / 1e3))} KB)` : ` (${(bytes / 1e6).toFixed(1)} MB)`;

/**
 * The size is left out when `bytes` is null, and the Android details when the artifact has no
 * package id, as with desktop artifacts.
 */
function describeArtifact({ file, bytes, package: id, versionName, versionCode, minSdk, targetSdk }: BuildArtifact) {
  const size = bytes === null ? "" : sizeOf(bytes);
  const app = id ? ` -- ${id} ${versionName} (code ${versionCode}), Android ${minSdk}+ targeting ${targetSdk}` : "";
  return `built: ${file}${size}${app}`;
}

/** Build status as text for the agent. */
export function describeBuild(build: BuildSnapshot): string {
  const { status, kind, step, target, app, artifacts = [], checks = [], warnings = [], reasons = [], error, phoneTest } = build;
  const lines = [status === "building" ? `status: building (${step})` : `status: ${status}`];
  if (target) lines.push(`project: ${target.label}${app ? ` -- ${app.name} ${app.version}` : ""}`);
  lines.push(...artifacts.map(describeArtifact));
  lines.push(...checks.map(({ ok, what }) => `${ok ? "ok" : "PROBLEM"}: ${what}`));
  if (phoneTest && !phoneTest.ran) lines.push(`phone: ${phoneTest.detail}`);
  // The crash log is added whether or not the test counts as run; the `in` check is needed because
  // not each form of the result has that field.
  if (phoneTest && "crash" in phoneTest && phoneTest.crash) lines.push("--- crash log ---", phoneTest.crash);
  lines.push(...warnings.map((warning) => `note: ${warning}`), ...reasons.map((reason) => `reason: ${reason}`));
  if (error) {
    lines.push(`failed at: ${error.stage} (${error.category}) - ${error.summary}`);
    if (error.retryable) lines.push(retryableAdvice(error.category));
    if (error.category === "toolchain") {
      lines.push("Toolchains come only from velmo_toolchains_ensure (it asks the user). Never install them any other way.");
    }
    if (error.excerpt) lines.push("--- output ---", error.excerpt);
  } else if (status === "succeeded") {
    if (kind === "desktop") {
      const system = systemName(process.platform);
      lines.push(`It runs on ${system} only. Tell the user; for another system, Velmo has to build it on such a computer.`);
    }
    lines.push(
      "Tell the user where the files are and what each is for (APK: install on a phone; AAB: upload to Google Play; game and desktop builds: run or share).",
    );
  }
  return lines.join("\n");
}
