/** The engine's prefix for truncated output: only the latest part of a long output is reported. */
const CUT = "...\n\n";
/** Minimum overlap in characters. A shorter match between two outputs may be a coincidence. */
const MIN_SHARED = 32;

/** Placeholder for output that is missing because more was printed between two reports than a report holds. */
export const LEFT_OUT = "\n[… part of the output is left out here …]\n";

/**
 * Returns what a command printed since its output was `before`, or null when nothing is new. Output that is already shown is never
 * withdrawn.
 */
export function outputDelta(before: string, now: string): { text: string } | null {
  if (now.startsWith(before)) return now === before ? null : { text: now.slice(before.length) };
  const latest = now.startsWith(CUT) ? now.slice(CUT.length) : now;
  if (before.includes(latest)) return null;
  const shared = sharedLength(before, latest);
  return { text: shared >= MIN_SHARED ? latest.slice(shared) : LEFT_OUT + latest };
}

/** Returns the length of the longest suffix of `ending` that is a prefix of `beginning`, in linear time (KMP). */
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
