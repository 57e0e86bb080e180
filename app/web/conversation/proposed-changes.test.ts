/*
 * Checks two results for the same loaded messages: which changes are pending, and whether earlier
 * pending ones could be missing.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "../../../server-api/index.ts";
import { knowsAllProposed, proposedChanges } from "./proposed-changes.ts";

const entry = (sequence: number, content: object) =>
  ({ chatId: 0, sequence, timestamp: new Date(0), author: { type: "agent", id: "pro", name: "Pro" }, ...content }) as ChatMessage;
const changes = (sequence: number) => entry(sequence, { type: "changes", update: new Uint8Array([sequence]) });
const summary = (to: number) => ({ to, summary: "", proposedChanges: new Uint8Array([99]) });

// In the fourth row, the revert from 7 removes change 7 but tells nothing about entries before it,
// hence false. In the last row, the summary up to 7 counts as one change with sequence 7 - 1 = 6,
// placed before 7.
test.each([
  ["the whole chat", [changes(0), changes(1)], [], [0, 1], true],
  ["only its end", [changes(7)], [], [7], false],
  ["its end, with everything before it accepted", [changes(7), entry(8, { type: "merge", mergeThrough: 6 })], [], [7], true],
  ["its end, with a part before it discarded", [changes(7), entry(8, { type: "revert", revertFrom: 7 })], [], [], false],
  ["what follows a summary", [changes(7)], [summary(7)], [6, 7], true],
])("pending changes if the loaded messages are %s", (_what, messages, compactions, sequences, isAll) => {
  expect(proposedChanges(messages, compactions).map(({ sequence }) => sequence)).toEqual(sequences);
  expect(knowsAllProposed(messages, compactions)).toBe(isAll);
});
