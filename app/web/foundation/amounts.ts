/** Numbers, money and times in the few letters that a meter or a row has room for. */

/** A count as "999", "1.5k" or "2M". */
export function formatTokenCount(count: number): string {
  if (!Number.isFinite(count) || count < 0) return "0";
  const short = (unit: number, sign: string) => `${Math.round((count / unit) * 10) / 10}${sign}`;
  if (count >= 1_000_000) return short(1_000_000, "M");
  if (count >= 1_000) return short(1_000, "k");
  return String(Math.round(count));
}

/** The time until something, in its two largest parts. */
export function formatCountdown(ms: number): string {
  if (!(ms > 0)) return "0s";
  const seconds = Math.floor(ms / 1000);
  const [days, hours] = [Math.floor(seconds / 86_400), Math.floor(seconds / 3600) % 24];
  const [minutes, rest] = [Math.floor(seconds / 60) % 60, seconds % 60];
  if (days >= 2) return `${days} days`;
  if (days === 1) return hours ? `1 day ${hours}h` : "1 day";
  if (hours) return `${hours}h ${minutes}m`;
  return minutes ? `${minutes}m ${rest}s` : `${rest}s`;
}

/** A moment in the past as "just now", "5m ago", "3h ago" or "12d ago"; one still to come is "just now". */
export function formatTimeAgo(date: Date): string {
  const minutes = Math.floor((Date.now() - date.getTime()) / 60_000);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

const WEEK = 7 * 24 * 60 * 60_000;
/** The same, with the date in place of seven days and more. */
export const shortRelativeTime = (date: Date): string =>
  Date.now() - date.getTime() < WEEK ? formatTimeAgo(date) : date.toLocaleDateString();

const rupees = new Intl.NumberFormat("en-IN", { style: "currency", currency: "INR", maximumFractionDigits: 0 });
export const formatRupees = (paise: number) => rupees.format(paise / 100);

/** When the daily and monthly usage windows begin anew, unless the server says otherwise. */
export const startOfNextUtcDay = (now: Date) => new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + 1));
export const startOfNextUtcMonth = (now: Date) => new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1));
