/** Who signed a built Android file. */
/** The fingerprint in a tool's output, written alike whichever tool it was. */
export function parseCertSha256(text: string): string | null {
  const digits = /SHA-?256(?: digest)?:\s*([0-9a-f:]{64,95})/i.exec(text)?.[1]?.replaceAll(":", "").toLowerCase();
  return digits?.length === 64 ? digits : null;
}
