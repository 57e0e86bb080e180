/** Checks whether the network is reachable, and notifies when that changes. */

/** Timeout in ms for a check. High, because a download may fill a slow line: a late response still proves a connection. */
const PROBE_TIMEOUT = 60_000;

type Collaborators = {
  /** Network status of the operating system. */
  systemOnline: () => boolean;
  /** URL to request in each check. */
  probeUrl: string;
  /** Called after each successful check. `again`: the network was unreachable before. */
  onReached: (again: boolean) => Promise<void>;
  onChange: () => void;
};

export function createNetworkWatch({ systemOnline, probeUrl, onReached, onChange }: Collaborators) {
  let state = { online: true, checkedAt: 0 };
  let failures = 0;
  let checks = 0;
  /** Number of the latest check that was successful. */
  let lastReached = 0;

  /** Any response proves a connection, also an error status. */
  const probe = () =>
    fetch(probeUrl, { method: "HEAD", redirect: "manual", signal: AbortSignal.timeout(PROBE_TIMEOUT) }).then(
      () => true,
      () => false,
    );

  return {
    state: () => state,
    online: () => state.online,
    async check(): Promise<boolean> {
      const number = ++checks;
      const connected = systemOnline();
      const reached = connected && (await probe());
      // A check that fails late says nothing after the success of a newer one.
      if (connected && !reached && number < lastReached) return state.online;
      if (reached) lastReached = Math.max(lastReached, number);
      failures = reached ? 0 : failures + 1;
      // A single failed probe doesn't count as offline.
      const online = reached || (connected && failures < 2);
      const before = state.online;
      state = { online, checkedAt: Date.now() };
      // Called after every successful check: an outage may interrupt requests but be too short to be detected.
      if (reached) await onReached(!before);
      if (online !== before) onChange();
      return online;
    },
  };
}

export type NetworkWatch = ReturnType<typeof createNetworkWatch>;
