/** Interactive SSH terminals for the person. Commands aren't checked, and only opening and closing is logged. */
import { randomUUID } from "node:crypto";
import type { ClientChannel } from "ssh2";
import type { Result } from "../bridge/records.ts";
import type { AuditLog } from "./audit-log.ts";
import { runsInTerminal } from "./busy-terminal.ts";
import type { HostStore } from "./hosts.ts";
import type { ServerRecord } from "./server-profile.ts";
import type { Connections } from "./ssh/connections.ts";
import type { SshSession } from "./ssh/ssh-session.ts";
import { readThrottled } from "./ssh/throttle-output.ts";

/**
 * Compared with the string length. `write` rejects longer input as a whole instead of sending part
 * of it.
 */
const MAX_INPUT = 65_536;
/**
 * The index is the number of the attempt, and running past the end means giving up: seven attempts
 * with 98 seconds of waiting in total, plus the time each attempt takes.
 */
const RECONNECT_DELAYS_MS = [1, 2, 5, 10, 20, 30, 30].map((seconds) => seconds * 1_000);
/**
 * Dim text in square brackets on a line of its own; the last escape sequence resets the style, so
 * that later output isn't dimmed.
 */
const NOTE = (text: string) => `\r\n\x1b[2m[${text}]\x1b[0m\r\n`;

/**
 * `shell`, `session` and `release` are set together by `#attach` and cleared together by `#ended`.
 * They are null before the first connection and while reconnecting; `opened` tells these two
 * states apart.
 */
type Terminal = {
  id: string;
  server: ServerRecord;
  /** Id of the page that opened the terminal. */
  owner: number;
  onData: (id: string, data: string) => void;
  onExit: (id: string, reason: string | null) => void;
  cols: number;
  rows: number;
  shell: ClientChannel | null;
  session: SshSession | null;
  release: (() => void) | null;
  /** Aborts the terminal, including an open prompt. */
  closing: AbortController;
  /**
   * Stays true during reconnects. It decides whether closing is logged and whether `#close` has to
   * report an exit when there is no shell.
   */
  opened: boolean;
  finished: boolean;
  timer?: NodeJS.Timeout;
};
/**
 * The id and the size are `unknown` because `start` checks them itself before use.
 */
type Start = Pick<Terminal, "owner" | "onData" | "onExit"> & { id: unknown; cols: unknown; rows: unknown };

type Collaborators = {
  store: Pick<HostStore, "get">;
  connections: () => Promise<Pick<Connections, "get" | "hold">>;
  audit: Pick<AuditLog, "write">;
  /** Asks the person to confirm each terminal on a production server with "ask before changes" on. */
  confirmProduction: (server: ServerRecord, closing: AbortSignal) => Promise<boolean>;
  delays?: readonly number[];
};

/**
 * Cuts off fractions and accepts 2 to 1,000: "120.7" becomes 120, while 1, 5,000 and undefined
 * keep the earlier size. NaN fails both comparisons.
 */
const sizeOr = (value: unknown, before: number) => {
  const size = Math.trunc(Number(value));
  return size >= 2 && size <= 1_000 ? size : before;
};
const isProtected = ({ role, askBeforeChanges }: ServerRecord) => role === "production" && askBeforeChanges;
const CLOSED = { ok: false as const, error: "Closed." };

