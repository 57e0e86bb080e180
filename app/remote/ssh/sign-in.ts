/** Signs in to a server: checks the host key, then tries keys one by one, and a password last. */
import { basename } from "node:path";
import { callStopped } from "../../tools/call-context.ts";
import type { HostStore } from "../hosts.ts";
import { type FileKey, readKeyFile, unlockKey } from "../keys/key-files.ts";
import { isSavedKeyName } from "../keys/saved-keys.ts";
import { type ServerRecord, serverLabel, usesPassword } from "../server-profile.ts";
import {
  type CandidateKey,
  describeAgent,
  findKeyCandidates,
  isLocked,
  type KeyCandidates,
  noKeyText,
  type SavedKeys,
} from "./key-candidates.ts";
import type { OfferedKey } from "./offered-key.ts";
import { SignInRefused } from "./open-session.ts";
import { createIdentityCheck } from "./server-identity.ts";
import { ConnectionError, describeSshError, isRetryableSshError } from "./ssh-errors.ts";
import type { SshSession } from "./ssh-session.ts";

/** Maximum number of keys per connection: by default, servers disconnect at the sixth failed attempt. */
const KEYS_AT_ONCE = 5;
/**
 * Maximum number of rejected connections. After a third, servers with brute-force protection block this computer for a while, even with the
 * right password.
 */
const MAX_REFUSALS = 2;
const MAX_PASSPHRASES = 3;
/** Time in ms for which a declined prompt isn't shown again for the agent. */
const DECLINE_MS = 60_000;
const GONE = "That server is no longer in the list.";

export type SignInOptions = {
  store: Pick<HostStore, "get" | "pinHostKey" | "upsert">;
  /** Asks the person to confirm the host key, until the signal aborts. Must return exactly `true` to accept it. */
  confirmNewHostKey: (server: ServerRecord, fingerprint: string, signal: AbortSignal) => unknown;
  /** Returns the saved password, or asks the person. */
  getPassword: (server: ServerRecord, about: { reason: string }) => Promise<string | null>;
  forgetPassword: (server: ServerRecord) => void;
  getPassphrase: (server: ServerRecord, about: { keyPath: string; label: string; retry: boolean }) => Promise<string | null>;
  forgetPassphrase: (keyPath: string) => void;
  hasSavedPassword: (server: ServerRecord) => boolean;
  savedKeys: (server: ServerRecord) => SavedKeys;
  /** Records which server a saved key belongs to. */
  rememberKey: (keyPath: string, server: ServerRecord) => void;
};

type Connecting = {
  id: string;
  /** The person requested the connection, so all prompts are shown. */
  user: boolean;
  /** Aborts when the server is changed or removed. */
  signal: AbortSignal;
};

