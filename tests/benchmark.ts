import { expect } from "vitest";

type Comparison = {
  /** What is measured, and the baseline. */
  name: string;
  /** Returns milliseconds, or another quantity of which less is better. */
  ours: () => Promise<number>;
  bare: () => Promise<number>;
  /** The maximum ratio of `ours` to `bare`. */
  limit: number;
  rounds?: number;
};

/**
 * Measures both alternately, since absolute times vary on a shared machine. Prints the median ratio with its interquartile range. The first
 * round is a warm-up.
 */
export async function compare({ name, ours, bare, limit, rounds = 15 }: Comparison) {
  const ratios: number[] = [];
  for (let round = 0; round <= rounds; round++) {
    const base = await bare();
    const ratio = (await ours()) / base;
    if (round > 0) ratios.push(ratio);
  }
  ratios.sort((a, b) => a - b);
  const at = (share: number) => ratios[Math.round((ratios.length - 1) * share)]!;
  const words = [at(0.5), at(0.25), at(0.75)].map((ratio) => ratio.toFixed(2));
  console.log(`${name}: ${words[0]} times (${words[1]} to ${words[2]}), at most ${limit}`);
  expect(at(0.5), name).toBeLessThanOrEqual(limit);
}
