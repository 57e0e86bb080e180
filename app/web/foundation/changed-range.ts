/** Returns the single range in which two texts differ: `start` to `end` in the old text, `start` to `newEnd` in the new one. */
export function changedRange(old: string, text: string): { start: number; end: number; newEnd: number } {
  const shorter = Math.min(old.length, text.length);
  let start = 0;
  while (start < shorter && old[start] === text[start]) start++;
  let alike = 0;
  while (alike < shorter - start && old.at(-1 - alike) === text.at(-1 - alike)) alike++;
  return { start, end: old.length - alike, newEnd: text.length - alike };
}
