/** Rate limit by key. `take` returns false after `most` attempts within `minutes`. */
export function createRateLimit({ most, minutes }: { most: number; minutes: number }) {
  const counts = countsFor(minutes);
  return { take: (key: string): boolean => ++counts.of(key).tries <= most };
}

/**
 * Rate limit against password guessing, without lockout: after `free` attempts per key, each attempt is queued and delayed by `pause` ms.
 * `turn` returns false only if 30 attempts are already queued.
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
