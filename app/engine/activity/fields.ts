/** Readers for the fields of untrusted reports. A missing field or a wrong type gives an empty value, never an error. */
export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Fields) : {};

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const numberOf = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

/** Returns the first value that is a non-empty string. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === "string" && value !== "");

/** Truncates a text to `most` characters; the last one is then "…". Returns "" for other types. */
export function bounded(value: unknown, most: number): string {
  const text = typeof value === "string" ? value : "";
  return text.length > most ? `${text.slice(0, most - 1)}…` : text;
}
