/** Opens an SSH connection and signs in. Credentials are sent only after the host key was accepted. */
import ssh2, { type AnyAuthMethod, type ParsedKey, type ServerHostKeyAlgorithm } from "ssh2";
import type { ServerRecord } from "../server-profile.ts";
import { hostKeyFingerprint, hostKeyType } from "./host-keys.ts";
import type { OfferedKey } from "./offered-key.ts";
import { HOST_KEY_REJECTED } from "./ssh-errors.ts";
import { SshSession } from "./ssh-session.ts";

const PATIENCE_MS = 20_000;
/** Timeout in ms if an SSH agent is used: it may ask the person to confirm each use of a key. */
const AGENT_PATIENCE_MS = 120_000;
const KEEPALIVE_MS = 15_000;
const MAX_KEEPALIVES = 4;
/** Host key algorithms that the `ssh2` library supports. */
const KEY_KINDS = new Set<string>([
  ...(["ssh-ed25519", "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp521"] as const),
  ...(["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa", "ssh-dss"] as const),
] satisfies ServerHostKeyAlgorithm[]);

export type SignIn = { keys?: OfferedKey[]; password?: string };

/** The server rejected all offered keys and passwords. */
export class SignInRefused extends Error {
  readonly level = "client-authentication";
  /** A locked key that the server would accept. */
  readonly wanted: OfferedKey | null;
  /** A key that the server accepted, but which wasn't enough to sign in. */
  readonly accepted: OfferedKey | null;
  /** Whether the password was sent. Some servers accept one only after a key, or never. */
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

/** Chooses the next authentication method: the password as soon as the server allows it, otherwise the next key. */
function createAuthMethods(username: string, { keys = [], password }: SignIn) {
  const waiting = [...keys];
  const passwordWays = password === undefined ? [] : (["password", "keyboard-interactive"] as const).slice();
  let begun = false;
  let allowed: string[] | null = null;
  let last: OfferedKey | null = null;
  const progress = { wanted: null as OfferedKey | null, accepted: null as OfferedKey | null, passwordSent: false };

  function passwordWay(): AnyAuthMethod | null {
    if (password === undefined) return null;
    // After a key from an agent was accepted, the library doesn't report the allowed methods, so try all.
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
  /** Must return exactly `true` to accept the host key. */
  verifyHostKey: (fingerprint: string, keyType: string | null) => unknown;
  /** Host key algorithms to accept. Empty: the library's defaults. */
  serverHostKeys?: string[];
  /** Timeout in ms for the host key, and for each response during the sign-in. */
  readyTimeout?: number;
  signal?: AbortSignal;
};
type Address = Pick<ServerRecord, "host" | "port" | "username">;

const rejected = (fingerprint: string | null) =>
  Object.assign(new Error(`The server’s identity (${fingerprint}) was not accepted, so nothing was sent to it.`), {
    code: HOST_KEY_REJECTED,
    fingerprint,
  });

/** Opens a connection and signs in. If it rejects, the connection is closed. */
export function openSession({ host, port, username }: Address, options: Opening): Promise<SshSession> {
  const { auth = {}, verifyHostKey, serverHostKeys = [], readyTimeout = PATIENCE_MS, signal } = options;
  return new Promise((resolve, reject) => {
    const client = new ssh2.Client();
    const ways = createAuthMethods(username, auth);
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
      // `end` would wait for the server to close the connection.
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
      // This key failed. The library continues with the next one.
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
      // Disables Nagle's algorithm, which would delay key presses and short commands.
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
        keepaliveCountMax: MAX_KEEPALIVES,
        ...(kinds.length > 0 && { algorithms: { serverHostKey: kinds } }),
        hostVerifier: (key: Buffer, verify: (accepted: boolean) => void) => {
          void isAccepted(key).then((accepted) => {
            refused = !accepted;
            if (accepted && open) wait(signInPatience);
            verify(accepted);
          });
        },
        authHandler: ((left: string[] | null, partial: boolean) => {
          // Each response is a sign of life. Many servers delay the response to a wrong password.
          if (open) wait(signInPatience);
          return ways.next(left, partial);
        }) as never,
      });
    } catch (error) {
      fail(error);
    }
  });
}
