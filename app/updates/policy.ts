/** What the product's server still lets people use, and how the shell speaks of it. */
import { isRecord } from "../common/is-record.ts";
import { trimAddress } from "../flavor.ts";

const POLICY_FILE = "desktop-policy.json";
const MAX_MESSAGE = 400;

export type Policy = { minimumVersion: string; message: string | null };

/** One to four numbers with dots between them; a pre-release has another form. */
export const isVersion = (value: unknown): value is string => typeof value === "string" && /^\s*\d+(\.\d+){0,3}\s*$/.test(value);

/** Negative, zero or positive, as the first sorts before, with or after the second. */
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

/** The policy in a text or a parsed value; null when it requires nothing. */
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

/** A version that is no plain number, such as a pre-release, is never too old. */
export const isBelowMinimum = (version: string, policy: Policy | null) =>
  policy !== null && isVersion(version) && compareVersions(version, policy.minimumVersion) < 0;

/** The server's policy. Whatever keeps it from being read requires nothing of anybody. */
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
 * Whether a minimum may be published: every platform's feed must serve a version that it lets in. `packaging/minimum.mjs`
 * asks it.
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
