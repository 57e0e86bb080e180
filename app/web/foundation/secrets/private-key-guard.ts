import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { ANOTHER_KEY, THIS_KEY } from "../../../bridge/private-key-placeholders.ts";
import { bareKeys, containsPrivateKey, type FoundKey, isPuttyKey, markedKeys } from "../../../common/private-keys.ts";
import { refuse } from "../../../common/refuse.ts";
import { getDesktopBridge } from "../desktop.ts";

/** Returns the text with each key replaced. */
function replaceKeys(text: string, keys: FoundKey[], replacement: (index: number) => string): string {
  let from = 0;
  const pieces = keys.map(({ start, end }, index) => {
    const piece = text.slice(from, start) + replacement(index);
    from = end;
    return piece;
  });
  return pieces.join("") + text.slice(from);
}

const keyPlaceholder = (alias: string) => `[SSH_KEY_SAVED: alias="${alias}"]`;
const CUT_OFF =
  "The private key in this message looks cut off. Paste the whole key, from the BEGIN line to the END line. The message was not sent.";

export type KeyGuardAnswer = { ok: true; text: string } | { ok: false; error: string };
type KeyKeeper = Pick<VelmoDesktop["remote"], "list" | "saveKey">;

/**
 * Keeps private keys out of messages. In the desktop application, each key is saved on this computer and replaced by its server's alias. If
 * that isn't possible, the message is blocked with an error for the person.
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
  // Check before saving anything: if the message would still contain a key after the replacement, block it.
  if (containsPrivateKey(replaceKeys(text, keys, () => keyPlaceholder("")))) return refuse(CUT_OFF);
  if (!desktop?.list || !desktop.saveKey) {
    return refuse(
      "A private key must never be sent in a message. Velmo Desktop can save it on your computer and keep it out of the chat; this page cannot. Take the key out and send the message again.",
    );
  }
  const aliases: string[] = [];
  for (const [index, { key }] of keys.entries()) {
    // Several keys may belong to several servers. The markers show the desktop application which part of the text describes this key.
    const place = (other: number) => (other === index ? THIS_KEY : ANOTHER_KEY);
    const saved = await desktop.saveKey(key, replaceKeys(text, keys, keys.length > 1 ? place : () => ""));
    if (!saved.ok) return refuse(saved.error);
    aliases.push(saved.alias);
  }
  return { ok: true, text: replaceKeys(text, keys, (index) => keyPlaceholder(aliases[index] as string)) };
}
