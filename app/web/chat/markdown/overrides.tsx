import { Link } from "@tanstack/react-router";
import type { ComponentType, ReactNode } from "react";
import { CapsuleChip, FormatChip } from "./chips.tsx";
import { MarkdownCodeBlock } from "./code-block.tsx";
import { type MentionMap, mentionOfLink } from "./mentions.ts";
import { safeHttpUrl } from "./safe-http-url.ts";

export type MarkdownOverrides = {
  code: ComponentType<{ code: string; language: string }>;
  table: ComponentType<{ children: ReactNode }>;
  link: ComponentType<{ href: string; children: ReactNode }>;
};

const table = ({ children }: { children: ReactNode }) => (
  <div className="markdown-table" dir="auto">
    <table>{children}</table>
  </div>
);

/** Link to an external website. URLs that aren't http or https are rendered as text. */
export function OutsideLink({ href, children }: { href: string; children: ReactNode }) {
  const address = safeHttpUrl(href);
  return address ? (
    <a href={address} target="_blank" rel="noopener noreferrer nofollow">
      {children}
    </a>
  ) : (
    children
  );
}

/** Links of the form `/workspace/…?w=…` open an app of the person. All other links are external. */
function AnyLink({ href, children }: { href: string; children: ReactNode }) {
  const [, id, w] = /^\/workspace\/([\w-]+)\?w=(\d+)$/.exec(href) ?? [];
  if (!id) return <OutsideLink href={href}>{children}</OutsideLink>;
  return (
    <Link to="/workspace/$id" params={{ id }} search={{ w: Number(w) }}>
      {children}
    </Link>
  );
}

const PLAIN: MarkdownOverrides = { code: MarkdownCodeBlock, table, link: AnyLink };

/** Components for code, tables and links. With `mentions`, links that stand for mentions are rendered as chips. */
export function markdownOverrides(mentions?: MentionMap | null): MarkdownOverrides {
  if (!mentions) return PLAIN;
  const link = ({ href, children }: { href: string; children: ReactNode }) => {
    const mention = mentionOfLink(href, mentions);
    if (!mention) return <AnyLink href={href}>{children}</AnyLink>;
    return mention.kind === "capsule" ? <CapsuleChip capsule={mention.capsule} /> : <FormatChip format={mention.format} />;
  };
  return { ...PLAIN, link };
}
