import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import type { Ai } from "./ai.ts";
import { askModel } from "./model-stream.ts";

test("a refusal inside an answer is told as such, though leaving the answer breaks it off", async () => {
  const answer = Object.assign(new PassThrough(), { statusCode: 200, headers: {} });
  answer.write('data: {"error":{"message":"maximum context length is 10 tokens"}}\n\n');
  const ai = { complete: async () => answer } as unknown as Ai;
  await expect(askModel(ai, "ada", {}, new AbortController().signal)).rejects.toThrow("more than the model can read");
});
