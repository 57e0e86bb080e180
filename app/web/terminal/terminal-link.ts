import type { TerminalAttached, TerminalOutput, TerminalSource } from "./terminal-source.ts";

export type TerminalState = { kind: "connecting" } | { kind: "open" } | { kind: "closed"; message?: string };

/** A terminal takes no more than 64 KiB at once. */
const MAX_AT_ONCE = 16_384;

type Screen = {
  /** Calls back when the text has been drawn. */
  write: (text: string, drawn?: () => void) => void;
  size: () => { cols: number; rows: number };
  focus: () => void;
};

/**
 * Ties a terminal's view to where the terminal runs, until `end` is called. What was printed before is shown first, and
 * nothing is shown twice.
 */
export function linkTerminal(source: TerminalSource, screen: Screen, show: (state: TerminalState) => void) {
  type Exit = { id: string; reason?: string | null };
  let id: string | null = null;
  let ended = false;
  // A terminal that is drawn again must not answer the questions that programs asked it the first time.
  let answers = false;
  /** What the person typed before the terminal was there. */
  let typed = "";
  let shownUntil = Number.NEGATIVE_INFINITY;
  /** What came before it was known which terminal this is. */
  let early: (() => void)[] | null = [];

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
    source.onData((output) => (early ? early.push(() => print(output)) : print(output))),
    source.onExit((exit) => (early ? early.push(() => leave(exit)) : leave(exit))),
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
  /** Sends what was typed or pasted. */
  function type(data: string) {
    // What a screen answers by itself begins with Escape, and no word does.
    if (!answers && !data.startsWith("\x1b")) typed += data;
    if (id === null || !answers) return;
    for (let at = 0, end = 0; at < data.length; at = end) {
      end = at + MAX_AT_ONCE;
      // A letter made of two halves stays whole.
      if (/[\uD800-\uDBFF]/.test(data.charAt(end - 1))) end++;
      source.write(id, data.slice(at, end));
    }
  }

  function attached(answer: TerminalAttached) {
    if (ended) return answer.ok ? source.release(answer.id) : undefined;
    const waiting = early ?? [];
    early = null;
    if (!answer.ok) return show({ kind: "closed", message: answer.error });
    id = answer.id;
    if (answer.replay) {
      shownUntil = answer.replay.end;
      screen.write(answer.replay.data, listen);
    } else listen();
    for (const happened of waiting) happened();
    if (answer.ended !== undefined && id !== null) return finish(answer.ended);
    // It may have ended before the answer came.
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
