/** What a program writes for a value that it doesn't have, or leaves there of a template. */
const NO_VALUE = /\{\{[^{}]{1,60}\}\}|\[object \w+\]|\b(?:undefined|NaN)\b|\bInvalid Date\b/;

/** How a missing value is told. */
export const missingValue = (said: string) =>
  `The page shows "${NO_VALUE.exec(said)?.[0]}" in place of a value: "${said.slice(0, 100)}".`;

/**
 * Tells whether somebody wrote such a word where it stands, as "Slope: undefined" in a lesson: then it is in the project's sources,
 * and what a program puts there for a missing value is not.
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
    // A text of its own, but not one that something is compared with.
    const text = new RegExp(
      `(?<![=!]= ?|case ?)["'\`>]([^"'\`<>]{0,80}${word.replace(/\W/g, "\\$&")}[^"'\`<>]{0,80})["'\`<](?! ?[=!]=)`,
      "g",
    );
    return [...sources.matchAll(text)].some(([, written = ""]) => said.includes(written.trim()));
  };
}
