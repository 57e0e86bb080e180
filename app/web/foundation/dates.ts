/** Formats dates in the order of the person's locale. A missing time gives an empty text. */

/** Creates the `Intl` format on first use and reuses it: creating one is slow, and tables show hundreds of dates. */
function reusedFormat(options: Intl.DateTimeFormatOptions) {
  let format: Intl.DateTimeFormat | undefined;
  return (time: number) => {
    format ??= new Intl.DateTimeFormat(undefined, options);
    return format.format(time);
  };
}
const withoutYear = reusedFormat({ day: "numeric", month: "short" });
const withYear = reusedFormat({ day: "numeric", month: "short", year: "numeric" });

/** As in "2 January 2027". */
export const longDate = (time?: Date | number | string | null) =>
  time ? new Date(time).toLocaleDateString(undefined, { day: "numeric", month: "long", year: "numeric" }) : "";

/** As in "2 Jan 2027". */
export const mediumDate = (time?: number | null) => (time ? withYear(time) : "");

/** As in "2 Jan 2027", but without the year if it is the current one. */
export function shortDate(time?: number | null): string {
  if (!time) return "";
  return (new Date(time).getFullYear() === new Date().getFullYear() ? withoutYear : withYear)(time);
}
