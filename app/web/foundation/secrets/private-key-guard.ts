import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { ANOTHER_KEY, THIS_KEY } from "../../../bridge/private-key-placeholders.ts";
import { bareKeys, containsPrivateKey, type FoundKey, isPuttyKey, markedKeys } from "../../../common/private-keys.ts";
import { refuse } from "../../../common/refuse.ts";
import { getDesktopBridge } from "../desktop.ts";

/** The text with something else in place of each key. */
function replaceKeys(text: string, keys: FoundKey[], replacement: (index: number) => string): string {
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
  if (isPuttyKey(text)) {
    return refuse(
      "That is a PuTTY key (.ppk), which Velmo cannot use yet. In PuTTYgen, use Conversions, Export OpenSSH key, then paste that one. The message was not sent.",
    );
  }
  const marked = markedKeys(text);
  if (!marked) return refuse(CUT_OFF);
  const isMarked = ({ start }: FoundKey) => marked.some((key) => start >= key.start && start < key.end);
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
