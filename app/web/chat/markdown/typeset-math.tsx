import katex from "katex";
import "katex/dist/katex.min.css";
import { useMemo } from "react";

/** What the typesetter can't read, as while it is being written, shows as its source. */
export function TypesetMath({ tex, display }: { tex: string; display: boolean }) {
  const html = useMemo(() => {
    try {
      return katex.renderToString(tex, { displayMode: display, strict: "ignore", trust: false, maxSize: 40 });
    } catch {
      return null;
    }
  }, [tex, display]);
  if (html === null) return <code>{tex}</code>;
  // The typesetter escapes the source and follows no links.
  return <span className={display ? "markdown-formula" : undefined} dangerouslySetInnerHTML={{ __html: html }} />;
}
