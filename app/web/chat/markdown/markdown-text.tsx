/** The words of people and of the agent, as every chat shows them. */
import { useEffect, useMemo, useReducer } from "react";
import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { mentionsToMarkdown } from "./mentions.ts";
import "./markdown.css";

/** The look of markdown in a chat. */
export const markdownContent = "prose markdown";
/** The look of an agent's answer, beside `markdownContent`. */
export const assistantProse = "markdown-answer";

type Rendered = typeof import("./rendered-markdown.tsx").RenderedMarkdown;
let Rendered: Rendered | null = null;
// Pages that show chats are fetched when somebody goes there; this comes right behind them.
const loading = import("./rendered-markdown.tsx").then((module) => {
  Rendered = module.RenderedMarkdown;
});

type Props = {
  text: string;
  capsules?: readonly MessageCapsule[];
  formats?: readonly MessageFormat[];
  /** Whether each line of a paragraph stays a line. */
  breaks?: boolean;
};

/** Markdown without a look of its own: `markdownContent` goes on an element around it. */
export function MarkdownText({ text, capsules, formats, breaks = false }: Props) {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const isThere = Rendered !== null;
  useEffect(() => {
    // It may have come since this was drawn.
    if (!isThere) loading.then(drawAgain);
  }, []);
  const mentioned = useMemo(
    () => (capsules?.length || formats?.length ? mentionsToMarkdown(text, capsules, formats) : null),
    [text, capsules, formats],
  );
  if (!Rendered) return <p className="whitespace-pre-wrap">{text}</p>;
  return <Rendered text={mentioned?.markdown ?? text} breaks={breaks} mentions={mentioned?.mentionsByToken ?? null} />;
}

/** An agent's answer. The look "task" is that of a task on this computer, whose short remarks stand between its steps. */
export function MarkdownMessage({ look = "chat", ...text }: Omit<Props, "breaks"> & { look?: "chat" | "task" }) {
  return (
    <div className={`${markdownContent} ${assistantProse}`} data-look={look}>
      <MarkdownText {...text} breaks />
    </div>
  );
}
