/** Options of the date, time and colour pickers. */

const two = (number: number) => String(number).padStart(2, "0");

/** Formats a date as the value of a date field. */
export const dateOf = (date: Date) => `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;

/** Returns the days of a month for a grid with weeks from Monday, with empty entries before the first day. */
export function monthGrid(first: Date): string[] {
  const gaps = Array.from({ length: (first.getDay() + 6) % 7 }, () => "");
  const days = new Date(first.getFullYear(), first.getMonth() + 1, 0).getDate();
  return [...gaps, ...Array.from({ length: days }, (_, at) => dateOf(new Date(first.getFullYear(), first.getMonth(), at + 1)))];
}

/** Returns the ISO week of a date. Its year is the one that contains its Thursday. */
export function weekOf(date: string): string {
  const thursday = new Date(`${date}T12:00`);
  thursday.setDate(thursday.getDate() + 3 - ((thursday.getDay() + 6) % 7));
  const year = thursday.getFullYear();
  const days = Math.round((thursday.getTime() - new Date(year, 0, 1, 12).getTime()) / 86_400_000);
  return `${year}-W${two(1 + Math.floor(days / 7))}`;
}

export const timesOfDay = () => Array.from({ length: 48 }, (_, at) => `${two(Math.floor(at / 2))}:${at % 2 ? "30" : "00"}`);

/** Ten greys, and ten hues in six steps from light to dark. */
export const PALETTE: readonly string[] = [
  ...Array.from({ length: 10 }, (_, at) => hex(0, 0, 1 - at / 9)),
  ...[0.85, 0.72, 0.6, 0.5, 0.38, 0.25].flatMap((light) => Array.from({ length: 10 }, (_, at) => hex(at * 36, 0.85, light))),
];

function hex(hue: number, strength: number, light: number): string {
  const reach = strength * Math.min(light, 1 - light);
  const channel = (offset: number) => {
    const at = (offset + hue / 30) % 12;
    return Math.round(255 * (light - reach * Math.max(-1, Math.min(at - 3, 9 - at, 1))));
  };
  return `#${[0, 8, 4].map((offset) => channel(offset).toString(16).padStart(2, "0")).join("")}`;
}
