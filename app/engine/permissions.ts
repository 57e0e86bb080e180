/** The engine decides nothing by itself: it asks about every call, and Velmo judges it. */
export const codePermissions = () => ({ "*": "ask" }) as const;

/** Whether a pattern matches a whole text as the engine matches it: `*` any run of characters, `?` any one, a final " *" may be missing. */
export function wildcardMatch(text: string, pattern: string): boolean {
  if (pattern.endsWith(" *") && matches(text, pattern.slice(0, -2))) return true;
  return matches(text, pattern);
}

/** Goes back to the latest star alone, so that a long command takes no more than its length times the pattern's. */
function matches(text: string, pattern: string): boolean {
  let at = 0;
  let next = 0;
  let star = -1;
  let resume = 0;
  while (at < text.length) {
    if (pattern[next] === "*") {
      star = next++;
      resume = at;
    } else if (next < pattern.length && (pattern[next] === "?" || pattern[next] === text[at])) {
      next++;
      at++;
    } else if (star >= 0) {
      next = star + 1;
      at = ++resume;
    } else return false;
  }
  while (pattern[next] === "*") next++;
  return next === pattern.length;
}
