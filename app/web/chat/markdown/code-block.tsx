/*
 * Draws a code block with a caption, a copy button and highlighted code. Highlighting is tried
 * during the first render, which succeeds if the grammar is already loaded; otherwise an effect
 * loads it and colors the code later. While code is still growing, the last colored part stays and
 * the rest follows as plain text.
 */
import { useContext, useEffect, useRef, useState } from "react";
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { useTemporaryState } from "../../foundation/use-temporary-state.ts";
import { Check, Copy } from "../../ui/index.ts";
import { CodeHighlightContext } from "./code-highlight.tsx";
import { highlightNow, knownLanguage, loadGrammars } from "./highlighter.ts";

/** Code block with the name of its language and a copy button. */
export function MarkdownCodeBlock({ code, language }: { code: string; language: string }) {
  return (
    <figure className="markdown-code">
      <figcaption>
        <span>{language || "code"}</span>
        <CopyCode code={code} />
      </figcaption>
      <pre>
        <HighlightedCode code={code} language={language} />
      </pre>
    </figure>
  );
}

function CopyCode({ code }: { code: string }) {
  const [copied, setCopied] = useTemporaryState<boolean>(1_500);
  const label = copied ? "Copied" : "Copy code";
  return (
    <button type="button" aria-label={label} onClick={async () => setCopied(await copyToClipboard(code))}>
      {copied ? <Check /> : <Copy />}
      {label}
    </button>
  );
}

type Coloured = { code: string; language: string; html: string };

/** Code with syntax highlighting. Shows plain code until the grammar is loaded. */
export function HighlightedCode({ code, language }: { code: string; language: string }) {
  const name = knownLanguage(language);
  // Null outside a `CodeHighlightProvider` or for an unsupported language; then no grammar is
  // loaded and the code stays plain.
  const wanted = useContext(CodeHighlightContext) ? name : null;
  const colour = (): Coloured | null => {
    const html = wanted && highlightNow(code, wanted);
    // Compares with null because empty code gives an empty string, which is a valid result.
    return html === null || !wanted ? null : { code, language: wanted, html };
  };
  const [coloured, setColoured] = useState(colour);
  // Throttles highlighting of streaming code to about 10 % of the time.
  const nextAt = useRef(0);
  const done = coloured?.code === code && coloured.language === wanted;
  // Runs after every render, as it has no dependency list. New code cancels the waiting timer, but
  // `nextAt` is a fixed time, so frequent renders don't postpone the highlighting further.
  useEffect(() => {
    if (!wanted || done) return;
    let current = true;
    const timer = setTimeout(
      async () => {
        // Continue without highlighting.
        await loadGrammars(wanted).catch(() => {});
        // The code may have changed or the component may be gone while the grammar was loading.
        if (!current) return;
        const began = performance.now();
        setColoured(colour());
        // If highlighting took 20 ms, the next one starts at least 200 ms after this one began.
        nextAt.current = began + 10 * (performance.now() - began);
      },
      Math.max(0, nextAt.current - performance.now()),
    );
    return () => {
      current = false;
      clearTimeout(timer);
    };
  });
  // The old colors fit only if the code was extended: after "const a" was colored, "const a = 1"
  // shows " = 1" plain.
  if (!coloured || coloured.language !== wanted || !code.startsWith(coloured.code)) return <code>{code}</code>;
  return (
    <code>
      {/* Safe: highlight.js escapes HTML in the code. */}
      <span dangerouslySetInnerHTML={{ __html: coloured.html }} />
      {code.slice(coloured.code.length)}
    </code>
  );
}
