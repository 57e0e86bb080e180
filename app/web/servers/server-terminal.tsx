import { useMemo, useRef } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import type { ServerView } from "../../bridge/records.ts";
import { TerminalPane } from "../terminal/terminal-pane.tsx";
import type { TerminalSource } from "../terminal/terminal-source.ts";

const MOST_AT_ONCE = 65_536;

/** The person's shell on one of their servers. It ends with its pane. */
export function ServerTerminal({
  remote,
  server: { id, name },
  onOpened,
}: {
  remote: VelmoDesktop["remote"];
  server: ServerView;
  onOpened: () => void;
}) {
  const opened = useRef(onOpened);
  opened.current = onOpened;
  const source = useMemo<TerminalSource>(
    () => ({
      async attach(cols, rows) {
        const attached = await remote.openTerminal(id, cols, rows);
        opened.current();
        return attached;
      },
      write(terminal, data) {
        // A long paste goes in pieces.
        for (let at = 0; at < data.length; at += MOST_AT_ONCE) remote.write(terminal, data.slice(at, at + MOST_AT_ONCE));
      },
      resize: remote.resize,
      release: remote.closeTerminal,
      onData: remote.onTerminalData,
      onExit: remote.onTerminalExit,
    }),
    [remote, id],
  );
  return <TerminalPane source={source} connecting={`Connecting to ${name}…`} reconnectLabel="Reconnect" />;
}
