/*
 * Wraps the shell source that `openTerminals` gives for a server so that a successful attach also
 * calls `onOpened`, and hands the result to `TerminalPane`.
 */
import { useMemo, useRef } from "react";
import type { ServerView } from "../../bridge/records.ts";
import type { Remote } from "../foundation/remote-bridge.ts";
import { TerminalPane } from "../terminal/terminal-pane.tsx";
import type { TerminalSource } from "../terminal/terminal-source.ts";
import { openTerminals } from "./open-terminals.ts";

type Props = { remote: Remote; server: ServerView; onOpened: () => void };

/** The person's shell on a server. */
export function ServerTerminal({ remote, server: { id, name }, onOpened }: Props) {
  // The ref holds the newest callback, so a parent that passes a new function on each render
  // doesn't cause a new source. Only another `remote` or `id` does.
  const opened = useRef(onOpened);
  opened.current = onOpened;
  const source = useMemo<TerminalSource>(() => {
    const shell = openTerminals(remote).source(id);
    return {
      ...shell,
      async attach(cols, rows) {
        const attached = await shell.attach(cols, rows);
        opened.current();
        return attached;
      },
    };
  }, [remote, id]);
  return <TerminalPane source={source} connecting={`Connecting to ${name}…`} reconnectLabel="Reconnect" />;
}
