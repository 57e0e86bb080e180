import katex from "katex";
import "katex/dist/katex.min.css";
import { useMemo } from "react";

/** Formula rendered by KaTeX. Shows the source if it is invalid, for example while it is being streamed. */
export function TypesetMath({ tex, display }: { tex: string; display: boolean }) {
  const html = useMemo(() => {
    try {
      return katex.renderToString(tex, { displayMode: display, strict: "ignore", trust: false, maxSize: 40 });
    } catch {
      return null;
    }
  }, [tex, display]);
  if (html === null) return <code>{tex}</code>;
  // Safe: KaTeX escapes the source, and `trust: false` disables links.
  return <span className={display ? "markdown-formula" : undefined} dangerouslySetInnerHTML={{ __html: html }} />;
}
