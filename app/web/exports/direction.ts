const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/** Whether the text reads from right to left, by its first letter; null when it has none. */
export function isRightToLeft(text: string): boolean | null {
  const [first] = /\p{L}/u.exec(text) ?? [];
  return first === undefined ? null : RIGHT_TO_LEFT.test(first);
}
