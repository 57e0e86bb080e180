/** Terminal sessions on servers, one per server. They keep running when the page is left, and replay their output on return. */
import { createListeners } from "../../common/listeners.ts";
import type { Remote } from "../foundation/remote-bridge.ts";
import type { TerminalAttached, TerminalOutput, TerminalSource } from "../terminal/terminal-source.ts";

type Opened = Awaited<ReturnType<Remote["openTerminal"]>>;
type Shell = { opening: Promise<Opened>; id?: string; hasPane: boolean };
type TerminalHistory = { data: string; end: number; ended?: string };

const KEPT = 200_000;

function createOpenTerminals(remote: Remote) {
  const shells = new Map<string, Shell>();
  /** By terminal id, since the first output may arrive before the response that connects the id to a server. */
  const printed = new Map<string, TerminalHistory>();
  const output = createListeners<[TerminalOutput]>();
  const outputOf = (id: string) => {
    const known = printed.get(id) ?? { data: "", end: 0 };
    printed.set(id, known);
    return known;
  };
  const forget = (server: string) => {
    const id = shells.get(server)?.id;
    if (id !== undefined) printed.delete(id);
    shells.delete(server);
  };
  remote.onTerminalData(({ id, data }) => {
    const known = outputOf(id);
    known.data = (known.data + data).slice(-KEPT);
    known.end += data.length;
    output.tell({ id, data, end: known.end });
  });
  remote.onTerminalExit(({ id, reason }) => {
    outputOf(id).ended = reason ?? "";
    // A session that ended while not on screen is kept until its output was shown.
    for (const [server, shell] of shells) if (shell.id === id && shell.hasPane) forget(server);
  });

  function open(server: string, cols: number, rows: number): Shell {
    const shell: Shell = { opening: remote.openTerminal(server, cols, rows), hasPane: true };
    shells.set(server, shell);
    const failed = () => void (shells.get(server) === shell && shells.delete(server));
    shell.opening.then((opened) => {
      if (!opened.ok) failed();
      // The terminal was closed while it was being opened.
      else if (shells.get(server) !== shell) remote.closeTerminal(opened.id);
      else shell.id = opened.id;
    }, failed);
    return shell;
  }

  async function attach(server: string, cols: number, rows: number): Promise<TerminalAttached> {
    const shell = shells.get(server) ?? open(server, cols, rows);
    shell.hasPane = true;
    const opened = await shell.opening;
    if (!opened.ok) return opened;
    const { data, end, ended } = outputOf(opened.id);
    if (ended !== undefined) forget(server);
    return { ok: true, id: opened.id, replay: { data, end }, ...(ended !== undefined && { ended }) };
  }

  return {
    /** The server whose terminal is on screen, or was when the page was left. */
    shown: null as string | null,
    has: (server: string) => shells.has(server),

    source: (server: string): TerminalSource => ({
      attach: (cols, rows) => attach(server, cols, rows),
      write: remote.write,
      resize: remote.resize,
      release() {
        const shell = shells.get(server);
        if (shell) shell.hasPane = false;
      },
      onData: output.subscribe,
      onExit: remote.onTerminalExit,
    }),

    /** Whether a program is running in the terminal. */
    async isBusy(server: string): Promise<boolean> {
      const id = shells.get(server)?.id;
      return id !== undefined && (await remote.isTerminalBusy(id));
    },
    close(server: string) {
      const id = shells.get(server)?.id;
      forget(server);
      if (id !== undefined) remote.closeTerminal(id);
    },
  };
}

let made: ReturnType<typeof createOpenTerminals> | undefined;
export const openTerminals = (remote: Remote) => {
  made ??= createOpenTerminals(remote);
  return made;
};
