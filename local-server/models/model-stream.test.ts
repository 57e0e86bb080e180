/*
 * Feeds handwritten event streams to `askModel` through a fake `Ai` whose `complete` returns them
 * with status 200. No listener is passed, so there is no `busy` callback and each stream is read
 * in a single attempt.
 */
import { PassThrough, Readable } from "node:stream";
import { expect, test } from "vitest";
import type { Ai } from "./ai.ts";
import { askModel } from "./model-stream.ts";

const ask = (answer: Readable) => {
  const ai = { complete: async () => Object.assign(answer, { statusCode: 200, headers: {} }) } as unknown as Ai;
  return askModel(ai, "ada", {}, new AbortController().signal);
};
const said = (content: string, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({ choices: [{ delta: { content }, finish_reason }] })}\n\n`;

test("an error inside a stream is reported as such, though leaving the stream aborts it", async () => {
  const answer = new PassThrough();
  // `TOO_LONG` matches this text, so `readAnswer` throws `TooLong`. As a `PublicError`, it passes
  // through `askOnce` instead of becoming `ProviderBusy`.
  answer.write('data: {"error":{"message":"maximum context length is 10 tokens"}}\n\n');
  await expect(ask(answer)).rejects.toThrow("more than the model can read");
});

test("an endless answer is stopped, and a truncated one is marked", async () => {
  async function* endless(piece: string) {
    for (;;) yield piece;
  }
  // The first piece adds 10,000 characters of content, so the 101st exceeds `LONGEST_ANSWER`. The
  // second has 220,000 characters and no line break, so the unfinished line exceeds `MAX_LINE` at
  // the 46th piece.
  for (const piece of [said("and so on ".repeat(1_000)), "a line without an end ".repeat(10_000)])
    await expect(ask(Readable.from(endless(piece)))).rejects.toThrow("didn’t stop writing");
  expect(await ask(Readable.from([said("Half a"), said("", "length")]))).toMatchObject({ said: "Half a", isCutOff: true });
});

test("parallel tool calls stay separate if a provider gives them the same index or sends them in pieces", async () => {
  const step = (id: string, name: string | undefined, text: string, index?: number) => {
    const call = { index, id: id || undefined, function: { name, arguments: text } };
    return `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}\n\n`;
  };
  // The piece without an id continues call “a”. The id “b” differs from the open call's at index
  // 0, so it starts a new one.
  const answer = [step("a", "readFile", '{"one"', 0), step("", undefined, ":1}", 0), step("b", "readFile", '{"two":2}', 0)];
  const none = 'data: {"choices":[{"delta":{"tool_calls":null}}]}\n\n';
  // Call “c” has no index and falls back to 0, where its new id separates it from “b”.
  const { requests } = await ask(Readable.from([none, ...answer, step("c", "writeFile", "{}")]));
  expect(requests.map((request) => request.arguments)).toEqual(['{"one":1}', '{"two":2}', "{}"]);
});
