/** A long-running command's output is its latest part alone, behind this mark. */
const CUT = "...\n\n";
/** Two outputs that share less may do so by chance. */
const MIN_SHARED = 32;

/** Stands where more was printed between two reports than a report holds. */
export const LEFT_OUT = "\n[… part of the output is left out here …]\n";

/** What a command printed since its output read `before`; null when there is nothing new. What was shown stays true. */
export function outputDelta(before: string, now: string): { text: string } | null {
  if (now.startsWith(before)) return now === before ? null : { text: now.slice(before.length) };
  const latest = now.startsWith(CUT) ? now.slice(CUT.length) : now;
  if (before.includes(latest)) return null;
  const shared = sharedLength(before, latest);
  return { text: shared >= MIN_SHARED ? latest.slice(shared) : LEFT_OUT + latest };
}

/** The length of the longest end of one text that the other begins with, found in linear time whatever they repeat. */
function sharedLength(ending: string, beginning: string): number {
  const fallbacks = new Uint32Array(beginning.length);
  const next = (matched: number, char: number) => {
    let length = matched;
    while (length > 0 && beginning.charCodeAt(length) !== char) length = fallbacks[length - 1] ?? 0;
    return beginning.charCodeAt(length) === char ? length + 1 : length;
  };
  for (let at = 1; at < beginning.length; at++) fallbacks[at] = next(fallbacks[at - 1] ?? 0, beginning.charCodeAt(at));
  let matched = 0;
  for (let at = Math.max(0, ending.length - beginning.length); at < ending.length; at++) {
    matched = next(matched, ending.charCodeAt(at));
  }
  return matched;
}
