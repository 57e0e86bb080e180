/** Supported text encodings. CSV exports of banks and office programs often aren't UTF-8. */
export type Encoding = "utf-8" | "utf-16le" | "utf-16be" | "shift_jis" | "windows-1252";
/** `bom`: the file starts with a byte order mark, which `text` doesn't contain. */
type DecodedText = { text: string; encoding: Encoding; bom: boolean };

/** Number of bytes checked for NUL. A file with a NUL byte there is binary, unless it starts with a UTF-16 byte order mark. */
export const NUL_CHECK_BYTES = 8_000;
/** Control characters other than white space. Text doesn't contain them. */
const CONTROL_CHARACTER = /[^\P{Cc}\s]/u;

/**
 * Characters 0x80 to 0x9F in Windows-1252. Node.js without full ICU data doesn't support this encoding, and would decode "€" as a control
 * character.
 */
const WINDOWS_1252_CHARACTERS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";
const CHUNK_BYTES = 8_192;

/**
 * Decodes bytes, including the byte order mark. Throws if the bytes are invalid in this encoding. With `isStart`, they may end inside a
 * character.
 */
export function decodeBytes(bytes: Uint8Array, encoding: Encoding, isStart = false): string {
  if (encoding !== "windows-1252")
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes, { stream: isStart });
  let text = "";
  for (let at = 0; at < bytes.length; at += CHUNK_BYTES) text += String.fromCharCode(...bytes.subarray(at, at + CHUNK_BYTES));
  return text.replace(/[\x80-\x9f]/g, (letter) => WINDOWS_1252_CHARACTERS[letter.charCodeAt(0) - 0x80]!);
}

function decode(bytes: Uint8Array, encoding: Encoding, isStart: boolean): DecodedText | null {
  try {
    const text = decodeBytes(bytes, encoding, isStart);
    if (encoding !== "utf-8" && CONTROL_CHARACTER.test(text)) return null;
    const bom = text.startsWith("\uFEFF");
    return { text: bom ? text.slice(1) : text, encoding, bom };
  } catch {
    return null;
  }
}

/** Two kana in a row occur in almost all Japanese text. A German text that starts with ‚Ü would be decoded to a single one. */
const KANA = /[\u3041-\u30fe]{2}/;
/** Shift JIS, which Excel uses for CSV files in Japan. */
function decodeJapanese(bytes: Uint8Array, isStart: boolean): DecodedText | null {
  const read = decode(bytes, "shift_jis", isStart);
  return read && KANA.test(read.text) ? read : null;
}

/** Detects the encoding and decodes a file. Returns null for binary data. With `isStart`, the bytes are only the beginning of the file. */
export function decodeText(bytes: Uint8Array, isStart = false): DecodedText | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode(bytes, "utf-16le", isStart);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode(bytes, "utf-16be", isStart);
  if (bytes.subarray(0, NUL_CHECK_BYTES).includes(0)) return null;
  return decode(bytes, "utf-8", isStart) ?? decodeJapanese(bytes, isStart) ?? decode(bytes, "windows-1252", isStart);
}
