/** What programs display for a missing value, and placeholders that a template engine didn't fill in. */
const NO_VALUE = /\{\{[^{}]{1,60}\}\}|\[object \w+\]|\b(?:undefined|NaN)\b|\bInvalid Date\b/;

/** Returns the error message for a missing value. */
export const missingValue = (said: string) =>
  `The page shows "${NO_VALUE.exec(said)?.[0]}" in place of a value: "${said.slice(0, 100)}".`;

/**
 * Returns a function that tells whether such a text is intended, as "Slope: undefined" in a lesson. Then the project's source contains it,
 * unlike a text that a program displays for a missing value.
 */
export function createWrittenWords(readSources: () => string) {
  let sources: string | undefined;
  return (said: string): boolean => {
    const word = NO_VALUE.exec(said)?.[0];
    if (!word) return true;
    sources ??= readSources().replace(/\s+/g, " ");
    const parts = said.split(/\s+/);
    const at = parts.findIndex((part) => part.includes(word.split(" ")[0]!));
    const asItStands = [parts.slice(Math.max(0, at - 2), at + 1), parts.slice(at, at + 3)];
    if (asItStands.some((some) => some.length > 1 && sources!.includes(some.join(" ")))) return true;
    // Also accept a string or element that consists of the text, but not a string that something is compared with.
    const text = new RegExp(
      `(?<![=!]= ?|case ?)["'\`>]([^"'\`<>]{0,80}${word.replace(/\W/g, "\\$&")}[^"'\`<>]{0,80})["'\`<](?! ?[=!]=)`,
      "g",
    );
    return [...sources.matchAll(text)].some(([, written = ""]) => said.includes(written.trim()));
  };
}
