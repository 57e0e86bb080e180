/** Counts tries by key; `take` is false once there were more than a person needs. */
export function createRateLimit({ most, minutes }: { most: number; minutes: number }) {
  const counts = countsFor(minutes);
  return { take: (key: string): boolean => ++counts.of(key).tries <= most };
}

/**
 * Slows guessing down without shutting anybody out: after the first tries for a key, each waits for its turn and a pause. `turn`
 * is false only when far more are waiting than one person could send.
 */
export function createThrottle({ free, minutes, pause }: { free: number; minutes: number; pause: number }) {
  const counts = countsFor(minutes);
  return {
    async turn(key: string): Promise<boolean> {
      const count = counts.of(key);
      if (++count.tries <= free) return true;
      if (count.waiting >= 30) return false;
      count.waiting++;
      count.line = count.line.then(() => new Promise((resolve) => setTimeout(resolve, pause)));
      await count.line;
      count.waiting--;
      return true;
    },
    forget: counts.forget,
  };
}

function countsFor(minutes: number) {
  const counts = new Map<string, { tries: number; until: number; waiting: number; line: Promise<void> }>();
  return {
    of(key: string) {
      for (const [old, { until }] of counts) {
        if (until > Date.now()) break;
        counts.delete(old);
      }
      const count = counts.get(key) ?? { tries: 0, until: Date.now() + minutes * 60_000, waiting: 0, line: Promise.resolve() };
      counts.set(key, count);
      return count;
    },
    forget: (key: string) => void counts.delete(key),
  };
}
