import type { TerminalAttached, TerminalOutput, TerminalSource } from "./terminal-source.ts";

export type TerminalState = { kind: "connecting" } | { kind: "open" } | { kind: "closed"; message?: string };

/** Characters per write, at most 48 KiB in UTF-8: the shell accepts up to 64 KiB at once. */
const MAX_AT_ONCE = 16_384;

type Screen = {
  /** Calls back when the text has been drawn. */
  write: (text: string, drawn?: () => void) => void;
  size: () => { cols: number; rows: number };
  focus: () => void;
};

/** Connects a terminal's screen with its process until `end` is called. Earlier output is replayed first, and no output appears twice. */
export function connectTerminal(source: TerminalSource, screen: Screen, show: (state: TerminalState) => void) {
  type Exit = { id: string; reason?: string | null };
  let id: string | null = null;
  let ended = false;
  // False during the replay: the screen would answer the terminal queries in old output again.
  let answers = false;
  /** Input from before the terminal was connected. */
  let typed = "";
  let shownUntil = Number.NEGATIVE_INFINITY;
  /** Events that arrived before the terminal's id was known. */
  let pendingEvents: (() => void)[] | null = [];

  function print({ id: from, data, end }: TerminalOutput) {
    if (from === id && (end === undefined || end > shownUntil)) screen.write(data);
  }
  function finish(reason: string | null | undefined) {
    id = null;
    show({ kind: "closed", ...(reason && { message: reason }) });
    screen.write(`\r\n\x1b[2m[${reason || "disconnected"}]\x1b[0m\r\n`);
  }
  function leave({ id: from, reason }: Exit) {
    if (from === id) finish(reason);
  }
  const stopListening = [
    source.onData((output) => (pendingEvents ? pendingEvents.push(() => print(output)) : print(output))),
    source.onExit((exit) => (pendingEvents ? pendingEvents.push(() => leave(exit)) : leave(exit))),
  ];
  function resize() {
    if (id === null) return;
    const { cols, rows } = screen.size();
    source.resize(id, cols, rows);
  }

  function listen() {
    answers = true;
    type(typed);
  }
  /** Sends typed or pasted text, in pieces. */
  function type(data: string) {
    // Automatic answers of the screen start with Escape; typed text doesn't.
    if (!answers && !data.startsWith("\x1b")) typed += data;
    if (id === null || !answers) return;
    for (let at = 0, end = 0; at < data.length; at = end) {
      end = at + MAX_AT_ONCE;
      // Don't split a surrogate pair.
      if (/[\uD800-\uDBFF]/.test(data.charAt(end - 1))) end++;
      source.write(id, data.slice(at, end));
    }
  }

  function attached(answer: TerminalAttached) {
    if (ended) return answer.ok ? source.release(answer.id) : undefined;
    const waiting = pendingEvents ?? [];
    pendingEvents = null;
    if (!answer.ok) return show({ kind: "closed", message: answer.error });
    id = answer.id;
    if (answer.replay) {
      shownUntil = answer.replay.end;
      screen.write(answer.replay.data, listen);
    } else listen();
    for (const happened of waiting) happened();
    if (answer.ended !== undefined && id !== null) return finish(answer.ended);
    // The process may have ended before the response arrived.
    if (id === null) return;
    show({ kind: "open" });
    resize();
    screen.focus();
  }
  const { cols, rows } = screen.size();
  source.attach(cols, rows).then(attached, () => attached({ ok: false, error: "The terminal could not be reached." }));

  return {
    type,
    resize,
    end() {
      ended = true;
      for (const stop of stopListening) stop();
      if (id !== null) source.release(id);
      id = null;
    },
  };
}
