const isInside = (byte: number | undefined) => byte !== undefined && (byte & 0xc0) === 0x80;

/** Returns the last position up to `end` that doesn't split a character. */
export function completeUtf8End(bytes: Uint8Array, end: number): number {
  let at = end - 1;
  while (at >= 0 && at > end - 4 && isInside(bytes[at])) at--;
  if (at < 0) return end;
  const first = bytes[at]!;
  const length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1;
  return at + length > end ? at : end;
}

/** Returns the first position from `start` on where a character begins. */
export function characterStart(bytes: Uint8Array, start: number): number {
  let at = start;
  while (isInside(bytes[at])) at++;
  return at;
}
