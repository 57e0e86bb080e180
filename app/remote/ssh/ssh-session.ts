/** One signed-in connection to a server, and what can be done over it. */
import type { EventEmitter } from "node:events";
import type { Duplex, Readable } from "node:stream";
import type ssh2 from "ssh2";
import type { ClientChannel, SFTPWrapper } from "ssh2";
import { createListeners } from "../../common/listeners.ts";
import type { OfferedKey } from "./offered-key.ts";
import { shellQuote } from "./shell-quote.ts";
import { readThrottled } from "./throttle-output.ts";

const COMMAND_LIMIT_MS = 120_000;
const MAX_OUTPUT = 200_000;
const CLOSED = "The connection to the server is closed.";

export type RunOptions = {
  /** The folder in which the whole command line runs. When it can't be entered, nothing of it does. */
  cwd?: string;
  timeoutMs?: number;
  /** How much of each output is kept. */
  maxBytes?: number;
  /** Gets everything as it arrives. */
  onData?: (stream: "stdout" | "stderr", chunk: Buffer) => void;
  input?: string | Uint8Array;
  /** Ends the wait for the command. */
  signal?: AbortSignal;
};
export type RunResult = {
  /** Null when a signal ended it, or when nobody waited for its end. */
  code: number | null;
  signal: string | null;
  stdout: string;
  stdoutBuffer: Buffer;
  stderr: string;
  truncated: boolean;
  timedOut: boolean;
  stopped: boolean;
  /** The connection went before the command was known to have ended: it may go on there. */
  lost: boolean;
  durationMs: number;
};

/** Collects an output up to a limit. */
function createKeeper(limit: number) {
  const chunks: Buffer[] = [];
  let room = limit;
  return {
    /** Whether all of it was kept. */
    keep(chunk: Buffer): boolean {
      if (room > 0) chunks.push(chunk.length > room ? chunk.subarray(0, room) : chunk);
      const whole = chunk.length <= room;
      room = Math.max(0, room - chunk.length);
      return whole;
    },
    bytes: () => Buffer.concat(chunks),
  };
}

type Inner = { _protocol: { signal: (channel: number, name: string) => void } };
type InnerChannel = { outgoing: { id: number; state: string } };

/** The library's own way sends no signal once the input has ended, though the protocol allows it. TERM lets Git clean up. */
function endCommand(client: ssh2.Client, channel: ClientChannel) {
  const { id, state } = (channel as unknown as InnerChannel).outgoing;
  if (state === "open" || state === "eof") (client as unknown as Inner)._protocol.signal(id, "TERM");
}

/** One connection for everybody who works on the server; each use has a channel of its own. */
export class SshSession {
  readonly client: ssh2.Client;
  /** Of the key that the server showed, as `ssh-keygen -l` prints it. */
  readonly fingerprint: string | null;
  /** The key that alone was enough to sign in. */
  readonly key: OfferedKey | null;
  closed = false;
  /** How many commands and transfers run. The person's terminals don't count. */
  busy = 0;
  readonly #closing = createListeners();

  constructor(client: ssh2.Client, fingerprint: string | null, key: OfferedKey | null) {
    this.client = client;
    this.fingerprint = fingerprint;
    this.key = key;
    // A fault shows at the call that was waiting, and the connection's close comes after it.
    client.on("error", () => {});
    client.on("close", () => {
      if (this.closed) return;
      this.closed = true;
      this.#closing.tell();
    });
  }

  /** Gives the function that removes the listener again. */
  onClose = this.#closing.subscribe;

  close() {
    if (!this.closed) this.client.end();
  }

