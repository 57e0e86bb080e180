import { Fragment, type ReactNode } from "react";
import type { MessageFormat, SlashSelection } from "../../../../server-api/index.ts";
import { Tooltip } from "../../ui/index.ts";
import { type GetWorkspace, useSlashCommandInfo } from "../slash-commands.ts";
import { FormatChip } from "./chips.tsx";

/** Something that shows in a text, in place of `length` characters or between two. */
export type InlineMention = { key: string; position: number; length: number; node: ReactNode };

/** Plain text with its mentions in their places. One that overlaps another, or lies outside the text, is left out. */
export function MentionText({ text, mentions }: { text: string; mentions: readonly InlineMention[] }) {
  const pieces: ReactNode[] = [];
  let from = 0;
  for (const { key, position, length, node } of mentions.toSorted((a, b) => a.position - b.position)) {
    if (position < from || position > text.length) continue;
    pieces.push(text.slice(from, position), <Fragment key={key}>{node}</Fragment>);
    from = position + length;
  }
  return [...pieces, text.slice(from)];
}

type CommandProps = {
  /** Without it only the words show. */
  name?: string;
  text: string;
  selection: SlashSelection;
  /** Where in the words the command stands. */
  position?: number;
  formats?: readonly MessageFormat[];
  getWorkspace: GetWorkspace;
};

/** A message that was sent as a slash command: its words, with the command among them. */
export function SlashCommandText({ name, text, selection, position = 0, formats = [], getWorkspace }: CommandProps) {
  const info = useSlashCommandInfo(getWorkspace, selection);
  if (!name) return text;
  const at = Math.min(Math.max(0, position), text.length);
  const command = <span className="markdown-mention">/{name}</span>;
  const source = [info?.providerLabel, info?.resourceLabel].filter(Boolean).join(" · ");
  const node = (
    <>
      {at > 0 && !/\s$/.test(text.slice(0, at)) && " "}
      {info ? (
        <Tooltip
          label={
            <>
              <span className="line-clamp-2">{info.description}</span>
              {source}
            </>
          }
        >
          {command}
        </Tooltip>
      ) : (
        command
      )}
      {at < text.length && !/^\s/.test(text.slice(at)) && " "}
    </>
  );
  const mentions = formats.map((format) => ({
    key: `format-${format.position}`,
    position: format.position,
    length: format.length,
    node: <FormatChip format={format} />,
  }));
  return <MentionText text={text} mentions={[{ key: "command", position: at, length: 0, node }, ...mentions]} />;
}
