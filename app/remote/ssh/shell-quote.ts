/** Any value as one word of a command line for a server. */
export const shellQuote = (value: unknown): string => `'${String(value ?? "").replaceAll("'", "'\\''")}'`;
