/*
 * Turns a provider's answer into OpenAI responses, either as one record or as a stream of `data:`
 * lines. Both copy only known fields and use the id, time and model in `head` rather than the
 * provider's.
 */
import type { Chunk } from "../models/model-stream.ts";
import { failureRecord } from "./api-failure.ts";

export type ToolCall = { id: string; type: "function"; function: { name: string; arguments: string } };
type Usage = { prompt_tokens?: number; completion_tokens?: number; total_tokens?: number };
export type Completion = {
  choices: { message: { content?: string | null; tool_calls?: ToolCall[] }; finish_reason?: string; logprobs?: unknown }[];
  usage?: Usage;
};
/** Id, time and model of a response. */
export type Head = { id: string; created: number; model: string };

/**
 * The default total uses the two values before it: 100 and 20 without a total give 120.
 */
const usageOf = ({ prompt_tokens = 0, completion_tokens = 0, total_tokens = prompt_tokens + completion_tokens }: Usage = {}) => ({
  prompt_tokens,
  completion_tokens,
  total_tokens,
});

/** A provider's response without provider-specific fields. */
export function completionOf(head: Head, { choices, usage }: Completion) {
  const { message, finish_reason = "stop", logprobs } = choices[0]!;
  const { content, tool_calls } = message;
  // Without text, the content is `null` if there are tool calls and an empty string if not.
  const said = {
    role: "assistant",
    content: content || (tool_calls?.length ? null : ""),
    ...(tool_calls?.length && { tool_calls }),
  };
  const choice = { index: 0, message: said, ...(logprobs ? { logprobs } : {}), finish_reason };
  return { ...head, object: "chat.completion", choices: [choice], usage: usageOf(usage) };
}

export async function* chatStream(head: Head, chunks: AsyncIterable<Chunk>, withUsage: boolean): AsyncGenerator<string> {
  const line = (record: object) => `data: ${JSON.stringify(record)}\n\n`;
  const chunk = (choices: object[], more = {}) => line({ ...head, object: "chat.completion.chunk", choices, ...more });
  let total: Usage = {};
  for await (const { error, choices, usage } of chunks) {
    // Usage may come in a chunk without choices, so it is kept before such chunks are skipped.
    total = usage ?? total;
    // An error ends the stream without `[DONE]`, so the client can tell that it isn't complete.
    if (error) return yield line(failureRecord("openai", 502, error.message ?? "The model stopped with an error. Try again."));
    if (!choices?.[0]) continue;
    const { delta: { role, content, tool_calls } = {}, finish_reason = null } = choices[0];
    yield chunk([{ index: 0, delta: { role, content, tool_calls }, finish_reason }]);
  }
  if (withUsage) yield chunk([], { usage: usageOf(total) });
  yield "data: [DONE]\n\n";
}
