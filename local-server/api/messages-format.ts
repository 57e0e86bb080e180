/*
 * Translates the messages format to chat completions and back. `chatRequestOf` converts a request,
 * with `chatMessagesOf` and `partOf` handling its messages and their blocks. Answers return
 * through `messageOf` when complete, or through `messageStream` as server-sent events when they
 * arrive in chunks. Both share the mapping of stop reasons and token usage, so the two kinds of
 * answer agree.
 */
import { isRecord } from "../../app/common/is-record.ts";
import { type Chunk, isOther } from "../models/model-stream.ts";
import { ApiFailure, failureRecord } from "./api-failure.ts";
import type { Completion, Head } from "./openai-format.ts";

type Fields = Record<string, unknown>;
const STOP_REASONS: Record<string, string> = { length: "max_tokens", tool_calls: "tool_use" };
/**
 * A missing or unlisted reason becomes "end_turn".
 */
const stopReason = (finish = "stop") => STOP_REASONS[finish] ?? "end_turn";
const usageOf = ({ prompt_tokens: input_tokens = 0, completion_tokens: output_tokens = 0 }: Chunk["usage"] = {}) => ({
  input_tokens,
  output_tokens,
  cache_creation_input_tokens: 0,
  cache_read_input_tokens: 0,
});

/**
 * Lets callers treat both forms of content alike: a string becomes one text block, and anything
 * that is neither a string nor an array gives no blocks.
 */
const blocksOf = (content: unknown): Fields[] =>
  typeof content === "string" ? [{ type: "text", text: content }] : Array.isArray(content) ? content.filter(isRecord) : [];
const textOf = (content: unknown) =>
  blocksOf(content)
    .flatMap(({ type, text }) => (type === "text" ? [String(text)] : []))
    .join("\n\n");

/** The URL of an image or document. Inline content becomes a `data:` URL. */
function addressOf(source: unknown): string {
  const { type, url, media_type, data } = isRecord(source) ? source : {};
  if (type === "url") return String(url);
  if (type === "base64") return `data:${media_type};base64,${data}`;
  throw new ApiFailure(400, "An image or a document needs a source of the type “base64” or “url”.");
}
function partOf({ type, text, source, title }: Fields): Fields[] {
  if (type === "text") return [{ type, text }];
  if (type === "image") return [{ type: "image_url", image_url: { url: addressOf(source) } }];
  // Blocks of other types are dropped without an error.
  if (type !== "document") return [];
  // Plain text needs no file: it is passed on as a text part, and its title is dropped.
  if (isRecord(source) && source.type === "text") return [{ type: "text", text: source.data }];
  return [{ type: "file", file: { filename: String(title ?? "document.pdf"), file_data: addressOf(source) } }];
}

/** Converts one message to chat completion messages. Tool results become separate messages. */
function chatMessagesOf(message: unknown): Fields[] {
  const { role, content } = isRecord(message) ? message : {};
  const blocks = blocksOf(content);
  if (role === "assistant") {
    const calls = blocks
      .filter(({ type }) => type === "tool_use")
      .map(({ id, name, input }) => ({ id, type: "function", function: { name, arguments: JSON.stringify(input ?? {}) } }));
    // An assistant message that only calls tools has `content: null`. Without calls, spreading 0
    // adds no `tool_calls` field.
    return [{ role, content: textOf(content) || null, ...(calls.length && { tool_calls: calls }) }];
  }
  if (role !== "user") throw new ApiFailure(400, "A message’s role is “user” or “assistant”.");
  const results = blocks.filter(({ type }) => type === "tool_result");
  // Tool messages can only contain text. Images in results go into the user message that follows.
  const pictures = results.flatMap((result) => blocksOf(result.content).filter(({ type }) => type !== "text"));
  const said = [...pictures, ...blocks.filter(({ type }) => type !== "tool_result")].flatMap(partOf);
  // Tool results go first, because chat completions expect them right after the assistant message
  // with the calls. A user message with a result of text and a picture, followed by a question,
  // becomes a tool message with the text and a user message with the picture and the question.
  return [
    ...results.map((result) => ({ role: "tool", tool_call_id: result.tool_use_id, content: textOf(result.content) })),
    ...(said.length ? [{ role, content: said }] : []),
  ];
}

const CHOICES: Record<string, string> = { auto: "auto", any: "required", none: "none" };

