import { afterAll } from "vitest";

const ends: (() => unknown)[] = [];
/** Ends something with the file of tests that began it; what began last ends first. */
export const atEnd = (end: () => unknown) => void ends.push(end);
afterAll(async () => {
  while (ends.length) await ends.pop()!();
}, 60_000);
