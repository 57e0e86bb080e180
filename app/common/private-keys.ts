/** Finds private keys in text, also if line breaks or hyphens were changed by pasting. */

const BEGIN_MARKER = /(?<!-)-+ ?BEGIN ([A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?) ?-+/;
const PUTTY_HEADER = /^PuTTY-User-Key-File-\d+:/m;
const MARKER_TYPE = "OPENSSH PRIVATE KEY";
/** Start of each OpenSSH key in Base64. */
const MAGIC = "b3BlbnNzaC1rZXktdjEA";
// An OpenSSH key without its BEGIN and END lines, on one or several lines. The start of another key ends it.
const BARE_KEY = new RegExp(`${MAGIC}[A-Za-z0-9+/=]{20,}(?:\\s+(?!${MAGIC})[A-Za-z0-9+/=]{1,200}(?!\\S))*`, "g");

// Some files have "\n" instead of line breaks in a key. Programs that parse keys contain the BEGIN line too, but no key after it.
const KEY_IN_FILE = new RegExp(
  [
    /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----(?:\s|\\+[nr])*/,
    // Headers about encryption and the program that wrote the key.
    /(?:[A-Za-z-]+: [^\n\\]*(?:\n|\\+[nr])(?:\s|\\+[nr])*)*/,
    /[A-Za-z0-9+/]+=*(?:\s|\\+[nr]|-----END|$)/,
  ]
    .map(({ source }) => source)
    .join(""),
);

export type FoundKey = { start: number; end: number; key: string };

/**
 * Restores hyphens and spaces that a mail program or editor replaced with dashes and no-break spaces. All characters keep their positions.
 */
const withPlainHyphens = (text: string) =>
  text
    .replace(/[\u00ad\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g, "-")
    // Several in a row were hyphens, not spaces.
    .replace(/[\u00a0\u2007\u202f]+/g, ({ length }) => (length > 1 ? "-".repeat(length) : " "));

/** Whether the text contains a key in PuTTY's own format, which other programs can't read. */
export const isPuttyKey = (text: string) => PUTTY_HEADER.test(withPlainHyphens(text));

/** Whether a text contains a private key. Such texts are never sent in a message or stored in a draft. */
export function containsPrivateKey(text: string): boolean {
  const plain = withPlainHyphens(text);
  return BEGIN_MARKER.test(plain) || PUTTY_HEADER.test(plain) || bareKeys(text).length > 0;
}

/** Whether a file contains a private key. Stricter than `containsPrivateKey`, because scripts and web pages often only mention keys. */
export const hasKeyInFile = (text: string) => KEY_IN_FILE.test(text) || PUTTY_HEADER.test(text);

/**
 * Returns the length of the key in Base64 characters, read from its binary format, so that text after the key isn't taken for a part of it.
 * Null if the format is invalid, as in a truncated key.
 */
function statedLength(characters: string): number | null {
  const whole = characters.replace(/=.*/, "");
  const bytes = Uint8Array.from(atob(whole.slice(0, whole.length & ~3)), (character) => character.charCodeAt(0));
  const view = new DataView(bytes.buffer);
  let at = atob(MAGIC).length;
  const number = () => {
    at += 4;
    return at <= bytes.length ? view.getUint32(at - 4) : Number.POSITIVE_INFINITY;
  };
  const skipText = () => {
    const length = number();
    at += length;
  };
  const cipherLength = number();
  at += cipherLength;
  skipText(); // key derivation function
  skipText(); // its options
  const keys = number();
  if (!cipherLength || keys !== 1) return null;
  skipText(); // public key
  skipText(); // private key
  const length = Math.ceil(at / 3) * 4;
  return Number.isFinite(at) && length <= characters.length + 3 ? length : null;
}

export function bareKeys(text: string): FoundKey[] {
  const found: FoundKey[] = [];
  BARE_KEY.lastIndex = 0;
  for (let match = BARE_KEY.exec(text); match; match = BARE_KEY.exec(text)) {
    let characters = match[0].replace(/\s/g, "");
    if (characters.length < MAGIC.length + 100) continue;
    let end = match.index + match[0].length;
    const length = statedLength(characters);
    if (length !== null && length < characters.length) {
      characters = characters.slice(0, length);
      end = match.index;
      for (let left = length; left > 0; end++) if (/\S/.test(text[end] as string)) left--;
      BARE_KEY.lastIndex = end;
    }
    const lines = characters.match(/.{1,70}/g) ?? [];
    found.push({
      start: match.index,
      end,
      key: [`-----BEGIN ${MARKER_TYPE}-----`, ...lines, `-----END ${MARKER_TYPE}-----`].join("\n"),
    });
  }
  return found;
}

/** Returns all keys with BEGIN and END lines, in text order and with normalized markers. Null if an END line is missing. */
export function markedKeys(written: string): FoundKey[] | null {
  const text = withPlainHyphens(written);
  const found: FoundKey[] = [];
  for (let from = 0; ; ) {
    const begin = BEGIN_MARKER.exec(text.slice(from));
    if (!begin) return found;
    const start = from + begin.index;
    const inside = start + begin[0].length;
    const end = new RegExp(`(?<!-)-+ ?END ${begin[1]} ?-+`).exec(text.slice(inside));
    const body = end && text.slice(inside, inside + end.index);
    // Another key starts before the END line: this one is truncated.
    if (body === null || BEGIN_MARKER.test(body)) return null;
    from = inside + body.length + (end?.[0].length ?? 0);
    found.push({ start, end: from, key: `-----BEGIN ${begin[1]}-----${body}-----END ${begin[1]}-----` });
  }
}
