import { type ReactNode, useEffect, useState } from "react";
import type { MessageFormat, SlashCommand, SlashCommandRequest } from "../../../server-api/index.ts";
import { aroundCommand } from "../../common/slash-command-text.ts";
import { FormatChip } from "../chat/markdown/chips.tsx";
import { type GetWorkspace, loadSlashCommands, slashSelectionKey } from "../chat/slash-commands.ts";
import { Tooltip } from "../ui/index.ts";

/** What the workspace says of a command; null until it is known, and for one that is no longer offered. */
function useCommandInfo(getWorkspace: GetWorkspace, id: SlashCommandRequest["id"]): SlashCommand | null {
  const [info, setInfo] = useState<SlashCommand | null>(null);
  const key = slashSelectionKey(id);
  useEffect(() => {
    let over = false;
    loadSlashCommands(getWorkspace).then(
      (commands) => !over && setInfo(commands.find(({ selection }) => slashSelectionKey(selection) === key) ?? null),
      // The words alone say enough.
      () => {},
    );
    return () => {
      over = true;
    };
  }, [getWorkspace, key]);
  return info;
}

/** A part of the words, which begins at `from` of them all, with its formats as chips. */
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
  /** Keep it the same function for the same workspace. */
  getWorkspace: GetWorkspace;
};

/** A sent slash command, where it stood among the person's words. */
export function CommandText({ name, request, formats = [], getWorkspace }: Props) {
  const info = useCommandInfo(getWorkspace, request.id);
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
