/** How long, in ms, hosts are collected for one question. Most pages request everything that they need at their start. */
const COLLECTS_MS = 500;

type Collaborators = {
  isAllowed: (host: string) => boolean;
  /** Asks the person about all hosts at once, and stores the permission. */
  ask: (hosts: readonly string[]) => Promise<boolean>;
};

/** Asks the person about hosts that previewed pages connect to. Hosts that are requested while a question is open are in the next one. */
export function createHostQuestions({ isAllowed, ask }: Collaborators) {
  const open = new Map<string, Promise<boolean>>();
  const refused = new Set<string>();
  let next: { hosts: string[]; answer: Promise<boolean> } | null = null;
  let last: Promise<unknown> = Promise.resolve();

  async function askAbout(hosts: string[]): Promise<boolean> {
    await Promise.all([new Promise((resolve) => setTimeout(resolve, COLLECTS_MS)), last]);
    next = null;
    const mayReach = await ask(hosts).catch(() => false);
    for (const host of hosts) {
      open.delete(host);
      if (!mayReach) refused.add(host);
    }
    return mayReach;
  }

  return {
    /** Whether a page may connect to a host. Waits for the person's answer if the host is new. */
    async mayReach(host: string): Promise<boolean> {
      if (isAllowed(host)) return true;
      if (refused.has(host)) return false;
      const asked = open.get(host);
      if (asked) return asked;
      if (!next) {
        const hosts: string[] = [];
        next = { hosts, answer: askAbout(hosts) };
        last = next.answer;
      }
      next.hosts.push(host);
      open.set(host, next.answer);
      return next.answer;
    },
    /** Asks about refused hosts again when a page requests them. `host`: only about this one. */
    forgetRefusals: (host?: string) => void (host === undefined ? refused.clear() : refused.delete(host)),
  };
}

export type HostQuestions = ReturnType<typeof createHostQuestions>;
