import type MarkdownIt from "markdown-it";
import { useEffect, useState } from "react";

type Renderer = InstanceType<typeof MarkdownIt>;
let loading: Promise<Renderer> | null = null;
/** Links lead out of the studio; nothing but markdown is taken from the text. */
function renderer(): Promise<Renderer> {
  loading ??= import("markdown-it").then(({ default: create }) => {
    const markdown = create({ html: false, linkify: true });
    markdown.renderer.rules.link_open = (tokens, index, options, _env, self) => {
      tokens[index]?.attrSet("target", "_blank");
      tokens[index]?.attrSet("rel", "noopener noreferrer");
      return self.renderToken(tokens, index, options);
    };
    return markdown;
  });
  return loading;
}

/** An administrator's short text, its paragraphs run together. */
export function InlineMarkdown({ text, className = "" }: { text: string; className?: string }) {
  const [html, setHtml] = useState("");
  useEffect(() => {
    let current = true;
    renderer().then((markdown) => current && setHtml(markdown.render(text)));
    return () => {
      current = false;
    };
  }, [text]);
  // The renderer escapes markup and refuses script addresses.
  return <div className={`[&_a]:underline [&_p]:inline ${className}`} dangerouslySetInnerHTML={{ __html: html }} />;
}
