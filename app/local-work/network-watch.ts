/** Checks whether the network is reachable, and notifies when that changes. */

const PROBE_TIMEOUT = 8_000;

type Collaborators = {
  /** Network status of the operating system. */
  systemOnline: () => boolean;
  /** URL to request in each check. */
  probeUrl: string;
  /** Called after each successful check. `again`: the network was unreachable before. */
  onReached: (again: boolean) => Promise<void>;
  onOffline: () => void;
  onChange: () => void;
};

export function createNetworkWatch({ systemOnline, probeUrl, onReached, onOffline, onChange }: Collaborators) {
  let state = { online: true, checkedAt: 0 };
  let failures = 0;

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
      const connected = systemOnline();
      const reached = connected && (await probe());
      failures = reached ? 0 : failures + 1;
      // A single failed probe doesn't count as offline.
      const online = reached || (connected && failures < 2);
      const before = state.online;
      state = { online, checkedAt: Date.now() };
      // Called after every successful check: an outage may interrupt requests but be too short to be detected.
      if (reached) await onReached(!before);
      if (before && !online) onOffline();
      if (online !== before) onChange();
      return online;
    },
  };
}

export type NetworkWatch = ReturnType<typeof createNetworkWatch>;
