/*
 * Feeds `messageStream` pieces of two tool calls that share index 0 and rebuilds each block's
 * input from the events.
 */
import { expect, test } from "vitest";
import { messageStream } from "./messages-format.ts";

test("tool calls to which a provider gives the same index become separate blocks", async () => {
  async function* chunks() {
    // The second piece has no id and continues "a". The id "b" differs, so a second block starts.
    for (const [id, text] of [
      ["a", '{"one"'],
      [undefined, ":1}"],
      ["b", "{}"],
    ])
      yield { choices: [{ delta: { tool_calls: [{ index: 0, id, function: { name: "read", arguments: text } }] } }] };
  }
  const inputs: string[] = [];
  let stops = 0;
  for await (const event of messageStream({ id: "m", model: "velmo/pro" } as never, chunks())) {
    const { type, index, delta } = JSON.parse(event.split("data: ")[1]!);
    if (type === "content_block_delta") inputs[index] = (inputs[index] ?? "") + delta.partial_json;
    if (type === "content_block_stop") stops++;
  }
  expect([inputs, stops]).toEqual([['{"one":1}', "{}"], 2]);
});
