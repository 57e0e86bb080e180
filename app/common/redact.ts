// A terminal's control sequences: colours and cursor moves, and titles or links up to their end mark.
const ESC = String.fromCharCode(27);
const BEL = String.fromCharCode(7);
const CONTROL_SEQUENCES = new RegExp(`${ESC}\\[[0-9;?]*[ -/]*[@-~]|${ESC}\\][^${BEL}${ESC}]*(?:${BEL}|${ESC}\\\\)`, "g");

/** The text without terminal control sequences. */
export function stripAnsi(text: unknown): string {
  return String(text ?? "").replace(CONTROL_SEQUENCES, "");
}

// Each takes linear time: a name is scanned once as a whole word, an address only from its "://".
const MASKS: [pattern: RegExp, mask: string][] = [
  // First: a header named like a secret would otherwise lose only the word before the token.
  [/\b(Bearer|Basic)\s+[A-Za-z0-9._~+/-]{8,}=*/gi, "$1 ****"],
  [
    /\b(?=\w*?(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD))(?=(\w+))\1(?:\\?["'])?\s*[=:]\s*(?:"(?:[^"\\]|\\.)*"|'[^']*'|\S+)/gi,
    "$1=****",
  ],
  [/\b(sk|pk|rk)[-_](?:live|test|proj)?[-_]?[A-Za-z0-9]{12,}\b/g, "$1-****"],
  [/\bgh[pousr]_[A-Za-z0-9]{20,}\b/g, "gh*_****"],
  [/\bxox[abposr]-[A-Za-z0-9-]{10,}\b/g, "xox*-****"],
  [/(?<=[a-z0-9+.-]:\/\/)[^\s:/@]*:[^\s/?#]+@/gi, "****@"],
];

/** A line of output with its credentials masked. Every line passes here before it is logged or shown. */
export function redact(line: unknown): string {
  return MASKS.reduce((text, [pattern, mask]) => text.replace(pattern, mask), String(line ?? ""));
}
