/** One signed-in connection to a server, and how it is made. Nothing of a sign-in is sent before the server's identity is accepted. */
import type { EventEmitter } from "node:events";
import type { Duplex } from "node:stream";
import ssh2, {
  type AnyAuthMethod,
  type ClientChannel,
  type ParsedKey,
  type ServerHostKeyAlgorithm,
  type SFTPWrapper,
} from "ssh2";
import type { ServerRecord } from "../server-profile.ts";
import { hostKeyFingerprint, hostKeyType } from "./host-keys.ts";
import { shellQuote } from "./shell-quote.ts";
import { HOST_KEY_REJECTED } from "./ssh-errors.ts";

const PATIENCE_MS = 20_000;
/** An SSH agent may ask the person before each use of a key. */
const AGENT_PATIENCE_MS = 120_000;
const KEEPALIVE_MS = 15_000;
const MOST_KEEPALIVES = 4;
const COMMAND_LIMIT_MS = 120_000;
const MOST_OUTPUT = 200_000;
/** The kinds of host key that the library can check. */
const KEY_KINDS = new Set<string>([
  ...(["ssh-ed25519", "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp521"] as const),
  ...(["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa", "ssh-dss"] as const),
] satisfies ServerHostKeyAlgorithm[]);
const CLOSED = "The connection to the server is closed.";

type Sign = (data: Buffer, hash: string | undefined, done: (error: Error | null, signature?: Buffer) => void) => void;

/** A key to offer. Its private half is asked for only when the server would take it. */
export type OfferedKey = {
  label: string;
  publicKey: ParsedKey;
  /** Absent while the key is locked: then the server is only asked whether it would take it. */
  sign?: Sign;
  /** The key's own program asks the person before it signs. */
  inAgent?: boolean;
};
export type SignIn = { keys?: OfferedKey[]; password?: string };

/** The server was offered everything and let nobody in. */
export class SignInRefused extends Error {
  readonly level = "client-authentication";
  /** A locked key that the server would take. */
  readonly wanted: OfferedKey | null;
  /** A key that the server took, asking for more. */
  readonly accepted: OfferedKey | null;
  /** Whether the password was of use: a server may take one only after a key, or never. */
  readonly passwordSent: boolean;
  constructor(progress: Pick<SignInRefused, "wanted" | "accepted" | "passwordSent">) {
    super("All configured authentication methods failed");
    ({ wanted: this.wanted, accepted: this.accepted, passwordSent: this.passwordSent } = progress);
  }
}

class OneKeyAgent extends ssh2.BaseAgent<ParsedKey> {
  readonly #key: OfferedKey;
  readonly #signed: () => void;
  constructor(key: OfferedKey, signed: () => void) {
    super();
    this.#key = key;
    this.#signed = signed;
  }
  getIdentities(done: (error: undefined, keys: ParsedKey[]) => void) {
    done(undefined, [this.#key.publicKey]);
  }
  sign(_key: ParsedKey, data: Buffer, options: unknown, done?: unknown) {
    const answer = (typeof options === "function" ? options : done) as (error?: Error | null, signature?: Buffer) => void;
    const { hash } = (typeof options === "object" ? options : {}) as { hash?: string };
    this.#key.sign?.(data, hash, (error, signature) => {
      if (!error) this.#signed();
      answer(error, signature);
    });
  }
}

/** Decides what the server is offered next: a password as soon as it may come, else one key after the other. */
function createWaysIn(username: string, { keys = [], password }: SignIn) {
  const waiting = [...keys];
  const passwordWays = password === undefined ? [] : (["password", "keyboard-interactive"] as const).slice();
  let begun = false;
  let allowed: string[] | null = null;
  let last: OfferedKey | null = null;
  const progress = { wanted: null as OfferedKey | null, accepted: null as OfferedKey | null, passwordSent: false };

  function passwordWay(): AnyAuthMethod | null {
    if (password === undefined) return null;
    // What is still allowed after a key of an agent, the library doesn't tell.
    const at = passwordWays.findIndex((way) => progress.accepted || !allowed || allowed.includes(way));
    const [type] = at < 0 ? [] : passwordWays.splice(at, 1);
    if (type === "password") {
      progress.passwordSent = true;
      return { type, username, password };
    }
    if (!type) return null;
    return {
      type: "keyboard-interactive",
      username,
      prompt(_name, _instructions, _language, prompts, answer) {
        const asksForIt = prompts.length === 1 && /password/i.test(prompts[0]?.prompt ?? "");
        if (asksForIt) progress.passwordSent = true;
        answer(asksForIt ? [password] : []);
      },
    };
  }

  function keyWay(): AnyAuthMethod | null {
    const key = !allowed || allowed.includes("publickey") ? waiting.shift() : undefined;
    if (!key) return null;
    last = key;
    const took = () => {
      progress.accepted = key;
    };
    const unlocked =
      key.sign ??
      ((_data, _hash, done) => {
        progress.wanted ??= key;
        done(new Error("The key is locked."));
      });
    return { type: "agent", username, agent: new OneKeyAgent({ ...key, sign: unlocked }, took) };
  }

  return {
    progress,
    next(left: string[] | null, partial: boolean): AnyAuthMethod | false {
      if (left) allowed = left;
      if (partial && last) progress.accepted = last;
      if (!begun) {
        begun = true;
        return { type: "none", username };
      }
      if (progress.wanted) return false;
      return passwordWay() ?? keyWay() ?? false;
    },
  };
}

