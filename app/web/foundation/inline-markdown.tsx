import { defineQuery, useQuery } from "./query-cache.ts";

/** Links lead out of the studio; nothing but markdown is taken from the text. */
async function loadRenderer(_: typeof globalThis) {
  const { default: create } = await import("markdown-it");
  const markdown = create({ html: false, linkify: true });
  markdown.renderer.rules.link_open = (tokens, index, options, _env, self) => {
    tokens[index]?.attrSet("target", "_blank");
    tokens[index]?.attrSet("rel", "noopener noreferrer");
    return self.renderToken(tokens, index, options);
  };
  return markdown;
}
const renderer = defineQuery(loadRenderer, { what: "the markdown of short texts", everybodys: true });

/** An administrator's short text, its paragraphs run together. */
export function InlineMarkdown({ text, className = "" }: { text: string; className?: string }) {
  const { value: markdown } = useQuery(renderer, globalThis);
  // The renderer escapes markup and refuses script addresses.
  const html = markdown?.render(text) ?? "";
  return <div className={`[&_a]:underline [&_p]:inline ${className}`} dangerouslySetInnerHTML={{ __html: html }} />;
}
