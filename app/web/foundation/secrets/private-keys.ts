import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { ANOTHER_KEY, THIS_KEY } from "../../../bridge/key-places.ts";
import { refuse } from "../../../common/refuse.ts";
import { fromBase64 } from "../base64.ts";
import { getDesktopBridge } from "../desktop.ts";

const BEGIN_MARKER = /(?<!-)-+ ?BEGIN ([A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?) ?-+/;
const PUTTY_HEADER = /^PuTTY-User-Key-File-\d+:/m;
const MARKER_TYPE = "OPENSSH PRIVATE KEY";
/** How the Base64 text of every OpenSSH key begins. */
const MAGIC = "b3BlbnNzaC1rZXktdjEA";
// A key without its marker lines: over several lines, or with the lines joined. The next key's start ends it.
const BARE_KEY = new RegExp(`${MAGIC}[A-Za-z0-9+/=]{20,}(?:\\s+(?!${MAGIC})[A-Za-z0-9+/=]{1,200}(?!\\S))*`, "g");

type Found = { start: number; end: number; key: string };

/**
 * The text as it was before a mail program or an editor made dashes of its hyphens and no-break spaces of its spaces. Every
 * character keeps its place.
 */
const withPlainHyphens = (text: string) =>
  text
    .replace(/[\u00ad\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g, "-")
    // Several in a row were hyphens too.
    .replace(/[\u00a0\u2007\u202f]+/g, ({ length }) => (length > 1 ? "-".repeat(length) : " "));

/** Whether a text holds a private key: those never travel in a message and are never kept with one. */
export function containsPrivateKey(text: string): boolean {
  const plain = withPlainHyphens(text);
  return BEGIN_MARKER.test(plain) || PUTTY_HEADER.test(plain) || bareKeys(text).length > 0;
}

/**
 * The key's own count of its Base64 characters, so that words right after it stay words; null when what it says makes no
 * sense, as in a cut-off key.
 */
function statedLength(characters: string): number | null {
  const whole = characters.replace(/=.*/, "");
  const bytes = fromBase64(whole.slice(0, whole.length & ~3));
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

function bareKeys(text: string): Found[] {
  const found: Found[] = [];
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
function markedKeys(written: string): Found[] | null {
  const text = withPlainHyphens(written);
  const found: Found[] = [];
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

/** The text with something else in place of each key. */
function replaceKeys(text: string, keys: Found[], replacement: (index: number) => string): string {
  let from = 0;
  const pieces = keys.map(({ start, end }, index) => {
    const piece = text.slice(from, start) + replacement(index);
    from = end;
    return piece;
  });
  return pieces.join("") + text.slice(from);
}

const placeholder = (alias: string) => `[SSH_KEY_SAVED: alias="${alias}"]`;
const CUT_OFF =
  "The private key in this message looks cut off. Paste the whole key, from the BEGIN line to the END line. The message was not sent.";

export type KeyGuardAnswer = { ok: true; text: string } | { ok: false; error: string };
type KeyKeeper = Pick<VelmoDesktop["remote"], "list" | "saveKey">;

/**
 * What may be sent of a message. In the desktop application a private key is saved on this computer, and the message
 * names the server that it belongs to instead; any other key stops the message with a sentence for the person.
 */
export async function guardPrivateKey(
  text: string,
  desktop: Partial<KeyKeeper> | undefined = getDesktopBridge()?.remote,
): Promise<KeyGuardAnswer> {
  if (!containsPrivateKey(text)) return { ok: true, text };
  if (PUTTY_HEADER.test(withPlainHyphens(text))) {
    return refuse(
      "That is a PuTTY key (.ppk), which Velmo cannot use yet. In PuTTYgen, use Conversions, Export OpenSSH key, then paste that one. The message was not sent.",
    );
  }
  const marked = markedKeys(text);
  if (!marked) return refuse(CUT_OFF);
  const isMarked = ({ start }: Found) => marked.some((key) => start >= key.start && start < key.end);
  const keys = [...marked, ...bareKeys(text).filter((key) => !isMarked(key))].sort((a, b) => a.start - b.start);
  // Before anything is saved: what would be sent in the end must be free of keys.
  if (containsPrivateKey(replaceKeys(text, keys, () => placeholder("")))) return refuse(CUT_OFF);
  if (!desktop?.list || !desktop.saveKey) {
    return refuse(
      "A private key must never be sent in a message. Velmo Desktop can save it on your computer and keep it out of the chat; this page cannot. Take the key out and send the message again.",
    );
  }
  const aliases: string[] = [];
  for (const [index, { key }] of keys.entries()) {
    // Several keys may be for several servers: where each one stood tells which words speak of it.
    const place = (other: number) => (other === index ? THIS_KEY : ANOTHER_KEY);
    const saved = await desktop.saveKey(key, replaceKeys(text, keys, keys.length > 1 ? place : () => ""));
    if (!saved.ok) return refuse(saved.error);
    aliases.push(saved.alias);
  }
  return { ok: true, text: replaceKeys(text, keys, (index) => placeholder(aliases[index] as string)) };
}
