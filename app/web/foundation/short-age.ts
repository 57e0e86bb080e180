const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago something was, in as few letters as a row has room for: "4m ago", "2d ago". */
export function shortAge(date: Date, now = Date.now()): string {
  const age = now - date.getTime();
  if (age < MINUTE) return "just now";
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m ago`;
  if (age < DAY) return `${Math.floor(age / HOUR)}h ago`;
  return `${Math.floor(age / DAY)}d ago`;
}

/** The same, with the date from a week on. */
export const shortRelativeTime = (date: Date, now = Date.now()): string =>
  now - date.getTime() < 7 * DAY ? shortAge(date, now) : date.toLocaleDateString();
