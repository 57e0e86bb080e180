/** Whether a pattern covers a whole text: `*` stands for any run of characters, `?` for one, everything else for itself. */
export function matchesPattern(text: string, pattern: string): boolean {
  let [at, next] = [0, 0];
  // Where the last star stands, and how much of the text it covers so far; no other star is ever tried again.
  let [star, covered] = [-1, 0];
  while (at < text.length) {
    if (pattern[next] === "*") {
      star = next++;
      covered = at;
    } else if (pattern[next] === "?" || pattern[next] === text[at]) {
      next++;
      at++;
    } else if (star >= 0) {
      next = star + 1;
      at = ++covered;
    } else return false;
  }
  while (pattern[next] === "*") next++;
  return next === pattern.length;
}

/** Whether a command is one that a rule speaks of. A rule that ends in " *" also means the command without anything after it. */
export const matchesRule = (input: string, pattern: string): boolean =>
  matchesPattern(input, pattern) || (pattern.endsWith(" *") && matchesPattern(input, pattern.slice(0, -2)));
