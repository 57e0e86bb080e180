/** The person's own shells, each on a pseudo-terminal in a folder that they opened. The agent can't access them. */
import { randomUUID } from "node:crypto";
import type { IPty, IPtyForkOptions } from "@lydell/node-pty";
import type { LocalTerminal, Result, TerminalExit } from "../bridge/records.ts";
import { isFolder } from "../common/file-stats.ts";
import { endShell } from "./end-shell.ts";
import { type EngineFolders, shellChoices, terminalEnv } from "./shells.ts";

const MAX_TERMINALS = 8;
const KEEP_CHARS = 200_000;
const FLUSH_MS = 16;
const MAX_WRITE = 64 * 1024;

/** Starts a program on a pseudo-terminal, or throws the reason why it can't. */
export type Spawn = (program: string, args: string[], options: IPtyForkOptions) => IPty;

type Options = {
  spawn: Spawn;
  isAllowedDirectory: (dir: string) => boolean;
  appOwned: EngineFolders;
  env?: () => NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  maxTerminals?: number;
  keepChars?: number;
  flushMs?: number;
  maxWrite?: number;
};

type Request = {
  dir: unknown;
  cols: unknown;
  rows: unknown;
  /** Id of the page that owns the terminal. */
  owner: number;
  /** Receives output in batches. `end` is the number of characters printed so far. */
  onData: (id: string, data: string, end: number) => void;
  onExit: (id: string, exit: TerminalExit) => void;
};

type Terminal = Pick<Request, "owner" | "onData" | "onExit"> & {
  id: string;
  dir: string;
  title: string;
  pty: IPty;
  /** The latest output, up to twice `keepChars`. */
  recent: string;
  /** Number of characters printed so far. */
  total: number;
  /** Output that hasn't been sent to the page yet. */
  pending: string;
  timer: NodeJS.Timeout | undefined;
  exit: TerminalExit | null;
};

function within(value: unknown, least: number, most: number, otherwise: number): number {
  const number = typeof value === "number" || typeof value === "string" ? Math.round(Number(value)) : Number.NaN;
  return Number.isNaN(number) ? otherwise : Math.min(most, Math.max(least, number));
}
const columns = (value: unknown) => within(value, 20, 500, 80);
const lines = (value: unknown) => within(value, 5, 200, 24);

function reasonFor(code: number | null): string {
  if (code === null) return "The terminal was closed.";
  return code === 0 ? "The shell ended." : `The shell ended with exit code ${code}.`;
}

/** All terminals of the application. Each call can only use the terminals of the calling page. */
export class LocalTerminals {
  #terminals = new Map<string, Terminal>();
  #ending = new Set<Promise<void>>();
  #quits = new AbortController();
  #options: Required<Options>;

