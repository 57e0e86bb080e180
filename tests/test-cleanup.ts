import { afterAll } from "vitest";

const ends: (() => unknown)[] = [];
/** Runs `end` after all tests of the file, in reverse order of registration. */
export const afterFile = (end: () => unknown) => void ends.push(end);
afterAll(async () => {
  while (ends.length) await ends.pop()!();
}, 60_000);
