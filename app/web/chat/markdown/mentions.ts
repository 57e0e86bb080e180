/** Mentions of connections and formats in a sent message. Before parsing, each mention is replaced by a unique placeholder word. */
import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";

export type Mention = { kind: "capsule"; capsule: MessageCapsule } | { kind: "format"; format: MessageFormat };
/** Mentions by placeholder. */
export type MentionMap = ReadonlyMap<string, Mention>;

/** URL prefix of links that stand for mentions. */
export const MENTION_LINK_PREFIX = "/__brimlos_capsule__/";

const spanOf = (mention: Mention) => (mention.kind === "capsule" ? mention.capsule : mention.format);
const mentionLabel = (mention: Mention) => (mention.kind === "capsule" ? mention.capsule.description.title : mention.format.noun);

/** Replaces mentions by placeholders. If two mentions overlap, only the first is replaced. */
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

/** Splits text at the placeholders and replaces them by links. */
export function tokensToLinks(text: string, mentions: MentionMap): (string | { href: string; label: string })[] {
  return text.split(/(BRIMLOS_CAPSULE_\d+(?:_\d+)?_TOKEN)/).map((piece) => {
    const mention = mentions.get(piece);
    return mention ? { href: MENTION_LINK_PREFIX + encodeURIComponent(piece), label: mentionLabel(mention) } : piece;
  });
}

/** Returns the mention of a link. Returns null for normal links. */
export function mentionOfLink(href: string, mentions: MentionMap): Mention | null {
  if (!href.startsWith(MENTION_LINK_PREFIX)) return null;
  try {
    return mentions.get(decodeURIComponent(href.slice(MENTION_LINK_PREFIX.length))) ?? null;
  } catch {
    return null;
  }
}
