/** An authenticated SSH connection: commands, terminals, SFTP and port forwarding. */
import type { EventEmitter } from "node:events";
import type { Duplex, Readable } from "node:stream";
import type ssh2 from "ssh2";
import type { ClientChannel, SFTPWrapper } from "ssh2";
import { createListeners } from "../../common/listeners.ts";
import type { OfferedKey } from "./offered-key.ts";
import { readThrottled } from "./throttle-output.ts";

const COMMAND_LIMIT_MS = 120_000;
const MAX_OUTPUT = 200_000;
const CLOSED = "The connection to the server is closed.";

export type RunOptions = {
  /** Maximum duration, 2 minutes by default. `Infinity`: until the command ends or the connection is lost. */
  timeoutMs?: number;
  /** Maximum time without any output, instead of `timeoutMs`. For transfers, which may be slow but not silent. */
  idleTimeoutMs?: number;
  /** Maximum size in bytes of stdout and of stderr. The rest is dropped. */
  maxBytes?: number;
  /** Receives all output as it arrives. */
  onData?: (stream: "stdout" | "stderr", chunk: Buffer) => void;
  input?: string | Uint8Array;
  /** Stops waiting for the command and asks the server to end it. */
  signal?: AbortSignal;
};
export type RunResult = {
  /** Null if a signal ended the command, or if its end is unknown. */
  code: number | null;
  signal: string | null;
  stdout: string;
  stdoutBuffer: Buffer;
  stderr: string;
  truncated: boolean;
  timedOut: boolean;
  stopped: boolean;
  /** Whether the connection was lost before the command ended. It may still be running on the server. */
  lost: boolean;
  durationMs: number;
};

/** Collects output up to a limit in bytes. */
function createKeeper(limit: number) {
  const chunks: Buffer[] = [];
  let room = limit;
  return {
    /** Returns false if the chunk was truncated. */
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

/** `ssh2` sends no signal after the input has ended, though the protocol allows it. SIGTERM lets Git delete its lock files. */
function endCommand(client: ssh2.Client, channel: ClientChannel) {
  const { id, state } = (channel as unknown as InnerChannel).outgoing;
  if (state === "open" || state === "eof") (client as unknown as Inner)._protocol.signal(id, "TERM");
}

/** One connection, shared by all callers. Each use opens its own channel. */
export class SshSession {
  readonly client: ssh2.Client;
  /** Fingerprint of the server's host key, in the format of `ssh-keygen -l`. */
  readonly fingerprint: string | null;
  /** The key used to sign in; null if a password was needed. */
  readonly key: OfferedKey | null;
  closed = false;
  /** Number of running commands and transfers, without the person's terminals. */
  busy = 0;
  readonly #closing = createListeners();

  constructor(client: ssh2.Client, fingerprint: string | null, key: OfferedKey | null) {
    this.client = client;
    this.fingerprint = fingerprint;
    this.key = key;
    // Errors reject the pending call. The "close" event follows.
    client.on("error", () => {});
    client.on("close", () => {
      if (this.closed) return;
      this.closed = true;
      this.#closing.tell();
    });
  }

  /** Adds a listener, and returns a function that removes it. */
  onClose = this.#closing.subscribe;

  close() {
    if (!this.closed) this.client.end();
  }

  /**
   * Runs a command in the account's shell. After a timeout or abort, the server is asked to end the command, but some servers ignore this
   * and none confirms it. Rejects only if the command wasn't started.
   */
  exec(command: string, options: RunOptions = {}): Promise<RunResult> {
    const { idleTimeoutMs, maxBytes = MAX_OUTPUT, onData, input, signal } = options;
    const limit = idleTimeoutMs ?? options.timeoutMs ?? COMMAND_LIMIT_MS;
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
            // The connection is already closed.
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
        const timer = Number.isFinite(limit) ? setTimeout(halt("timedOut"), limit) : undefined;
        signal?.addEventListener("abort", stopped, { once: true });

        this.#ask<ClientChannel>((done) => this.client.exec(command, done)).then(
          (opened) => {
            channel = opened;
            // The channel opened after the timeout or abort.
            if (!open) return letGo();
            const follow = (name: "stdout" | "stderr", keeper: typeof stdout, stream: Readable) => {
              const take = (chunk: Buffer) => {
                if (!open) return;
                if (idleTimeoutMs !== undefined) timer?.refresh();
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
                // If the connection is lost, the channel closes first. Wait for the connection's "close" event to tell the two apart.
                setImmediate(() => {
                  ended.lost = this.closed;
                  finish();
                });
              };
              // `ssh2` waits only for the end of stdout, not of stderr.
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

  /** Opens an interactive terminal. `setWindow` of the stream changes its size. */
  shell({ cols = 80, rows = 24 } = {}): Promise<ClientChannel> {
    return this.#ask((done) => this.client.shell({ term: "xterm-256color", cols, rows }, done));
  }

  sftp(): Promise<SFTPWrapper> {
    return this.#lent(this.#ask<SFTPWrapper>((done) => this.client.sftp(done)));
  }

  /** Opens a stream to a port on the server's loopback address. Other computers can't be reached. */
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
        // `ssh2` throws if the connection was closed a moment ago.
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

  /** Counts the channel in `busy` until it closes. */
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
