/** Converts Markdown to plain text for speech or a single line. `code` replaces code blocks. */
export function speakableText(markdown: string, code = "(code block)"): string {
  return (
    markdown
      .replace(/```[\s\S]*?(?:```|$)/g, ` ${code} `)
      .replace(/`([^`]*)`/g, "$1")
      .replace(/!\[([^[\]]*)\]\([^()\n]*\)/g, "$1")
      .replace(/\[([^[\]]*)\]\([^()\n]*\)/g, "$1")
      .replace(/^[ \t]*(?:>[ \t]?)+/gm, "")
      .replace(/^ {0,3}#{1,6}[ \t]+/gm, "")
      // Table rules and horizontal rules.
      .replace(/^[ \t]*(?=[|:-])[ \t|:-]+$/gm, "")
      .replace(/^[ \t]*(?:[-*+]|\d+\.)[ \t]+/gm, "")
      .replaceAll("|", " ")
      .replace(/\*\*(?!\s)([^*\n]+)(?<!\s)\*\*/g, "$1")
      .replace(/(?<!\*)\*(?![*\s])([^*\n]+)(?<!\s)\*(?!\*)/g, "$1")
      .replace(/\*\*(?!\s)([^*\n]+)(?<!\s)\*\*/g, "$1")
      .replace(/(?<!\w)__([^_\n]+)__(?!\w)/g, "$1")
      .replace(/(?<!\w)_([^_\n]+)_(?!\w)/g, "$1")
      .replace(/~~([^~\n]+)~~/g, "$1")
      .replace(/[ \t]+/g, " ")
      .replace(/\s*\n\s*/g, "\n")
      .trim()
  );
}
