/** What the server says when it refuses, as values: it says it in sentences, and no page searches them. */

/** What a person has to agree to before the server changes the code of apps. Each is a sentence, or null for nothing of the kind. */
export type Objections = {
  /** The files that were changed elsewhere. */
  clash: string | null;
  /** The apps that wouldn't start any more, and why. */
  broken: string | null;
  /** The entries that would go. */
  lost: string | null;
};

/** The server's objections, which it puts into one text, each with its own beginning; null when it failed for another reason. */
export function objectionsIn(error: unknown): Objections | null {
  const said = error instanceof Error ? error.message : "";
  const about = (beginning: string) => new RegExp(`${beginning}: (.+?)(?: Entries lost: |$)`, "s").exec(said)?.[1] ?? null;
  const objections = { clash: about("Merge conflict"), broken: about("Doesn’t start"), lost: about("Entries lost") };
  return Object.values(objections).some((sentence) => sentence !== null) ? objections : null;
}

const LIMIT_SENTENCE = "This message is too long to send:";
/** What the server says about a message's length, out of the error around it; null for any other error. */
export function messageLimitDetail(error: unknown): string | null {
  const text = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  const at = text.indexOf(LIMIT_SENTENCE);
  return at < 0 ? null : text.slice(at);
}
