/** Creates a failed result with an error message for the caller. */
export const refuse = (error: string) => ({ ok: false as const, error });
