/** Whether the whole text matches the pattern: `*` is any number of characters, `?` is one character. */
export function matchesPattern(input: string, rule: string): boolean {
  // Compare whole characters: some consist of two UTF-16 units.
  const [text, pattern] = [[...input], [...rule]];
  let [at, next] = [0, 0];
  // Position of the last `*`, and how much text it covers. Backtracking only to the last `*` keeps the running time low.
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

/** Whether a rule applies to a command. A rule that ends with " *" also applies to the command without arguments. */
export const matchesRule = (input: string, pattern: string): boolean =>
  matchesPattern(input, pattern) || (pattern.endsWith(" *") && matchesPattern(input, pattern.slice(0, -2)));
