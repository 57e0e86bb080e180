import type { LocalBridge } from "../engine/engine-client.ts";

export type TerminalOutput = {
  id: string;
  data: string;
  /** The stream's position after this output. Only for sources that store their output. */
  end?: number;
};
export type TerminalAttached =
  | {
      ok: true;
      id: string;
      /** The output so far, and the stream's position after it. */
      replay?: { data: string; end: number };
      /** Why the terminal has already ended. */
      ended?: string;
    }
  | { ok: false; error: string };

/** The connection of a `TerminalPane` to its process. One object per terminal. */
export type TerminalSource = {
  attach: (cols: number, rows: number) => Promise<TerminalAttached>;
  write: (id: string, data: string) => void;
  resize: (id: string, cols: number, rows: number) => void;
  /** The pane no longer shows the terminal. */
  release: (id: string) => void;
  /** Both may also report other terminals. They return a function that unsubscribes. */
  onData: (listener: (output: TerminalOutput) => void) => () => void;
  onExit: (listener: (exit: { id: string; reason?: string | null }) => void) => () => void;
};

/** A shell in a task's folder on this computer. It keeps running when its pane is closed. */
export function localTerminalSource(terminals: LocalBridge["terminal"], folder: string, id: string): TerminalSource {
  return {
    async attach() {
      const found = (await terminals.list(folder)).find((terminal) => terminal.id === id);
      if (!found) return { ok: false, error: "This terminal is no longer open." };
      const { buffer: data, end, exit } = found;
      return { ok: true, id, replay: { data, end }, ...(exit && { ended: exit.reason }) };
    },
    write: terminals.write,
    resize: terminals.resize,
    release: () => {},
    onData: terminals.onData,
    onExit: (listener) => terminals.onExit(({ id, exit }) => listener({ id, reason: exit.reason })),
  };
}
