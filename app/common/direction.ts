const RTL = "\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc\\u{10800}-\\u{10fff}\\u{1e800}-\\u{1efff}";
const LETTER = { rtl: `[\\p{L}&&[${RTL}]]`, ltr: `[\\p{L}--[${RTL}]]` };
const IS_RTL = new RegExp(LETTER.rtl, "v");
/** Matches words of one direction, including the numbers and punctuation between them. */
const stretch = (own: string, other: string) => new RegExp(`${own}(?:(?:(?!${other}).)*(?:${own}|\\p{Nd}))?`, "gsv");
const WORDS = { rtl: stretch(LETTER.rtl, LETTER.ltr), ltr: stretch(LETTER.ltr, LETTER.rtl) };

/** Whether the text reads from right to left, by its first letter. Null if it has no letter. */
export function isRightToLeft(text: string): boolean | null {
  const [first] = /\p{L}/u.exec(text) ?? [];
  return first === undefined ? null : IS_RTL.test(first);
}

/** Splits a line into parts of one reading direction each. Numbers and punctuation outside of words get the line's direction. */
export function splitByDirection(text: string, isLineRightToLeft: boolean): { text: string; isRightToLeft: boolean }[] {
  const parts: { text: string; isRightToLeft: boolean }[] = [];
  const add = (text: string, isRightToLeft: boolean) => text && parts.push({ text, isRightToLeft });
  let done = 0;
  for (const { 0: words, index } of text.matchAll(WORDS[isLineRightToLeft ? "ltr" : "rtl"])) {
    add(text.slice(done, index), isLineRightToLeft);
    add(words, !isLineRightToLeft);
    done = index + words.length;
  }
  add(text.slice(done), isLineRightToLeft);
  return parts;
}
