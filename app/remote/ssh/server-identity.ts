/** Makes sure that a server is the one that the person confirmed, before anything is sent to it and before anybody is asked for a secret. */

import type { HostStore } from "../hosts.ts";
import type { ServerRecord } from "../server-profile.ts";
import { hostKeyAlgorithms } from "./host-keys.ts";
import { knownHostKeys } from "./known-hosts.ts";
import { openSession, type SignIn } from "./open-session.ts";
import { ConnectionError, describeSshError, isRetryableSshError } from "./ssh-errors.ts";
import type { SshSession } from "./ssh-session.ts";

type Collaborators = {
  id: string;
  /** The server as it is now; fails when it was changed or removed meanwhile. */
  current: () => ServerRecord;
  signal: AbortSignal;
  store: Pick<HostStore, "get" | "pinHostKey">;
  /** Asks the person whether a server's identity is the right one; exactly true means yes. */
  confirmNewHostKey: (server: ServerRecord, fingerprint: string) => unknown;
};

const MAYBE_INTERCEPTED = "otherwise someone may be intercepting the connection.";

/** The kinds of key to ask for: of several that a server has, the one that can be compared. */
function kindsFor({ hostKey, host, port }: ServerRecord): string[] {
  const types = hostKey?.keyType ? [hostKey.keyType] : knownHostKeys(host, port).map(({ type }) => type);
  return [...new Set(types.flatMap(hostKeyAlgorithms))];
}

/** For one attempt to connect to one server. */
export function createIdentityCheck({ id, current, signal, store, confirmNewHostKey }: Collaborators) {
  let isItself = false;
  let changed: { expected: string; seen: string } | null = null;

  /** Nothing but the key that is on record at this moment will do. */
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

  /** Learns who the server is, on a connection of its own that carries nothing and waits for nobody. */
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
    /** At the first contact, the person's own `known_hosts` answers, or else the person. */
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
      const isRight = known.length > 0 || (await confirmNewHostKey(current(), fingerprint)) === true;
      current();
      if (!isRight) {
        throw new ConnectionError(`The server’s identity (${fingerprint}) was not accepted, so nothing was sent to it.`);
      }
      store.pinHostKey(id, fingerprint, keyType);
      isItself = true;
    },

    /** Nobody is asked for a secret that would then go nowhere. */
    async checkBeforeAsking() {
      if (isItself || isPinned((await read()).fingerprint)) return;
      throw change();
    },

    /** Signs in, if the server still is who it was. */
    open(auth: SignIn): Promise<SshSession> {
      const server = current();
      return openSession(server, { auth, verifyHostKey: isPinned, serverHostKeys: kindsFor(server), signal });
    },

    /** Why the last attempt failed, when it was for another identity. */
    change,
  };
}