export function createSignIn(options: SignInOptions) {
  const { store } = options;
  /** Passwords and passphrases used since the start, in memory only. They are masked in all text for a model. */
  const passwords = new Map<string, string>();
  const passphrases = new Map<string, string[]>();
  const declined = new Map<string, number>();

  /** Shows a prompt. Returns undefined without showing it if the person declined it a moment ago and didn't request this connection. */
  async function ask(question: string, user: boolean, put: () => Promise<string | null>): Promise<string | null | undefined> {
    if (!user && Date.now() - (declined.get(question) ?? -DECLINE_MS) < DECLINE_MS) return undefined;
    const answer = (await put()) || null;
    if (answer === null && !callStopped()) declined.set(question, Date.now());
    return answer;
  }

  async function connect({ id, user, signal }: Connecting): Promise<SshSession> {
    /** Returns the current server record: the person may have changed it while a prompt was open. */
    function current(): ServerRecord {
      if (signal.aborted) throw new ConnectionError("The server was changed or removed while connecting. Try again.");
      const server = store.get(id);
      if (!server) throw new ConnectionError(GONE);
      return server;
    }
    const identity = createIdentityCheck({ ...options, id, current, signal });

    /** Converts a sign-in error to a `ConnectionError` with a sentence for the person. */
    function failed(error: unknown, { notes = [] as string[], password = false, keyFile = "" } = {}): ConnectionError {
      const server = current();
      if (error instanceof ConnectionError) return error;
      const changed = identity.change();
      if (changed) return changed;
      const refused = error instanceof SignInRefused;
      if (refused && password) options.forgetPassword(server);
      const onlyKey = refused && !password && keyFile !== "" && !notes.some((note) => note.includes("passphrase"));
      const signIn = password ? "password" : onlyKey ? "key" : "auto";
      const about = {
        server: serverLabel(server),
        pinned: true,
        ...(onlyKey && { keyFile }),
      };
      const tried = refused && !password && !onlyKey && notes.length ? ` What was tried: ${notes.join("; ")}.` : "";
      return new ConnectionError(describeSshError(error, signIn, about) + tried, {
        retryable: isRetryableSshError(error),
        keyRefused: onlyKey,
        cause: error,
      });
    }

    async function unlock(key: FileKey, notes: string[]): Promise<FileKey | null> {
      await identity.checkBeforeAsking();
      const { path: keyPath, label } = key;
      for (let attempt = 1; attempt <= MAX_PASSPHRASES; attempt++) {
        const retry = attempt > 1;
        const put = () => options.getPassphrase(current(), { keyPath, label, retry });
        const passphrase = await ask(`passphrase:${keyPath}`, user || retry, put);
        current();
        if (!passphrase) {
          const why =
            passphrase === undefined
              ? "needs a passphrase, which you declined a moment ago"
              : "protected by a passphrase, and none was given";
          notes.push(`${label}: ${why}`);
          return null;
        }
        const unlocked = unlockKey(key, passphrase);
        if (unlocked) {
          passphrases.set(id, [...(passphrases.get(id) ?? []), passphrase]);
          return unlocked;
        }
        options.forgetPassphrase(keyPath);
      }
      notes.push(`${label}: the passphrase was not correct`);
      return null;
    }

    type Tried = { session: SshSession } | { session: null; refusal: SignInRefused; accepted: OfferedKey | null };

    /** Offers keys, several per connection, until one signs in. A locked key is unlocked only if the server would accept it. */
    async function offerKeys(keys: CandidateKey[], notes: string[]): Promise<Tried> {
      const waiting = [...keys];
      let refusal = new SignInRefused({ wanted: null, accepted: null, passwordSent: false });
      for (let refusals = 0; waiting.length && refusals < MAX_REFUSALS; ) {
        const first = waiting[0] as CandidateKey;
        // Unlock the key first if its public key is unknown, or if it is the only key, whose passphrase is needed in any case.
        if (isLocked(first) && (!first.publicKey || keys.length === 1)) {
          waiting.shift();
          const unlocked = await unlock(first, notes);
          if (unlocked) waiting.unshift(unlocked);
          continue;
        }
        const unknown = waiting.findIndex(({ publicKey }) => !publicKey);
        const group = waiting.splice(0, Math.min(KEYS_AT_ONCE, unknown < 0 ? KEYS_AT_ONCE : unknown)) as OfferedKey[];
        try {
          return { session: await identity.open({ keys: group }) };
        } catch (error) {
          if (!(error instanceof SignInRefused)) throw error;
          refusal = error;
        }
        refusals++;
        const { wanted, accepted } = refusal;
        if (accepted) return { session: null, refusal, accepted };
        const stopped = wanted ? group.indexOf(wanted) : group.length;
        for (const { inAgent, label } of group.slice(0, stopped)) {
          const note = inAgent ? "SSH agent: refused" : `${label}: refused by the server`;
          if (!notes.includes(note)) notes.push(note);
        }
        waiting.unshift(...group.slice(stopped + 1));
        const unlocked = wanted && (await unlock(wanted as FileKey, notes));
        if (unlocked) {
          waiting.unshift(unlocked);
          // The server would accept this key, so it gets one more attempt.
          refusals = Math.min(refusals, MAX_REFUSALS - 1);
        }
      }
      return { session: null, refusal, accepted: null };
    }

    /** Signs in with a password, and with keys if the server requires both. */
    async function enterWithPassword(reason: string, unanswered: string, keys: OfferedKey[] | null): Promise<SshSession> {
      if (!options.hasSavedPassword(current())) await identity.checkBeforeAsking();
      const password = await ask(`password:${id}`, user, () => options.getPassword(current(), { reason }));
      current();
      if (!password) throw new ConnectionError(unanswered);
      passwords.set(id, password);
      try {
        return await identity.open({ password, keys: keys ?? [] }).catch(async (error: unknown) => {
          const wantsKeyFirst = error instanceof SignInRefused && !error.passwordSent && !keys;
          if (!wantsKeyFirst) throw error;
          const ways = await findKeyCandidates(current(), options.savedKeys(current()));
          const usable = ways.keys.filter((key): key is OfferedKey => !isLocked(key)).slice(0, KEYS_AT_ONCE);
          return identity.open({ password, keys: usable });
        });
      } catch (error) {
        throw failed(error, { password: true });
      }
    }

    async function enter(): Promise<SshSession> {
      const server = current();
      const { auth } = server;
      const keyPath = auth.type === "key" || auth.type === "password" ? auth.keyPath : undefined;
      const plain = "This server is set to sign in with a password.";
      const nothingSent = "A password is needed to sign in to this server, and none was given, so nothing was sent to it.";
      const isPassword = auth.type === "password" && !keyPath;
      if (isPassword && options.hasSavedPassword(server)) return enterWithPassword(plain, nothingSent, null);

      let ways: KeyCandidates = { keys: [], agent: null, notes: [] };
      if (keyPath) {
        const key = readKeyFile(keyPath);
        if ("error" in key) throw new ConnectionError(key.error);
        ways.keys = [key];
      } else {
        const saved = options.savedKeys(server);
        ways = await findKeyCandidates(server, saved);
        current();
        const isOwn = (key: CandidateKey) => !isLocked(key) || saved.matched.includes(key.path);
        if (isPassword) ways.keys = ways.keys.filter(isOwn);
      }
      const { keys, notes, agent } = ways;
      if (isPassword && !keys.length) return enterWithPassword(plain, nothingSent, []);
      if (auth.type === "agent" && !keys.length) throw new ConnectionError(noKeyText(agent));

      let tried: Tried;
      try {
        tried = await offerKeys(keys, notes);
      } catch (error) {
        throw failed(error, { notes });
      }
      if (tried.session) return tried.session;
      const { refusal, accepted } = tried;
      if (!accepted && !usesPassword(server)) throw failed(refusal, { notes, keyFile: keyPath && basename(keyPath) });
      const note = describeAgent(agent);
      const at = notes.indexOf("SSH agent: refused");
      if (at < 0) notes.unshift(note);
      else notes[at] = note;
      const reason = accepted
        ? `The server accepted a key (${accepted.label}) and wants a password as well.`
        : `The server did not accept your SSH keys: ${notes.join("; ")}.`;
      return enterWithPassword(
        reason,
        `${reason} No password was given, so nothing more was sent to it.`,
        accepted ? [accepted] : [],
      );
    }

    /** After a sign-in with a key only, stores that key as the server's sign-in method. */
    function keepWayIn({ key }: SshSession) {
      if (!key) return;
      const { id: _id, hostKey: _pin, workspaces: _folders, ...server } = current();
      const path = "path" in key ? (key as FileKey).path : null;
      const saved = path && isSavedKeyName(basename(path)) ? path : null;
      const { type } = server.auth;
      if ((type === "password" && !server.auth.keyPath) || (type !== "key" && saved)) {
        store.upsert(id, { ...server, auth: path ? { type: "key", keyPath: path } : { type: "auto" } });
      }
      if (saved) options.rememberKey(saved, current());
    }

    try {
      await identity.confirm();
      const session = await enter();
      try {
        current();
        keepWayIn(session);
      } catch (error) {
        session.close();
        throw error;
      }
      return session;
    } catch (error) {
      // If the attempt was aborted, throw that error instead.
      if (signal.aborted) current();
      throw error;
    }
  }

  return {
    connect,
    /** Secrets to mask in all server output. A password that equals the user name isn't masked, since it reveals nothing. */
    secretsFor(id: string): string[] {
      const password = passwords.get(id);
      const isName = password === store.get(id)?.username;
      return [...(password && !isName ? [password] : []), ...(passphrases.get(id) ?? [])];
    },
    forgetSecrets(id: string) {
      passwords.delete(id);
      passphrases.delete(id);
    },
  };
}
