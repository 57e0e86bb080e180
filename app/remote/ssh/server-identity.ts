/**
 * Verifies a server's host key before anything is sent to the server and before the person is asked for a secret. Protects against
 * man-in-the-middle attacks.
 */

import type { HostStore } from "../hosts.ts";
import type { ServerRecord } from "../server-profile.ts";
import { hostKeyAlgorithms } from "./host-keys.ts";
import { knownHostKeys } from "./known-hosts.ts";
import { openSession, type SignIn } from "./open-session.ts";
import { ConnectionError, describeSshError, isRetryableSshError } from "./ssh-errors.ts";
import type { SshSession } from "./ssh-session.ts";

type Collaborators = {
  id: string;
  /** Returns the current server record. Throws if the server was changed or removed meanwhile. */
  current: () => ServerRecord;
  signal: AbortSignal;
  store: Pick<HostStore, "get" | "pinHostKey">;
  /** Asks the person to confirm the host key, until the signal aborts. Must return exactly `true` to accept it. */
  confirmNewHostKey: (server: ServerRecord, fingerprint: string, signal: AbortSignal) => unknown;
};

const MAYBE_INTERCEPTED = "otherwise someone may be intercepting the connection.";

/** Host key algorithms to request: of a server's several keys, the one that can be compared. */
function kindsFor({ hostKey, host, port }: ServerRecord): string[] {
  const types = hostKey?.keyType ? [hostKey.keyType] : knownHostKeys(host, port).map(({ type }) => type);
  return [...new Set(types.flatMap(hostKeyAlgorithms))];
}

/** Creates the check for one connection attempt. */
export function createIdentityCheck({ id, current, signal, store, confirmNewHostKey }: Collaborators) {
  let isItself = false;
  let changed: { expected: string; seen: string } | null = null;

  /** Whether the fingerprint is the pinned one. Reads the stored record again each time. */
  function isPinned(fingerprint: string): boolean {
    const expected = store.get(id)?.hostKey?.fingerprint;
    isItself = fingerprint === expected;
    if (!isItself) changed = { expected: expected ?? "(none)", seen: fingerprint };
    return isItself;
  }

  function change(): ConnectionError | null {
    if (!changed) return null;
    return new ConnectionError(
      `${current().name} presented a different identity than before (expected ${changed.expected}, got ${changed.seen}). ` +
        `Nothing was sent to it. If the server was really rebuilt, remove it from the list and add it again; ${MAYBE_INTERCEPTED}`,
    );
  }

  /** Reads the host key on a separate connection, which is closed before any sign-in. */
  async function read(): Promise<{ fingerprint: string; keyType: string | null }> {
    const server = current();
    const shown: { fingerprint: string; keyType: string | null }[] = [];
    const verifyHostKey = (fingerprint: string, keyType: string | null) => {
      shown.push({ fingerprint, keyType });
      return false;
    };
    const failure = await openSession(server, { verifyHostKey, serverHostKeys: kindsFor(server), signal }).then(
      (session) => session.close(),
      (error: unknown) => error,
    );
    const [seen] = shown;
    if (seen) return seen;
    current();
    if (!failure) throw new ConnectionError("The server did not show its identity.");
    const sentence = describeSshError(failure, undefined, { pinned: server.hostKey !== null });
    throw new ConnectionError(sentence, { retryable: isRetryableSshError(failure), cause: failure });
  }

  return {
    /** On first contact, accepts a host key from the person's `known_hosts`, otherwise asks the person to confirm it. */
    async confirm() {
      if (current().hostKey) return;
      const { fingerprint, keyType } = await read();
      const { hostKey, host, port, name } = current();
      if (hostKey) return;
      const known = knownHostKeys(host, port);
      if (known.length && !known.some((key) => key.fingerprint === fingerprint)) {
        throw new ConnectionError(
          `${name} presented a different identity (${fingerprint}) than the one your computer’s SSH has on record for it (~/.ssh/known_hosts). ` +
            `Nothing was sent to it. If the server was really rebuilt, remove its line from known_hosts; ${MAYBE_INTERCEPTED}`,
        );
      }
      const isRight = known.length > 0 || (await confirmNewHostKey(current(), fingerprint, signal)) === true;
      current();
      if (!isRight) {
        throw new ConnectionError(`The server’s identity (${fingerprint}) was not accepted, so nothing was sent to it.`);
      }
      store.pinHostKey(id, fingerprint, keyType);
      isItself = true;
    },

    /** Checks the host key before a password prompt: if the key has changed, the password couldn't be used anyway. */
    async checkBeforeAsking() {
      if (isItself || isPinned((await read()).fingerprint)) return;
      throw change();
    },

    /** Signs in, if the host key is the pinned one. */
    open(auth: SignIn): Promise<SshSession> {
      const server = current();
      return openSession(server, { auth, verifyHostKey: isPinned, serverHostKeys: kindsFor(server), signal });
    },

    /** Returns the error if the last attempt failed because of a changed host key, otherwise null. */
    change,
  };
}