export class ServerTerminals {
  readonly #all = new Map<string, Terminal>();
  readonly #with: Collaborators;
  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
  }

  async start({ id: serverId, cols, rows, ...page }: Start): Promise<Result<{ id: string }>> {
    const server = typeof serverId === "string" ? this.#with.store.get(serverId) : null;
    if (!server) return { ok: false, error: "That server is no longer in the list." };
    const state = {
      shell: null,
      session: null,
      release: null,
      opened: false,
      finished: false,
      closing: new AbortController(),
    };
    const terminal: Terminal = { ...page, ...state, id: randomUUID(), server, cols: sizeOr(cols, 80), rows: sizeOr(rows, 24) };
    // Register the terminal before waiting, so that closing the page also cancels prompts and connection attempts.
    this.#all.set(terminal.id, terminal);
    // A prompt that fails counts as a refusal. If the page closes while the prompt is open, the
    // signal aborts it; should a yes still arrive, `#attach` notices the abort and returns
    // "Closed."
    if (isProtected(server) && !(await this.#with.confirmProduction(server, terminal.closing.signal).catch(() => false))) {
      this.#all.delete(terminal.id);
      return { ok: false, error: "Cancelled." };
    }
    // The first connection isn't retried. Its error goes back as the result of `start`, and the
    // page gets no `onExit` for it.
    const attached = await this.#attach(terminal);
    if (!attached.ok) {
      terminal.finished = true;
      this.#all.delete(terminal.id);
      return { ok: false, error: attached.error };
    }
    terminal.opened = true;
    this.#record(terminal, "open");
    return { ok: true, id: terminal.id };
  }

  /**
   * Returns false while reconnecting, since there is no shell then. Such input is dropped, not
   * kept for the new shell.
   */
  write(id: unknown, owner: number, data: unknown): boolean {
    const shell = this.#of(id, owner)?.shell;
    if (!shell || typeof data !== "string" || data.length > MAX_INPUT) return false;
    shell.write(data);
    return true;
  }
  resize(id: unknown, owner: number, cols: unknown, rows: unknown): boolean {
    const terminal = this.#of(id, owner);
    if (!terminal) return false;
    // The size is stored even without a shell, so a shell opened by a later reconnect starts with
    // it. `setWindow` takes rows before columns.
    terminal.cols = sizeOr(cols, terminal.cols);
    terminal.rows = sizeOr(rows, terminal.rows);
    terminal.shell?.setWindow(terminal.rows, terminal.cols, 0, 0);
    return true;
  }
  /** Whether a program is running that closing the terminal would end. */
  async isBusy(id: unknown, owner: number): Promise<boolean> {
    const session = this.#of(id, owner)?.session;
    return session ? runsInTerminal(session) : false;
  }
  /** Whether a page has open terminals. */
  isOpenIn = (owner: number): boolean => this.#openIn(owner).length > 0;
  /** Names of servers with running programs that closing the page would end. */
  async busyIn(owner: number): Promise<string[]> {
    const open = this.#openIn(owner);
    // Results keep the order of `open`, which is why the next line can pair them by index. The set
    // merges several terminals on the same server into one name.
    const busy = await Promise.all(open.map(({ session }) => runsInTerminal(session)));
    return [...new Set(open.flatMap(({ server }, at) => (busy[at] ? [server.name] : [])))];
  }
  /**
   * Skips terminals without a session, so one that is still connecting or reconnecting doesn't
   * count as open.
   */
  #openIn = (owner: number) =>
    [...this.#all.values()].flatMap(({ session, server, owner: its }) => (session && its === owner ? [{ session, server }] : []));
  close(id: unknown, owner: number): boolean {
    const terminal = this.#of(id, owner);
    if (terminal) this.#close(terminal);
    return Boolean(terminal);
  }
  closeOwnedBy(owner: number) {
    for (const terminal of this.#all.values()) if (terminal.owner === owner) this.#close(terminal);
  }
  closeAll() {
    for (const terminal of this.#all.values()) this.#close(terminal);
  }

  /**
   * An unknown id and a terminal of another page give the same result, so a page can act only on
   * its own terminals.
   */
  #of(id: unknown, owner: number) {
    const terminal = typeof id === "string" ? this.#all.get(id) : undefined;
    return terminal?.owner === owner ? terminal : undefined;
  }
  #record({ server }: Terminal, action: string) {
    this.#with.audit.write({ kind: "terminal", host: server, action });
  }
  #close(terminal: Terminal) {
    // Aborting comes first: the shell's close event later leads to `#ended`, which would take the
    // end for a lost connection without it. With a shell, that event finishes the terminal.
    // Without one, an opened terminal is between attempts and is finished here, and one that never
    // opened is just removed, as `start` reports the outcome.
    terminal.closing.abort();
    clearTimeout(terminal.timer);
    if (terminal.shell) terminal.shell.close();
    else if (terminal.opened) this.#finish(terminal, null);
    else this.#all.delete(terminal.id);
  }
  #finish(terminal: Terminal, reason: string | null) {
    // Several paths can end the same terminal, for example closing it during a reconnect. This
    // check keeps the log entry and `onExit` to one each.
    if (terminal.finished) return;
    terminal.finished = true;
    clearTimeout(terminal.timer);
    this.#all.delete(terminal.id);
    if (terminal.opened) this.#record(terminal, "close");
    terminal.onExit(terminal.id, reason);
  }

  /**
   * Used by `start` and by each reconnect. After each wait it checks whether the terminal was
   * closed meanwhile, and it returns errors as results instead of throwing.
   */
  async #attach(terminal: Terminal): Promise<{ ok: true } | { ok: false; error: string; retryable?: boolean }> {
    let release: (() => void) | null = null;
    try {
      const connections = await this.#with.connections();
      if (terminal.closing.signal.aborted) return CLOSED;
      const session = await connections.get(terminal.server.id, { user: true });
      if (terminal.closing.signal.aborted) return CLOSED;
      release = connections.hold(terminal.server.id);
      const shell = await session.shell({ cols: terminal.cols, rows: terminal.rows });
      // `#close` can't see this shell yet, because it is assigned only below. It has to be closed
      // here, and the hold on the connection given back, or both would outlive the terminal.
      if (terminal.closing.signal.aborted) {
        release();
        shell.close();
        return CLOSED;
      }
      Object.assign(terminal, { shell, session, release });
      // A multi-byte character may be split between two chunks.
      const text = new TextDecoder();
      for (const stream of [shell, shell.stderr]) {
        readThrottled(stream, (output) => terminal.onData(terminal.id, text.decode(output, { stream: true })));
      }
      // Tells a shell that ended by itself from a lost connection. After typing "exit" the event
      // arrives and the session is still open, so the terminal finishes; if the network fails, no
      // exit event comes and it reconnects.
      let exited = false;
      shell.on("exit", () => {
        exited = true;
      });
      // An "error" event without a listener would be thrown by Node. The "close" handler does the
      // actual work.
      shell.on("error", () => {});
      shell.on("close", () => {
        if (terminal.shell === shell) this.#ended(terminal, !exited || session.closed);
      });
      return { ok: true };
    } catch (error) {
      release?.();
      const { message, retryable } = error as Error & { retryable?: boolean };
      return { ok: false, error: message, retryable };
    }
  }

  #ended(terminal: Terminal, lost: boolean) {
    terminal.release?.();
    Object.assign(terminal, { shell: null, session: null, release: null });
    if (terminal.closing.signal.aborted || !lost) return this.#finish(terminal, null);
    if (this.#asksAgain(terminal)) return;
    terminal.onData(terminal.id, NOTE("connection lost; reconnecting…"));
    this.#reconnect(terminal, 0);
  }

  /** Closes the terminal instead of reconnecting if the server needs confirmation. Reads the current setting. */
  #asksAgain(terminal: Terminal): boolean {
    // Falls back to the record from the start if the server has been removed from the list since.
    const isAsked = isProtected(this.#with.store.get(terminal.server.id) ?? terminal.server);
    if (isAsked) {
      this.#finish(
        terminal,
        "The connection to this production server was lost. Open the terminal again to reconnect (you will be asked again).",
      );
    }
    return isAsked;
  }

  #reconnect(terminal: Terminal, attempt: number) {
    if (terminal.closing.signal.aborted || terminal.finished) return;
    const delay = (this.#with.delays ?? RECONNECT_DELAYS_MS)[attempt];
    if (delay === undefined) {
      this.#finish(terminal, "Could not reconnect to the server. Check your network, then open the terminal again.");
      return;
    }
    // The setting may have changed during the delay, so it is checked again before connecting.
    // `unref` keeps a waiting attempt from holding the process open.
    terminal.timer = setTimeout(async () => {
      if (this.#asksAgain(terminal)) return;
      const attached = await this.#attach(terminal);
      // If `#close` has already finished the terminal, this call does nothing. Errors not marked
      // as retryable end the terminal at once, without using up the remaining delays.
      if (terminal.closing.signal.aborted) return this.#finish(terminal, null);
      if (attached.ok) {
        this.#record(terminal, "reconnect");
        terminal.onData(terminal.id, NOTE("reconnected: this is a new shell; what was running in the old one has stopped"));
      } else if (attached.retryable) this.#reconnect(terminal, attempt + 1);
      else this.#finish(terminal, attached.error);
    }, delay).unref();
  }
}
