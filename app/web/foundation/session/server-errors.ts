/** Parses the server's error messages. Pages must use these functions instead of searching the text themselves. */

/** Objections that a person must accept before the server changes the code of apps. Each is a sentence, or null. */
export type Objections = {
  /** Files that were changed elsewhere, too. */
  clash: string | null;
  /** Apps that would no longer start, and why. */
  broken: string | null;
  /** App data that would be lost. */
  lost: string | null;
};

/** Returns the objections from an error message, where each has its own prefix. Returns null for other errors. */
export function objectionsIn(error: unknown): Objections | null {
  const said = error instanceof Error ? error.message : "";
  const about = (beginning: string) => new RegExp(`${beginning}: (.+?)(?: Entries lost: |$)`, "s").exec(said)?.[1] ?? null;
  const objections = { clash: about("Merge conflict"), broken: about("Doesn’t start"), lost: about("Entries lost") };
  return Object.values(objections).some((sentence) => sentence !== null) ? objections : null;
}

const LIMIT_SENTENCE = "This message is too long to send:";
/** Returns the server's sentence about a message that is too long; null for other errors. */
export function messageLimitDetail(error: unknown): string | null {
  const text = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  const at = text.indexOf(LIMIT_SENTENCE);
  return at < 0 ? null : text.slice(at);
}
