/** Code samples of the documentation. Each must run unchanged, with a key in `VELMO_API_KEY`. */
const QUESTION = "Suggest a name for my tea shop.";

/**
 * The doubled backslash comes out as one, which continues the shell command on the next line.
 * Double quotes let the shell fill in the key.
 */
export const listModels = (api: string) => `curl ${api}/models \\
  -H "Authorization: Bearer $VELMO_API_KEY"`;

/**
 * The body is JSON inside single quotes, so the shell leaves it alone. QUESTION is pasted in
 * unescaped and must therefore contain neither kind of quote.
 */
export const firstCall = (api: string) => `curl ${api}/chat/completions \\
  -H "Authorization: Bearer $VELMO_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '{
    "model": "velmo/pro",
    "messages": [{"role": "user", "content": "${QUESTION}"}]
  }'`;

/**
 * PowerShell continues a line with a backtick, escaped here because it would end the template. The
 * outer parentheses wait for the reply, so that `.data` can take the list out of it.
 */
export const listModelsOnWindows = (api: string) =>
  `(Invoke-RestMethod ${api}/models \`
  -Headers @{ Authorization = "Bearer $env:VELMO_API_KEY" }).data`;

/**
 * A single-quoted PowerShell string may span lines and keeps the JSON's double quotes as they are.
 */
export const firstCallOnWindows = (api: string) => `$question = '{
  "model": "velmo/pro",
  "messages": [{"role": "user", "content": "${QUESTION}"}]
}'
$reply = Invoke-RestMethod ${api}/chat/completions -Method Post \`
  -Headers @{ Authorization = "Bearer $env:VELMO_API_KEY" } \`
  -ContentType "application/json" -Body $question
$reply.choices[0].message.content`;

/**
 * The same question in the Messages format, which takes the key in `x-api-key` and requires
 * `max_tokens`.
 */
export const firstMessage = (api: string) => `curl ${api}/messages \\
  -H "x-api-key: $VELMO_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '{
    "model": "velmo/pro",
    "max_tokens": 300,
    "messages": [{"role": "user", "content": "${QUESTION}"}]
  }'`;

/**
 * The client adds `/chat/completions` to its base URL itself, so `api` must already include the
 * version path.
 */
export const openaiPython = (api: string) => `import os
from openai import OpenAI

client = OpenAI(
    base_url="${api}",
    api_key=os.environ["VELMO_API_KEY"],
)
reply = client.chat.completions.create(
    model="velmo/pro",
    messages=[{"role": "user", "content": "${QUESTION}"}],
)
print(reply.choices[0].message.content)
print(reply.usage.total_tokens, "tokens")`;

/**
 * Uses `await` at the top level, so it has to run as an ES module.
 */
export const openaiNode = (api: string) => `import OpenAI from "openai";

const client = new OpenAI({
  baseURL: "${api}",
  apiKey: process.env.VELMO_API_KEY,
});
const reply = await client.chat.completions.create({
  model: "velmo/pro",
  messages: [{ role: "user", content: "${QUESTION}" }],
});
console.log(reply.choices[0].message.content);
console.log(reply.usage.total_tokens, "tokens");`;

/**
 * Takes `base` rather than `api`: this client adds `/v1/messages` itself, so a base ending in
 * `/v1` would double the version.
 */
export const anthropicPython = (base: string) => `import os
from anthropic import Anthropic

client = Anthropic(
    base_url="${base}",
    api_key=os.environ["VELMO_API_KEY"],
)
message = client.messages.create(
    model="velmo/pro",
    max_tokens=300,
    messages=[{"role": "user", "content": "${QUESTION}"}],
)
print(message.content[0].text)`;

/**
 * The reply's content is a list of blocks, hence `content[0].text` instead of a message's string.
 */
export const anthropicNode = (base: string) => `import Anthropic from "@anthropic-ai/sdk";

const client = new Anthropic({
  baseURL: "${base}",
  apiKey: process.env.VELMO_API_KEY,
});
const message = await client.messages.create({
  model: "velmo/pro",
  max_tokens: 300,
  messages: [{ role: "user", content: "${QUESTION}" }],
});
console.log(message.content[0].text);`;

/**
 * Continues openaiNode and uses its `client`, so it needs no address. The fallbacks cover chunks
 * without choices or without text, which then print nothing.
 */
