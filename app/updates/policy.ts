/** The minimum version that the product's server requires, and the text about it. */
import { isRecord } from "../common/is-record.ts";
import { trimAddress } from "../flavor.ts";

const POLICY_FILE = "desktop-policy.json";
const MAX_MESSAGE = 400;

export type Policy = { minimumVersion: string; message: string | null };

/** Whether a value has one to four numbers with dots between them. False for pre-releases. */
export const isVersion = (value: unknown): value is string => typeof value === "string" && /^\s*\d+(\.\d+){0,3}\s*$/.test(value);

/** Returns a negative number if `a` is older than `b`, a positive one if it is newer, and zero if they are equal. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [a, b].map((text) =>
    text
      .trim()
      .split("-", 1)[0]!
      .split(".")
      .map((part) => Number.parseInt(part, 10) || 0),
  ) as [number[], number[]];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/** Parses a policy from a text or an object. Returns null if it is invalid, which means that no minimum applies. */
export function parsePolicy(doc: unknown): Policy | null {
  let value = doc;
  if (typeof doc === "string") {
    try {
      value = JSON.parse(doc);
    } catch {
      return null;
    }
  }
  if (!isRecord(value) || !isVersion(value.minimumVersion)) return null;
  const message = typeof value.message === "string" ? value.message.trim().slice(0, MAX_MESSAGE) : "";
  return { minimumVersion: value.minimumVersion.trim(), message: message || null };
}

/** Whether a version is too old. Always false for pre-releases. */
export const isBelowMinimum = (version: string, policy: Policy | null) =>
  policy !== null && isVersion(version) && compareVersions(version, policy.minimumVersion) < 0;

/** Fetches the server's policy. Returns null after any error, so that nobody is locked out. */
export async function fetchUpdatePolicy(serverUrl: string, request = fetch): Promise<Policy | null> {
  try {
    const response = await request(`${trimAddress(serverUrl)}/downloads/${POLICY_FILE}`, {
      cache: "no-store",
      headers: { "cache-control": "no-cache" },
      signal: AbortSignal.timeout(10_000),
    });
    return response.ok ? parsePolicy(await response.text()) : null;
  } catch {
    return null;
  }
}

export function installerUrl(appUrl: string, platform: NodeJS.Platform): string {
  const server = trimAddress(appUrl);
  if (platform === "darwin") return `${server}/downloads/Velmo-Mac.dmg`;
  return platform === "win32" ? `${server}/downloads/Velmo-Win.exe` : server;
}

type Required = { currentVersion: string; policy: Policy; downloadedVersion: string | null };
export function requiredUpdateText({ currentVersion, policy, downloadedVersion }: Required) {
  const target = downloadedVersion ?? policy.minimumVersion;
  const standard = `This version of Velmo (${currentVersion}) is no longer supported. Update to ${target} or later to keep using Velmo.`;
  return { message: "Update required", detail: policy.message ?? standard };
}

/**
 * Whether a minimum version may be published: every platform's update feed must offer a version that meets it. Used by
 * `packaging/minimum.mjs`.
 * @public
 */
export function checkMinimumAgainstFeeds(minimumVersion: string, liveVersions: Record<string, string | null>) {
  const refused = (reason: string) => ({ ok: false, reason });
  if (!isVersion(minimumVersion)) return refused(`"${minimumVersion}" is not a version like 1.1.16`);
  const live = Object.entries(liveVersions).filter((feed): feed is [string, string] => feed[1] !== null);
  if (!live.length) return refused("no live update feed was found, so nothing could update");
  const behind = live.find(([, version]) => compareVersions(version, minimumVersion) < 0);
  if (!behind) return { ok: true, reason: null };
  return refused(
    `${behind[0]} serves ${behind[1]}, older than ${minimumVersion}: those apps could not update and would be locked out`,
  );
}
