/** Finds private keys in texts, however they were pasted. */

const BEGIN_MARKER = /(?<!-)-+ ?BEGIN ([A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?) ?-+/;
const PUTTY_HEADER = /^PuTTY-User-Key-File-\d+:/m;
const MARKER_TYPE = "OPENSSH PRIVATE KEY";
/** How the Base64 text of every OpenSSH key begins. */
const MAGIC = "b3BlbnNzaC1rZXktdjEA";
// A key without its marker lines: over several lines, or with the lines joined. The next key's start ends it.
const BARE_KEY = new RegExp(`${MAGIC}[A-Za-z0-9+/=]{20,}(?:\\s+(?!${MAGIC})[A-Za-z0-9+/=]{1,200}(?!\\S))*`, "g");

// Some files join its lines by "\n". Programs that read keys name the marker as well, but no key follows there.
const KEY_IN_FILE = new RegExp(
  [
    /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----(?:\s|\\+[nr])*/,
    // How it is encrypted, and what wrote it.
    /(?:[A-Za-z-]+: [^\n\\]*(?:\n|\\+[nr])(?:\s|\\+[nr])*)*/,
    /[A-Za-z0-9+/]+=*(?:\s|\\+[nr]|-----END|$)/,
  ]
    .map(({ source }) => source)
    .join(""),
);

export type FoundKey = { start: number; end: number; key: string };

/**
 * The text as it was before a mail program or an editor made dashes of its hyphens and no-break spaces of its spaces. Every
 * character keeps its place.
 */
const withPlainHyphens = (text: string) =>
  text
    .replace(/[\u00ad\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g, "-")
    // Several in a row were hyphens too.
    .replace(/[\u00a0\u2007\u202f]+/g, ({ length }) => (length > 1 ? "-".repeat(length) : " "));

/** A key as PuTTY writes it, which no other program reads. */
export const isPuttyKey = (text: string) => PUTTY_HEADER.test(withPlainHyphens(text));

/** Whether a text holds a private key: those never travel in a message and are never kept with one. */
export function containsPrivateKey(text: string): boolean {
  const plain = withPlainHyphens(text);
  return BEGIN_MARKER.test(plain) || PUTTY_HEADER.test(plain) || bareKeys(text).length > 0;
}

/** Whether a file holds a private key: many scripts and pages are only about them. */
export const hasKeyInFile = (text: string) => KEY_IN_FILE.test(text) || PUTTY_HEADER.test(text);

/**
 * The key's own count of its Base64 characters, so that words right after it stay words; null when what it says makes no
 * sense, as in a cut-off key.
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
  skipText(); // how the passphrase becomes a key
  skipText(); // and its options
  const keys = number();
  if (!cipherLength || keys !== 1) return null;
  skipText(); // the public key
  skipText(); // the private one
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

/** The keys between marker lines, in text order and with the markers that programs expect; null when one lacks its end. */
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
    // Another key that begins before this one ends: this one was cut off.
    if (body === null || BEGIN_MARKER.test(body)) return null;
    from = inside + body.length + (end?.[0].length ?? 0);
    found.push({ start, end: from, key: `-----BEGIN ${begin[1]}-----${body}-----END ${begin[1]}-----` });
  }
}
