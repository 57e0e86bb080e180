/** Whether this computer reaches the network, and what is carried on when it does again. */

const PROBE_TIMEOUT = 8_000;

type Collaborators = {
  /** What the operating system says. */
  systemOnline: () => boolean;
  /** The address that "online" is measured against. */
  probeUrl: string;
  /** The network is there; `again` when it was away until now. */
  onReached: (again: boolean) => Promise<void>;
  onOffline: () => void;
  onChange: () => void;
};

export function createNetworkWatch({ systemOnline, probeUrl, onReached, onOffline, onChange }: Collaborators) {
  let state = { online: true, checkedAt: 0 };
  let failures = 0;

  /** Any answer is a connection, whatever it says. */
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
      // One lost probe is no lost network.
      const online = reached || (connected && failures < 2);
      const before = state.online;
      state = { online, checkedAt: Date.now() };
      // What broke off may have been too short to be seen as an outage.
      if (reached) await onReached(!before);
      if (before && !online) onOffline();
      if (online !== before) onChange();
      return online;
    },
  };
}

export type NetworkWatch = ReturnType<typeof createNetworkWatch>;
