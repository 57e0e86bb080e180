/** Converts the server's token usage into time windows, each with its limit and reset time. */
import type { AiTokenUsage, BillingStatus } from "../../../server-api/index.ts";

export type UsageWindow = { key: string; label: string; used: number; limit: number; resetsAt: Date };

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const startOfNextUtcDay = (now: Date) => new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + 1));
const startOfNextUtcMonth = (now: Date) => new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1));

/** The windows that limit the person now; empty without limits. Limits of the plan (`status`) take precedence over those in `usage`. */
export function usageWindows(
  usage: AiTokenUsage | null | undefined,
  status: BillingStatus | null | undefined,
  now = new Date(),
): UsageWindow[] {
  if (!usage || usage.unlimited || !usage.hostedAiLimits) return [];
  const { resetAt, monthlyLimit, monthlyUsed = 0, dailyLimit = 0, dailyUsed = 0, burstUsed = dailyUsed, burstLimit = 0 } = usage;
  const windows =
    monthlyLimit === undefined
      ? [
          {
            key: "team-daily",
            label: "Team · today",
            used: dailyUsed,
            limit: dailyLimit,
            resetsAt: resetAt ? new Date(resetAt) : startOfNextUtcDay(now),
          },
        ]
      : [
          {
            key: "daily",
            label: "Today",
            used: burstUsed,
            limit: status?.dailyBurstCredits ?? burstLimit,
            resetsAt: startOfNextUtcDay(now),
          },
          {
            key: "monthly",
            label: "Monthly · all models",
            used: monthlyUsed,
            limit: status?.monthlyCreditGrant ?? monthlyLimit,
            resetsAt: startOfNextUtcMonth(now),
          },
        ];
  return windows.filter(({ limit }) => limit > 0);
}

export function usagePercent({ used, limit }: Pick<UsageWindow, "used" | "limit">): number {
  return limit > 0 ? Math.round(Math.min(1, Math.max(0, used / limit)) * 100) : 0;
}
export const usageTone = (percent: number) => (percent >= 100 ? "bad" : percent >= 80 ? "warn" : "live");

/** A team pays: `usage` then has a daily limit only. */
export const isTeamPaying = ({ monthlyLimit, dailyLimit }: AiTokenUsage) =>
  monthlyLimit === undefined && dailyLimit !== undefined;

/** Explains why the personal tokens are used again after the chosen team lost its paid seats. */
export const endedTeamNotice = ({ endedTeam }: AiTokenUsage) =>
  endedTeam && `The paid seats of ${endedTeam} have ended, so your own AI tokens are used.`;

/** Whether a model would answer now: top-up tokens are left, or every window is below its limit. */
export function hasTokens(usage: AiTokenUsage, status: BillingStatus | null | undefined): boolean {
  if (!isTeamPaying(usage) && (status?.topupCredits ?? usage.topupRemaining ?? 0) > 0) return true;
  const windows = usageWindows(usage, status);
  return windows.length > 0 && windows.every(({ used, limit }) => used < limit);
}

export function formatResetTime(resetsAt: Date, now: Date): string {
  const left = resetsAt.getTime() - now.getTime();
  if (left <= MINUTE) return "Resets in under a minute";
  if (left < HOUR) return `Resets in ${Math.floor(left / MINUTE)} min`;
  if (left < DAY) return `Resets in ${Math.floor(left / HOUR)} hr ${Math.floor((left % HOUR) / MINUTE)} min`;
  const time = resetsAt.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
  if (left < 7 * DAY) return `Resets ${resetsAt.toLocaleDateString(undefined, { weekday: "short" })} ${time}`;
  return `Resets ${resetsAt.toLocaleDateString(undefined, { day: "numeric", month: "short" })}, ${time}`;
}

/** Formats a duration in ms in its two largest units. */
export function formatCountdown(left: number): string {
  const seconds = Math.floor(Math.max(0, left) / 1_000);
  const [days, hours, minutes] = [86_400, 3_600, 60].map((unit) => Math.floor(seconds / unit)) as [number, number, number];
  if (days > 1) return `${days} days`;
  if (days) return hours % 24 ? `1 day ${hours % 24}h` : "1 day";
  if (hours) return `${hours}h ${minutes % 60}m`;
  return minutes ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