/** Converts a request to the chat completion format. Drops options that only one provider supports. */
export function chatRequestOf(body: Fields): Fields {
  const { max_tokens, messages, system, stream, stop_sequences: stop, tool_choice, thinking } = body;
  // `Number.isInteger` doesn't convert, so the string "100" is refused too.
  if (!Number.isInteger(max_tokens) || Number(max_tokens) < 1)
    throw new ApiFailure(400, "“max_tokens” needs a positive whole number.");
  const instructions = textOf(system);
  const tools = (Array.isArray(body.tools) ? body.tools.filter(isRecord) : [])
    // Drop tools without a schema: only their provider can run them.
    .filter(({ input_schema }) => isRecord(input_schema))
    .map(({ name, description, input_schema: parameters }) => ({
      type: "function",
      function: { name, description, parameters },
    }));
  const choice = isRecord(tool_choice) ? tool_choice : {};
  const spoken = (Array.isArray(messages) ? messages : []).flatMap(chatMessagesOf);
  // Tool choices are sent only along with tools. A missing or unknown choice type leaves
  // `tool_choice` undefined.
  const given = {
    stream,
    max_tokens,
    stop,
    temperature: body.temperature,
    top_p: body.top_p,
    top_k: body.top_k,
    ...(isRecord(thinking) && thinking.budget_tokens ? { reasoning: { max_tokens: thinking.budget_tokens } } : {}),
    ...(tools.length && {
      tools,
      tool_choice: choice.type === "tool" ? { type: "function", function: { name: choice.name } } : CHOICES[String(choice.type)],
      parallel_tool_calls: choice.disable_parallel_tool_use === true ? false : undefined,
    }),
  };
  // Without any messages the list stays empty, even if there are instructions, so a system message
  // is never sent alone.
  return { ...given, messages: spoken.length && instructions ? [{ role: "system", content: instructions }, ...spoken] : spoken };
}

export function messageOf({ id, model }: Head, { choices, usage }: Completion) {
  const { message, finish_reason } = choices[0]!;
  const text = message.content ? [{ type: "text", text: message.content }] : [];
  const calls = (message.tool_calls ?? []).map((call) => {
    return { type: "tool_use", id: call.id, name: call.function.name, input: inputOf(call.function.arguments) };
  });
  const content = [...text, ...calls];
  const stop_reason = stopReason(finish_reason);
  return { id, type: "message", role: "assistant", model, content, stop_reason, stop_sequence: null, usage: usageOf(usage) };
}
function inputOf(json: string): unknown {
  try {
    // Empty arguments count as a call without input, `{}`.
    return JSON.parse(json || "{}");
  } catch {
    throw new ApiFailure(502, "The model called a tool in a way that could not be read. Try again.");
  }
}

export async function* messageStream({ id, model }: Head, chunks: AsyncIterable<Chunk>): AsyncGenerator<string> {
  const event = (type: string, fields: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
  const begun = { id, type: "message", role: "assistant", model, content: [], stop_reason: null, stop_sequence: null };
  // Token counts aren't known yet, so the first event reports zeros. The totals follow in
  // `message_delta`.
  yield event("message_start", { message: { ...begun, usage: usageOf() } });
  /**
   * Open content blocks: one per tool call, and "text" for the text. They stay open until the end, because the pieces of parallel calls may
   * alternate.
   */
  const open = new Map<number | "text", { index: number; id?: string }>();
  let blocks = 0;
  // Starting a block under a key already in use replaces its entry, so later pieces go to the new
  // block. Block indexes come from the counter, not from the provider's index: text followed by a
  // call with index 0 gives blocks 0 and 1.
  const start = (key: number | "text", content_block: object, id?: string) => {
    const index = blocks++;
    open.set(key, { index, id });
    return event("content_block_start", { index, content_block });
  };
  const more = (key: number | "text", delta: object) => event("content_block_delta", { index: open.get(key)!.index, delta });
  let finish: string | undefined;
  let total: Chunk["usage"];
  for await (const { error, choices, usage } of chunks) {
    // Keeps the last usage received, since a later chunk may come without one.
    total = usage ?? total;
    if (error) {
      const { type: _, ...failure } = failureRecord(
        "anthropic",
        502,
        error.message ?? "The model stopped with an error. Try again.",
      );
      // Ends the stream at once: open blocks get no stop event, and no `message_stop` follows.
      return yield event("error", failure);
    }
    const { delta: { content, tool_calls } = {}, finish_reason } = choices?.[0] ?? {};
    finish = finish_reason ?? finish;
    if (content) {
      if (!open.has("text")) yield start("text", { type: "text", text: "" });
      yield more("text", { type: "text_delta", text: content });
    }
    for (const { index = 0, id: call, function: called } of tool_calls ?? []) {
      // The index alone doesn't identify a call, as some providers repeat it. A different id under
      // the same index therefore opens a new block.
      if (!open.has(index) || isOther(open.get(index)!.id, call))
        yield start(index, { type: "tool_use", id: call, name: called?.name, input: {} }, call);
      if (called?.arguments) yield more(index, { type: "input_json_delta", partial_json: called.arguments });
    }
  }
  // Counts up to `blocks` instead of going through `open`, which no longer holds blocks whose key
  // was reused.
  for (let index = 0; index < blocks; index++) yield event("content_block_stop", { index });
  yield event("message_delta", { delta: { stop_reason: stopReason(finish), stop_sequence: null }, usage: usageOf(total) });
  yield event("message_stop", {});
}