  /**
   * Runs a command in the account's own shell. A limit or a stop ends the wait and asks the server to end the command; not every
   * server does, and none says when it has ended. It rejects when no command was started.
   */
  exec(command: string, options: RunOptions = {}): Promise<RunResult> {
    const { cwd, timeoutMs = COMMAND_LIMIT_MS, maxBytes = MAX_OUTPUT, onData, input, signal } = options;
    const text = cwd === undefined ? command : `cd -- ${shellQuote(cwd)} || exit 1\n${command}`;
    const begin = performance.now();
    if (signal?.aborted) return Promise.reject(new Error("Stopped before the command was started."));
    return this.#counted(
      new Promise((resolve, reject) => {
        const [stdout, stderr] = [createKeeper(maxBytes), createKeeper(maxBytes)];
        const ended = { truncated: false, timedOut: false, stopped: false, lost: false };
        let channel: ClientChannel | null = null;
        let open = true;

        const letGo = () => {
          try {
            if (channel) endCommand(this.client, channel);
            channel?.close();
          } catch {
            // The connection is gone already.
          }
        };
        function finish(code: unknown = null, exitSignal: unknown = null) {
          if (!open) return;
          settle();
          const stdoutBuffer = stdout.bytes();
          resolve({
            code: typeof code === "number" ? code : null,
            signal: typeof exitSignal === "string" ? exitSignal : null,
            stdout: stdoutBuffer.toString("utf8"),
            stdoutBuffer,
            stderr: stderr.bytes().toString("utf8"),
            ...ended,
            durationMs: Math.round(performance.now() - begin),
          });
        }
        function settle() {
          open = false;
          clearTimeout(timer);
          signal?.removeEventListener("abort", stopped);
        }
        const halt = (why: "timedOut" | "stopped") => () => {
          ended[why] = true;
          letGo();
          finish();
        };
        const stopped = halt("stopped");
        const timer = setTimeout(halt("timedOut"), timeoutMs);
        signal?.addEventListener("abort", stopped, { once: true });

        this.#ask<ClientChannel>((done) => this.client.exec(text, done)).then(
          (opened) => {
            channel = opened;
            // It opened only after the wait was over.
            if (!open) return letGo();
            const follow = (name: "stdout" | "stderr", keeper: typeof stdout, stream: Readable) => {
              const take = (chunk: Buffer) => {
                if (!open) return;
                onData?.(name, chunk);
                if (!keeper.keep(chunk)) ended.truncated = true;
              };
              if (onData) readThrottled(stream, take);
              else stream.on("data", take);
            };
            follow("stdout", stdout, channel);
            follow("stderr", stderr, channel.stderr);
            channel.on("close", (code: unknown, exitSignal: unknown) => {
              const over = () => {
                if (typeof code === "number" || typeof exitSignal === "string") return finish(code, exitSignal);
                // With its connection a channel closes without a word, a moment before that is known to be gone.
                setImmediate(() => {
                  ended.lost = this.closed;
                  finish();
                });
              };
              // The library waits for the end of one output alone.
              if (opened.stderr.readableEnded) over();
              else opened.stderr.once("end", over);
            });
            channel.on("error", () => {});
            channel.end(input);
          },
          (error) => {
            if (!open) return;
            settle();
            reject(error);
          },
        );
      }),
    );
  }

  /** An interactive terminal; `setWindow` of the stream changes its size. */
  shell({ cols = 80, rows = 24 } = {}): Promise<ClientChannel> {
    return this.#ask((done) => this.client.shell({ term: "xterm-256color", cols, rows }, done));
  }

  sftp(): Promise<SFTPWrapper> {
    return this.#lent(this.#ask<SFTPWrapper>((done) => this.client.sftp(done)));
  }

  /** A stream to a port of the server itself; no other computer can be reached through it. */
  forward(port: number, srcPort = 0): Promise<Duplex> {
    if (!Number.isInteger(port) || port < 1 || port > 65_535) return Promise.reject(new Error("That is not a port number."));
    const local = "127.0.0.1";
    return this.#lent(this.#ask<ClientChannel>((done) => this.client.forwardOut(local, srcPort, local, port, done)));
  }

  #ask<Channel>(request: (done: (error: Error | undefined, channel: Channel) => void) => unknown): Promise<Channel> {
    return new Promise((resolve, reject) => {
      if (this.closed) return reject(new Error(CLOSED));
      try {
        request((error, channel) => (error ? reject(error) : resolve(channel)));
      } catch (error) {
        // The library refuses at once when the connection ended a moment ago.
        reject(new Error(CLOSED, { cause: error }));
      }
    });
  }

  async #counted<Result>(work: Promise<Result>): Promise<Result> {
    this.busy++;
    try {
      return await work;
    } finally {
      this.busy--;
    }
  }

  /** Counts a channel until its end. */
  async #lent<Channel extends EventEmitter>(opening: Promise<Channel>): Promise<Channel> {
    this.busy++;
    let counts = true;
    const back = () => {
      if (counts) this.busy--;
      counts = false;
    };
    try {
      const channel = await opening;
      channel.once("end", back);
      channel.once("close", back);
      return channel;
    } catch (error) {
      back();
      throw error;
    }
  }
}