type Opening = {
  auth?: SignIn;
  /** Accepts the server's identity with exactly true. */
  verifyHostKey: (fingerprint: string, keyType: string | null) => unknown;
  /** The kinds of host key that the server may show; none: those that the library prefers. */
  serverHostKeys?: string[];
  /** How long the server may take to show its identity, and then to let somebody in. */
  readyTimeout?: number;
  signal?: AbortSignal;
};
type Address = Pick<ServerRecord, "host" | "port" | "username">;

const rejected = (fingerprint: string | null) =>
  Object.assign(new Error(`The server’s identity (${fingerprint}) was not accepted, so nothing was sent to it.`), {
    code: HOST_KEY_REJECTED,
    fingerprint,
  });

/** Connects and signs in. It rejects once, with the first thing that went wrong, and leaves no connection behind then. */
export function openSession({ host, port, username }: Address, options: Opening): Promise<SshSession> {
  const { auth = {}, verifyHostKey, serverHostKeys = [], readyTimeout = PATIENCE_MS, signal } = options;
  return new Promise((resolve, reject) => {
    const client = new ssh2.Client();
    const ways = createWaysIn(username, auth);
    const signInPatience = auth.keys?.some(({ inAgent }) => inAgent) ? AGENT_PATIENCE_MS : readyTimeout;
    let fingerprint: string | null = null;
    let refused = false;
    let open = true;
    let timer: NodeJS.Timeout | undefined;

    function wait(patience: number) {
      clearTimeout(timer);
      timer = setTimeout(() => {
        fail(Object.assign(new Error("Timed out while waiting for handshake"), { level: "client-timeout" }));
      }, patience);
    }
    function settle() {
      open = false;
      clearTimeout(timer);
      signal?.removeEventListener("abort", stopped);
    }
    function fail(error: unknown) {
      if (!open) return;
      settle();
      reject(refused ? rejected(fingerprint) : error);
      // An open connection would wait for the server to close it as well.
      client.destroy();
    }
    const stopped = () => fail(new Error("Stopped before the connection was made."));

    async function isAccepted(key: Buffer) {
      fingerprint = hostKeyFingerprint(key);
      try {
        return (await verifyHostKey(fingerprint, hostKeyType(key))) === true;
      } catch {
        return false;
      }
    }

    client.on("error", (error) => {
      const { level, message } = error as Error & { level?: string };
      // One key could not be used: the next one follows.
      if (level === "agent") return;
      const isEnd = level === "client-authentication" || /too many authentication failures/i.test(message);
      fail(isEnd ? new SignInRefused(ways.progress) : error);
    });
    client.on("close", () => fail(new Error("The server closed the connection before anybody was signed in.")));
    client.on("change password", () => {
      fail(new Error("The server wants a new password first. Sign in with ssh in a terminal once and set it there."));
    });
    client.on("ready", () => {
      settle();
      // A keystroke or a short command doesn't wait for more to send.
      client.setNoDelay(true);
      resolve(new SshSession(client, fingerprint, ways.progress.passwordSent ? null : ways.progress.accepted));
    });

    if (signal?.aborted) return stopped();
    signal?.addEventListener("abort", stopped, { once: true });
    wait(readyTimeout);
    const kinds = serverHostKeys.filter((kind) => KEY_KINDS.has(kind)) as ServerHostKeyAlgorithm[];
    if (serverHostKeys.length && !kinds.length) return fail(new Error("no matching host key"));
    try {
      client.connect({
        host,
        port,
        username,
        readyTimeout: 0,
        keepaliveInterval: KEEPALIVE_MS,
        keepaliveCountMax: MOST_KEEPALIVES,
        ...(kinds.length > 0 && { algorithms: { serverHostKey: kinds } }),
        hostVerifier: (key: Buffer, verify: (accepted: boolean) => void) => {
          void isAccepted(key).then((accepted) => {
            refused = !accepted;
            if (accepted && open) wait(signInPatience);
            verify(accepted);
          });
        },
        authHandler: ((left: string[] | null, partial: boolean) => ways.next(left, partial)) as never,
      });
    } catch (error) {
      fail(error);
    }
  });
}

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
  readonly #closeListeners = new Set<() => void>();

  constructor(client: ssh2.Client, fingerprint: string | null, key: OfferedKey | null) {
    this.client = client;
    this.fingerprint = fingerprint;
    this.key = key;
    // A fault shows at the call that was waiting, and the connection's close comes after it.
    client.on("error", () => {});
    client.on("close", () => {
      if (this.closed) return;
      this.closed = true;
      for (const listener of this.#closeListeners) listener();
    });
  }

  /** Gives the function that removes the listener again. */
  onClose(listener: () => void): () => void {
    this.#closeListeners.add(listener);
    return () => void this.#closeListeners.delete(listener);
  }

  close() {
    if (!this.closed) this.client.end();
  }

  /**
   * Runs a command in the account's own shell. A limit or a stop ends the wait and asks the server to end the command; not every
   * server does, and none says when it has ended. It rejects when no command was started.
   */
  exec(command: string, options: RunOptions = {}): Promise<RunResult> {
    const { cwd, timeoutMs = COMMAND_LIMIT_MS, maxBytes = MOST_OUTPUT, onData, input, signal } = options;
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
            const take = (stream: "stdout" | "stderr", keeper: typeof stdout) => (chunk: Buffer) => {
              if (!open) return;
              onData?.(stream, chunk);
              if (!keeper.keep(chunk)) ended.truncated = true;
            };
            channel.on("data", take("stdout", stdout));
            channel.stderr.on("data", take("stderr", stderr));
            channel.on("close", (code: unknown, exitSignal: unknown) => {
              if (typeof code === "number" || typeof exitSignal === "string") return finish(code, exitSignal);
              // With its connection a channel closes without a word, a moment before that is known to be gone.
              setImmediate(() => {
                ended.lost = this.closed;
                finish();
              });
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
