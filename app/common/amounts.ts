/** Short formats for money, times and token counts. */

/** Formats a past time as "just now", "5m ago", "3h ago" or "12d ago". Future times become "just now". */
export function formatTimeAgo(date: Date): string {
  const minutes = Math.floor((Date.now() - date.getTime()) / 60_000);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

const WEEK = 7 * 24 * 60 * 60_000;
/** Like `formatTimeAgo`, but returns the date for times older than a week. */
export const shortRelativeTime = (date: Date): string =>
  Date.now() - date.getTime() < WEEK ? formatTimeAgo(date) : date.toLocaleDateString();

/** Formats paise as "₹599", or "₹599.50" if the amount isn't a whole number of rupees. */
export const formatRupees = (paise: number) =>
  (paise / 100).toLocaleString("en-IN", { style: "currency", currency: "INR", minimumFractionDigits: paise % 100 ? 2 : 0 });

/** Formats a token count as "999", "41.3k" or "2M". */
export function formatTokenCount(count: number): string {
  if (!(count > 0 && Number.isFinite(count))) return "0";
  const tenths = (value: number) => String(Math.round(value * 10) / 10);
  if (count >= 999_950) return `${tenths(count / 1_000_000)}M`;
  return count >= 1_000 ? `${tenths(count / 1_000)}k` : String(Math.round(count));
}