export const streaming = () => `const stream = await client.chat.completions.create({
  model: "velmo/pro",
  messages: [{ role: "user", content: "${QUESTION}" }],
  stream: true,
});
for await (const chunk of stream) {
  process.stdout.write(chunk.choices[0]?.delta.content ?? "");
}`;

/**
 * A whole request body; `parameters` is a JSON Schema for the arguments.
 */
export const tool = `{
  "model": "velmo/pro",
  "messages": [{"role": "user", "content": "Is it raining in Pune?"}],
  "tools": [{
    "type": "function",
    "function": {
      "name": "weather",
      "description": "The weather in a city, now.",
      "parameters": {
        "type": "object",
        "properties": {"city": {"type": "string"}},
        "required": ["city"]
      }
    }
  }]
}`;
/**
 * The messages that follow `tool`'s question. `tool_call_id` must repeat the call's `id`, and
 * `arguments` is JSON inside a string, so its quotes need a backslash in the output and two in
 * this source.
 */
export const toolResult = `[
  {"role": "user", "content": "Is it raining in Pune?"},
  {"role": "assistant", "content": null, "tool_calls": [{
    "id": "call_1",
    "type": "function",
    "function": {"name": "weather", "arguments": "{\\"city\\": \\"Pune\\"}"}
  }]},
  {"role": "tool", "tool_call_id": "call_1", "content": "Light rain, 24 °C"}
]`;
/**
 * A single message whose content is a list of parts instead of a string, which lets text and image
 * travel together.
 */
export const picture = `{"role": "user", "content": [
  {"type": "text", "text": "What is on this receipt?"},
  {"type": "image_url", "image_url": {"url": "https://example.com/receipt.png"}}
]}`;

/**
 * The same failure as in anthropicError, without the outer `type`.
 */
export const openaiError = `{
  "error": {
    "message": "Invalid API key.",
    "type": "authentication_error",
    "code": null
  }
}`;
export const anthropicError = `{
  "type": "error",
  "error": {
    "type": "authentication_error",
    "message": "Invalid API key."
  }
}`;

/**
 * `created` is 0, the same moment that anthropicModels writes out as the start of 1970.
 */
export const openaiModels = `{
  "object": "list",
  "data": [
    {"id": "velmo/pro", "object": "model", "created": 0, "owned_by": "velmo", "name": "Velmo Pro"}
  ]
}`;
/**
 * With one model in the list, `first_id` and `last_id` are equal.
 */
export const anthropicModels = `{
  "data": [
    {"type": "model", "id": "velmo/pro", "display_name": "Velmo Pro", "created_at": "1970-01-01T00:00:00Z"}
  ],
  "has_more": false,
  "first_id": "velmo/pro",
  "last_id": "velmo/pro"
}`;
/**
 * The total is the sum of both counts, 31 + 8 = 39, so for this reply openaiPython would print `39
 * tokens` last.
 */
export const completion = `{
  "id": "gen-5f1c…",
  "object": "chat.completion",
  "created": 1798675200,
  "model": "velmo/pro",
  "choices": [{
    "index": 0,
    "message": {"role": "assistant", "content": "How about Second Steep?"},
    "finish_reason": "stop"
  }],
  "usage": {"prompt_tokens": 31, "completion_tokens": 8, "total_tokens": 39}
}`;
/**
 * The same reply as `completion`, but its usage has no total: readers add 31 and 8 themselves.
 */
export const message = `{
  "id": "msg_9b04…",
  "type": "message",
  "role": "assistant",
  "model": "velmo/pro",
  "content": [{"type": "text", "text": "How about Second Steep?"}],
  "stop_reason": "end_turn",
  "stop_sequence": null,
  "usage": {
    "input_tokens": 31,
    "output_tokens": 8,
    "cache_creation_input_tokens": 0,
    "cache_read_input_tokens": 0
  }
}`;
/**
 * A blank line ends each event. The closing `[DONE]` isn't JSON, so a reader must check for it
 * before parsing.
 */
export const chatChunks = `data: {"id":"gen-5f1c…","object":"chat.completion.chunk","model":"velmo/pro","choices":[{"index":0,"delta":{"content":"How about"},"finish_reason":null}]}

data: [DONE]`;
/**
 * Here the events are named, and `message_stop` ends the stream in place of `[DONE]`.
 */
export const messageEvents = `event: content_block_delta
data: {"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"How about"}}

event: message_stop
data: {"type":"message_stop"}`;
