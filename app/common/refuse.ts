/** A failure, in words for whoever asked. */
export const refuse = (error: string) => ({ ok: false as const, error });
