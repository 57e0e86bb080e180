import { type ReactNode, useEffect, useState } from "react";
import type { MessageFormat, SlashCommand, SlashCommandRequest } from "../../../server-api/index.ts";
import { aroundCommand } from "../../common/slash-command-text.ts";
import { FormatChip } from "../chat/markdown/chips.tsx";
import { type GetWorkspace, loadSlashCommands, slashSelectionKey } from "../chat/slash-commands.ts";
import { Tooltip } from "../ui/index.ts";

/** Returns details about a slash command. Null while loading, and for commands that are no longer offered. */
function useSlashCommandInfo(getWorkspace: GetWorkspace, id: SlashCommandRequest["id"]): SlashCommand | null {
  const [info, setInfo] = useState<SlashCommand | null>(null);
  const key = slashSelectionKey(id);
  useEffect(() => {
    let over = false;
    loadSlashCommands(getWorkspace).then(
      (commands) => !over && setInfo(commands.find(({ selection }) => slashSelectionKey(selection) === key) ?? null),
      // The details are optional: without them, the command is shown as plain text.
      () => {},
    );
    return () => {
      over = true;
    };
  }, [getWorkspace, key]);
  return info;
}

/** Renders a part of the text with its formats as chips. `from` is the offset of the part in the whole text. */
function withFormats(words: string, from: number, formats: readonly MessageFormat[]): ReactNode[] {
  const pieces: ReactNode[] = [];
  let at = 0;
  for (const format of [...formats].sort((a, b) => a.position - b.position)) {
    const start = format.position - from;
    if (start < at || start + format.length > words.length) continue;
    pieces.push(words.slice(at, start), <FormatChip key={format.position} format={format} />);
    at = start + format.length;
  }
  return [...pieces, words.slice(at)];
}

type Props = {
  name: string;
  request: SlashCommandRequest;
  formats?: readonly MessageFormat[];
  /** Must be the same function for the same workspace: it is an effect dependency. */
  getWorkspace: GetWorkspace;
};

/** A sent slash command, shown at its position in the message text. */
export function SlashCommandText({ name, request, formats = [], getWorkspace }: Props) {
  const info = useSlashCommandInfo(getWorkspace, request.id);
  const { before, after, position } = aroundCommand(request);
  const command = <span className="font-medium text-live">/{name}</span>;
  const from = [info?.providerLabel, info?.resourceLabel].filter(Boolean).join(" · ");
  return (
    <p className="whitespace-pre-wrap wrap-anywhere">
      {withFormats(before, 0, formats)}
      {info ? (
        <Tooltip
          label={
            <span className="grid max-w-72">
              <span className="line-clamp-2">{info.description}</span>
              {from && <span className="opacity-70">{from}</span>}
            </span>
          }
        >
          {command}
        </Tooltip>
      ) : (
        command
      )}
      {withFormats(after, position - (after.length - (request.args.length - position)), formats)}
    </p>
  );
}
