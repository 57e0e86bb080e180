import { mediumDate } from "../../foundation/dates.ts";

// Created once: creating an `Intl` format is slow, and a long chat shows hundreds of times.
const SOME_TIME_AGO = new Intl.RelativeTimeFormat("en", { numeric: "auto" });
const MOMENT = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

/** Formats date and time of day. */
export const formatMoment = (time: number) => MOMENT.format(time);

/** "just now", "5 minutes ago", "yesterday". Returns the date if the time is a week ago or more. */
export function formatRelativeTime(time: number, now: number): string {
  const seconds = Math.max(0, Math.floor((now - time) / 1_000));
  if (seconds < 45) return "just now";
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return SOME_TIME_AGO.format(-minutes, "minute");
  const hours = Math.round(minutes / 60);
  if (hours < 24) return SOME_TIME_AGO.format(-hours, "hour");
  const days = Math.round(hours / 24);
  if (days < 7) return SOME_TIME_AGO.format(-days, "day");
  return mediumDate(time);
}
