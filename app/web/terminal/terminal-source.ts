import type { LocalBridge } from "../engine/engine-client.ts";

export type TerminalOutput = {
  id: string;
  data: string;
  /** The stream's position after this output, for a source that keeps what was printed. */
  end?: number;
};
export type TerminalAttached =
  | {
      ok: true;
      id: string;
      /** What it printed so far, and the stream's position after that. */
      replay?: { data: string; end: number };
      /** Why it is over already. */
      ended?: string;
    }
  | { ok: false; error: string };

/** A terminal that runs somewhere else, as `TerminalPane` needs it. One record stands for one terminal. */
export type TerminalSource = {
  attach: (cols: number, rows: number) => Promise<TerminalAttached>;
  write: (id: string, data: string) => void;
  resize: (id: string, cols: number, rows: number) => void;
  /** The pane no longer shows it. */
  release: (id: string) => void;
  /** Both may tell of other terminals too, and give a function that ends the listening. */
  onData: (listener: (output: TerminalOutput) => void) => () => void;
  onExit: (listener: (exit: { id: string; reason?: string | null }) => void) => () => void;
};

/** A shell in a task's folder on this computer. It keeps running when its pane goes. */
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
