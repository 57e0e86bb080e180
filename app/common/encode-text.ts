import { decodeBytes, decodeText, type Encoding } from "./decode-text.ts";

const WINDOWS_1252 = decodeBytes(
  Uint8Array.from({ length: 256 }, (_, byte) => byte),
  "windows-1252",
);

/** The bytes of each character in Shift JIS, an older Japanese encoding. */
let japanese: Map<string, number[]> | undefined;
function readJapaneseBytes() {
  const decoder = new TextDecoder("shift_jis");
  const letters = new Map(Array.from({ length: 256 }, (_, byte) => [decoder.decode(Uint8Array.of(byte)), [byte]]));
  for (let first = 0x81; first <= 0xfc; first++)
    for (let second = 0x40; second <= 0xfc; second++) {
      const letter = decoder.decode(Uint8Array.of(first, second));
      // Some characters have several codes. Windows never writes those that begin with these two bytes.
      if (!letters.has(letter) && first !== 0xed && first !== 0xee) letters.set(letter, [first, second]);
    }
  return letters;
}
function japaneseBytes(text: string): Buffer {
  japanese ??= readJapaneseBytes();
  return Buffer.from(Array.from(text, (letter) => japanese!.get(letter) ?? []).flat());
}

/** Encodes a text. Returns null if the bytes would be decoded as another text. */
export function encodeText(text: string, encoding: Encoding): Buffer | null {
  if (encoding === "utf-8") return Buffer.from(text);
  const bytes =
    encoding === "shift_jis"
      ? japaneseBytes(text)
      : encoding === "windows-1252"
        ? Buffer.from(Array.from(text, (character) => WINDOWS_1252.indexOf(character)))
        : Buffer.from(text, "utf16le");
  if (encoding === "utf-16be") bytes.swap16();
  const read = decodeText(bytes);
  return read && (read.bom ? "\uFEFF" : "") + read.text === text ? bytes : null;
}
