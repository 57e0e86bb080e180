/** Quotes a value as a single shell argument. Prevents command injection. */
export const shellQuote = (value: unknown): string => `'${String(value ?? "").replaceAll("'", "'\\''")}'`;
