// Terminal control sequences: colours, cursor movements, window titles and links.
const ESC = String.fromCharCode(27);
const BEL = String.fromCharCode(7);
const CONTROL_SEQUENCES = new RegExp(`${ESC}\\[[0-9;?]*[ -/]*[@-~]|${ESC}\\][^${BEL}${ESC}]*(?:${BEL}|${ESC}\\\\)`, "g");

export function stripAnsi(text: unknown): string {
  return String(text ?? "").replace(CONTROL_SEQUENCES, "");
}

// All patterns run in linear time: names are scanned once as whole words, URLs only from "://".
const MASKS: [pattern: RegExp, mask: string][] = [
  // Must be first: the next pattern would mask only "Bearer" in `token: Bearer …`.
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

/** Masks credentials in a line of output. Use it for all output before logging or showing it. */
export function redact(line: unknown): string {
  return MASKS.reduce((text, [pattern, mask]) => text.replace(pattern, mask), String(line ?? ""));
}
