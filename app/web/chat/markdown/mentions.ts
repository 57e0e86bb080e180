/** What a sent message mentions, while the message is drawn: each mention travels through the markdown as one odd word. */
import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";

export type Mention = { kind: "capsule"; capsule: MessageCapsule } | { kind: "format"; format: MessageFormat };
/** By the word that stands for the mention. */
export type MentionMap = ReadonlyMap<string, Mention>;

/** An address that begins so stands for a mention. */
export const MENTION_LINK_PREFIX = "/__brimlos_capsule__/";

const spanOf = (mention: Mention) => (mention.kind === "capsule" ? mention.capsule : mention.format);
const mentionLabel = (mention: Mention) => (mention.kind === "capsule" ? mention.capsule.description.title : mention.format.noun);

/** The text with a word in place of each mention. Of two that overlap the first stays. */
export function mentionsToMarkdown(
  text: string,
  capsules: readonly MessageCapsule[] = [],
  formats: readonly MessageFormat[] = [],
): { markdown: string; mentionsByToken: MentionMap } {
  const mentions: Mention[] = [
    ...capsules.map((capsule) => ({ kind: "capsule" as const, capsule })),
    ...formats.map((format) => ({ kind: "format" as const, format })),
  ].sort((a, b) => spanOf(a).position - spanOf(b).position);
  const mentionsByToken = new Map<string, Mention>();
  let markdown = "";
  let from = 0;
  mentions.forEach((mention, index) => {
    const { position, length } = spanOf(mention);
    if (position < from) return;
    let token = `BRIMLOS_CAPSULE_${index}_TOKEN`;
    for (let n = 1; text.includes(token) || mentionsByToken.has(token); n++) token = `BRIMLOS_CAPSULE_${index}_${n}_TOKEN`;
    mentionsByToken.set(token, mention);
    markdown += text.slice(from, position) + token;
    from = position + length;
  });
  return { markdown: markdown + text.slice(from), mentionsByToken };
}

/** A text with links in place of the words that stand for mentions. */
export function splitAtMentions(text: string, mentions: MentionMap): (string | { href: string; label: string })[] {
  return text.split(/(BRIMLOS_CAPSULE_\d+(?:_\d+)?_TOKEN)/).map((piece) => {
    const mention = mentions.get(piece);
    return mention ? { href: MENTION_LINK_PREFIX + encodeURIComponent(piece), label: mentionLabel(mention) } : piece;
  });
}

/** The mention that a link stands for; null for any other link. */
export function mentionOfLink(href: string, mentions: MentionMap): Mention | null {
  if (!href.startsWith(MENTION_LINK_PREFIX)) return null;
  try {
    return mentions.get(decodeURIComponent(href.slice(MENTION_LINK_PREFIX.length))) ?? null;
  } catch {
    return null;
  }
}
