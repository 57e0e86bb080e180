import type { MouseEvent } from "react";
import { openWindow } from "./desktop.ts";
import { defineQuery, useQuery } from "./query-cache.ts";

/** Links open in a new window. HTML in the text is escaped. */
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

/** Opens links to pages of the studio, such as `/settings`, in a window of the studio. The shell would show them as pages of a website. */
function openStudioLink(event: MouseEvent) {
  const address = (event.target as Element).closest("a")?.href;
  if (!address?.startsWith(`${location.origin}/`)) return;
  event.preventDefault();
  openWindow(address.slice(location.origin.length));
}

/** Renders a short text by an administrator, with all paragraphs in one line. */
export function InlineMarkdown({ text, className = "" }: { text: string; className?: string }) {
  const { value: markdown } = useQuery(renderer, globalThis);
  // Safe against XSS: markdown-it escapes HTML and rejects `javascript:` links.
  const html = markdown?.render(text) ?? "";
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only the links in it react
    // biome-ignore lint/a11y/useKeyWithClickEvents: a key press on a link is also a click
    <div
      className={`[&_a]:underline [&_p]:inline ${className}`}
      onClick={openStudioLink}
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
}
