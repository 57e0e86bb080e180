/** Reading reports: any of their fields may be missing or of another type, and none of that is a failure. */
export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Fields) : {};

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const numberOf = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

/** The first of the values that is text with something in it. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === "string" && value !== "");

/** A text of at most `most` characters, the last one "…" when it was longer. */
export function bounded(value: unknown, most: number): string {
  const text = typeof value === "string" ? value : "";
  return text.length > most ? `${text.slice(0, most - 1)}…` : text;
}