  constructor(options: Options) {
    this.#options = {
      env: () => process.env,
      platform: process.platform,
      maxTerminals: MAX_TERMINALS,
      keepChars: KEEP_CHARS,
      flushMs: FLUSH_MS,
      maxWrite: MAX_WRITE,
      ...options,
    };
  }

  start({ dir, cols, rows, owner, onData, onExit }: Request): Result<{ id: string; title: string }> {
    const { isAllowedDirectory, maxTerminals } = this.#options;
    if (typeof dir !== "string" || !isAllowedDirectory(dir)) {
      return { ok: false, error: "That folder is not one you opened in Velmo, so a terminal cannot start there." };
    }
    if (!isFolder(dir)) return { ok: false, error: `The folder ${dir} is not there any more.` };
    if (this.#ownedBy(owner).length >= maxTerminals) {
      return { ok: false, error: `You have ${maxTerminals} terminals open; close one to open another.` };
    }
    const shell = this.#startShell(dir, columns(cols), lines(rows));
    if (!shell.ok) return shell;
    const { pty, title } = shell;
    const id = randomUUID();
    const terminal: Terminal = {
      id,
      owner,
      dir,
      title,
      pty,
      onData,
      onExit,
      recent: "",
      total: 0,
      pending: "",
      timer: undefined,
      exit: null,
    };
    this.#terminals.set(id, terminal);
    pty.onData((data) => this.#printed(terminal, data));
    pty.onExit(({ exitCode, signal }) => this.#ended(terminal, exitCode, signal));
    return { ok: true, id, title };
  }

  /** Returns the page's terminals in a folder. Output that is sent later has a higher `end` than the one listed here. */
  list(dir: string, owner: number): LocalTerminal[] {
    const here = this.#ownedBy(owner).filter((terminal) => terminal.dir === dir);
    return here.map((terminal) => {
      this.#flush(terminal);
      const { id, title, recent, total, exit } = terminal;
      return { id, title, buffer: recent.slice(-this.#options.keepChars), end: total, exit };
    });
  }

  /** Sends input to the shell. */
  write(id: unknown, owner: number, data: unknown): boolean {
    const terminal = this.#running(id, owner);
    if (!terminal || typeof data !== "string" || data.length > this.#options.maxWrite) return false;
    terminal.pty.write(data);
    return true;
  }

  resize(id: unknown, owner: number, cols: unknown, rows: unknown): boolean {
    const terminal = this.#running(id, owner);
    if (!terminal) return false;
    try {
      terminal.pty.resize(columns(cols), lines(rows));
      return true;
    } catch {
      return false;
    }
  }

  /** Ends the terminal with its processes, without any further event for its page. */
  close(id: unknown, owner: number): boolean {
    const terminal = this.#own(id, owner);
    if (terminal) this.#end(terminal);
    return terminal !== undefined;
  }

  closeOwnedBy(owner: number) {
    for (const terminal of this.#ownedBy(owner)) this.#end(terminal);
  }

  /** Resolves when no process runs in any terminal, including terminals that were closed just before. */
  async closeAll() {
    for (const terminal of [...this.#terminals.values()]) this.#end(terminal);
    this.#quits.abort();
    await Promise.all(this.#ending);
    this.#quits = new AbortController();
  }

  /** Starts the first shell that works. */
  #startShell(cwd: string, cols: number, rows: number): Result<{ pty: IPty; title: string }> {
    const { spawn, platform, env: environment, appOwned } = this.#options;
    const env = terminalEnv(environment(), appOwned);
    const options = { name: "xterm-256color", cwd, env, encoding: "utf8", cols, rows };
    const failures = new Set<string>();
    for (const { program, args, title } of shellChoices(platform, env)) {
      try {
        return { ok: true, pty: spawn(program, args, options), title };
      } catch (error) {
        failures.add((error as Error | null)?.message || "unknown error");
      }
    }
    return { ok: false, error: `Could not start a shell: ${[...failures].join(" / ") || "none found"}` };
  }

  #printed(terminal: Terminal, data: string) {
    const { keepChars, flushMs } = this.#options;
    terminal.total += data.length;
    terminal.pending += data;
    terminal.recent += data;
    // Truncate rarely: truncating at each chunk would copy the whole text each time.
    if (terminal.recent.length > 2 * keepChars) terminal.recent = terminal.recent.slice(-keepChars);
    terminal.timer ??= setTimeout(() => this.#flush(terminal), flushMs);
  }

  #flush(terminal: Terminal) {
    clearTimeout(terminal.timer);
    terminal.timer = undefined;
    const { id, pending, total, onData } = terminal;
    terminal.pending = "";
    if (pending) onData(id, pending, total);
  }

  #ended(terminal: Terminal, exitCode: unknown, signal: unknown) {
    if (!this.#terminals.has(terminal.id)) return;
    this.#flush(terminal);
    const code = typeof exitCode === "number" ? exitCode : null;
    terminal.exit = { code, signal: Number(signal) || null, reason: reasonFor(code) };
    terminal.onExit(terminal.id, terminal.exit);
  }

  #end(terminal: Terminal) {
    clearTimeout(terminal.timer);
    terminal.onData = () => {};
    terminal.onExit = () => {};
    this.#terminals.delete(terminal.id);
    if (terminal.exit) return;
    const ending = endShell(terminal.pty, this.#quits.signal).finally(() => this.#ending.delete(ending));
    this.#ending.add(ending);
  }

  #ownedBy = (owner: number) => [...this.#terminals.values()].filter((terminal) => terminal.owner === owner);

  #own(id: unknown, owner: number) {
    const terminal = typeof id === "string" ? this.#terminals.get(id) : undefined;
    return terminal?.owner === owner ? terminal : undefined;
  }

  #running(id: unknown, owner: number) {
    const terminal = this.#own(id, owner);
    return terminal?.exit ? undefined : terminal;
  }
}
