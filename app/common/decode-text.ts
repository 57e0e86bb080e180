/** What a text is written in. Exports of banks and offices are often older than UTF-8, or wider. */
export type Encoding = "utf-8" | "utf-16le" | "utf-16be" | "shift_jis" | "windows-1252";
/** `bom`: it begins with a byte-order mark, which `text` leaves out. */
type DecodedText = { text: string; encoding: Encoding; bom: boolean };

/** A NUL in so many bytes at its beginning tells that a file is no text, unless its mark says that it is a wide one. */
export const LOOKED_AT_FOR_NUL = 8_000;
/** Control characters, but for the white space among them: bytes that make such letters are no text. */
const NO_LETTER = /[^\P{Cc}\s]/u;

/**
 * Where Windows-1252 differs from the first letters of Unicode: from 0x80 on. Node knows that encoding only where it was built with all
 * language data, and then reads "€" as a control character.
 */
const OWN_LETTERS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";
const AT_ONCE = 8_192;

/** What bytes say in an encoding, with their mark. Throws where that is nothing. With `isStart` they may end within a letter. */
export function lettersOf(bytes: Uint8Array, encoding: Encoding, isStart = false): string {
  if (encoding !== "windows-1252")
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes, { stream: isStart });
  let text = "";
  for (let at = 0; at < bytes.length; at += AT_ONCE) text += String.fromCharCode(...bytes.subarray(at, at + AT_ONCE));
  return text.replace(/[\x80-\x9f]/g, (letter) => OWN_LETTERS[letter.charCodeAt(0) - 0x80]!);
}

function decode(bytes: Uint8Array, encoding: Encoding, isStart: boolean): DecodedText | null {
  try {
    const text = lettersOf(bytes, encoding, isStart);
    if (encoding !== "utf-8" && NO_LETTER.test(text)) return null;
    const bom = text.startsWith("\uFEFF");
    return { text: bom ? text.slice(1) : text, encoding, bom };
  } catch {
    return null;
  }
}

/** Almost every Japanese text has two of these in a row. A German quote that begins with ‚Ü becomes one. */
const KANA = /[\u3041-\u30fe]{2}/;
/** What Japanese programs write, as Excel does into a CSV file there. */
function decodeJapanese(bytes: Uint8Array, isStart: boolean): DecodedText | null {
  const read = decode(bytes, "shift_jis", isStart);
  return read && KANA.test(read.text) ? read : null;
}

/** The text in a file's bytes; null where there is none. With `isStart` the file goes on after them. */
export function decodeText(bytes: Uint8Array, isStart = false): DecodedText | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode(bytes, "utf-16le", isStart);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode(bytes, "utf-16be", isStart);
  if (bytes.subarray(0, LOOKED_AT_FOR_NUL).includes(0)) return null;
  return decode(bytes, "utf-8", isStart) ?? decodeJapanese(bytes, isStart) ?? decode(bytes, "windows-1252", isStart);
}
