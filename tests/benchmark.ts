import { expect } from "vitest";

type Comparison = {
  /** What is measured, and against what. */
  name: string;
  /** Milliseconds, or any other amount of which less is better. */
  ours: () => Promise<number>;
  bare: () => Promise<number>;
  /** How many times the bare amount ours may be. */
  limit: number;
  rounds?: number;
};

/**
 * Measures both in turns, since a time alone says little on a shared machine, and prints the middle ratio with the spread of
 * the middle half. The first round only warms up.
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
