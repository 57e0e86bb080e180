/** Markdown of people and agents, used by all chats. */
import { useEffect, useMemo, useReducer } from "react";
import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { mentionsToMarkdown } from "./mentions.ts";
import "./markdown.css";

/** CSS classes for Markdown in a chat. */
export const markdownContent = "prose markdown";
/** CSS class for answers of an agent. Use it together with `markdownContent`. */
export const assistantProse = "markdown-answer";

type Rendered = typeof import("./rendered-markdown.tsx").RenderedMarkdown;
let Rendered: Rendered | null = null;
// Loads the renderer right after the page, without delaying it.
const loading = import("./rendered-markdown.tsx").then((module) => {
  Rendered = module.RenderedMarkdown;
});

type Props = {
  text: string;
  capsules?: readonly MessageCapsule[];
  formats?: readonly MessageFormat[];
  /** Keeps single line breaks inside paragraphs. */
  breaks?: boolean;
};

/** Renders Markdown without styles. The parent element needs the classes of `markdownContent`. */
export function MarkdownText({ text, capsules, formats, breaks = false }: Props) {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const isThere = Rendered !== null;
  useEffect(() => {
    // The renderer may have loaded between render and effect.
    if (!isThere) loading.then(drawAgain);
  }, []);
  const mentioned = useMemo(
    () => (capsules?.length || formats?.length ? mentionsToMarkdown(text, capsules, formats) : null),
    [text, capsules, formats],
  );
  if (!Rendered) return <p className="whitespace-pre-wrap">{text}</p>;
  return <Rendered text={mentioned?.markdown ?? text} breaks={breaks} mentions={mentioned?.mentionsByToken ?? null} />;
}

/** An agent's answer. `look="task"` is for local tasks, where short answers appear between tool calls. */
export function MarkdownMessage({ look = "chat", ...text }: Omit<Props, "breaks"> & { look?: "chat" | "task" }) {
  return (
    <div className={`${markdownContent} ${assistantProse}`} data-look={look}>
      <MarkdownText {...text} breaks />
    </div>
  );
}
