/*
 * Renders the full description of the API: endpoints, fields, errors, prices and limits. Request
 * and response fields are written out here, while whatever has to agree with another place is
 * imported: key limits from the app's common code, prices from frame.ts, and statuses and
 * forwarded fields from home.ts. The error table is a join, in which each row of STATUSES gets its
 * type from the local TYPES map. The page is a pure template over the Place that it receives, so
 * the order of the sections in the code is their order on the page.
 */
import { API_KEY_LIMIT, API_KEY_NAME_MAX_LENGTH } from "../../app/common/api-keys.ts";
import { codeBlock } from "../code.ts";
import { html } from "../html.ts";
import { section } from "../page.ts";
import * as examples from "./examples.ts";
import { contents, fields, type Place, PRICES, table, testPrices } from "./frame.ts";
import { OTHER_FIELDS, STATUSES } from "./home.ts";

/**
 * Heads the request tables of both formats, so their rows need three cells: name, type and
 * description. The fields helper sets the first cell as code and passes the others on unchanged.
 * One row may stand for several fields, as "temperature, top_p" does, and an empty type keeps the
 * columns aligned, as for "tools, tool_choice". The response tables have no type column and bring
 * a heading of two cells instead.
 */
const FIELD = ["Field", "Type", "What it does"];
/**
 * Keyed by the exact status text of STATUSES in home.ts, including the comma and space in "502,
 * 503". A status that is added or reworded there needs the same change here: the lookup would
 * otherwise give undefined, and the compiler may not notice, since the keys are typed as plain
 * strings. The order of the entries has no effect, because the rows follow STATUSES. For example,
 * the row "429" picks up "rate_limit_error" and places it between the status and its explanation.
 */
const TYPES: Record<string, string> = {
  "400": "invalid_request_error",
  "401": "authentication_error",
  "402": "insufficient_quota / billing_error",
  "404": "not_found_error",
  "429": "rate_limit_error",
  "502, 503": "api_error",
};

/**
 * Tables with an empty heading list get no header row, which suits the name and value pairs under
 * "Basics" and "Limits". The example for one model is the list example with its first "/models"
 * replaced, so the request's path must be the first place where that text occurs. Under "Billing",
 * only the standard price comes from PRICES; "4,000" and "40,000" are typed in. All three rows
 * break even at 12,000 tokens: a third of that is 4,000, and 3⅓ times it is 40,000. If the message
 * price changes, adjust the typed numbers and the 50,000-token example by hand.
 */
export const reference = ({ site, api }: Place) => html`<h1>Velmo API reference</h1>
<p class="lede">Every endpoint, field and error. If you are new here, begin with the <a href="../quickstart/">quickstart</a>.</p>
${contents({
  basics: "Basics",
  authentication: "Authentication",
  models: "List models",
  model: "Get a model",
  chat: "Chat completions",
  messages: "Messages",
  streaming: "Streaming",
  errors: "Errors",
  billing: "Billing",
  limits: "Limits",
})}
<div class="rows">
${section(
  "Basics",
  html`${table(
    [],
    [
      ["API root", html`<code>${api}</code>`],
      ["OpenAI clients", html`Base address <code>${api}</code>`],
      ["Anthropic clients", html`Base address <code>${site.home}/api</code>; they add <code>/v1</code> themselves`],
      ["Bodies", html`JSON, with <code>Content-Type: application/json</code>`],
      ["Other origins", html`<code>GET</code>, <code>POST</code> and <code>OPTIONS</code> are allowed from any`],
    ],
  )}
<p>Each request also gets a short instruction that tells the model its name. It counts as a few prompt tokens.</p>`,
  "basics",
)}
${section(
  "Authentication",
  html`<p>Send your key as <code>Authorization: Bearer …</code> or as <code>x-api-key</code>. You make it in the Velmo app on your computer, under “Profile”, “API keys”.</p>
<p>A key spends your plan’s tokens and can call this API and nothing else. It ends with the first request after you revoke it. Settings lists each key’s first and last characters, when it was made and when it was last used.</p>`,
  "authentication",
)}
${section(
  "List models",
  html`<p><code>GET /api/v1/models</code></p>
<p>The models that your key can call. The first one is the default. The list costs no tokens.</p>
${codeBlock("bash", examples.listModels(api))}
${codeBlock("json", examples.openaiModels, "Response")}
${codeBlock("json", examples.anthropicModels, "Response to a request with an anthropic-version header")}`,
  "models",
)}
${section(
  "Get a model",
  html`<p><code>GET /api/v1/models/{id}</code></p>
<p>One entry of the list. The id holds a slash, which you may send as it is or as <code>%2F</code>. An id that isn’t in the list gets a 404.</p>
${codeBlock("bash", examples.listModels(api).replace("/models", "/models/velmo/pro"))}
${codeBlock("json", '{"id": "velmo/pro", "object": "model", "created": 0, "owned_by": "velmo", "name": "Velmo Pro"}', "Response")}`,
  "model",
)}
${section(
  "Chat completions",
  html`<p><code>POST /api/v1/chat/completions</code> in the OpenAI format</p>
${codeBlock("bash", examples.firstCall(api))}
${codeBlock("json", examples.completion, "Response")}
<h3>Request</h3>
${fields(FIELD, [
  [
    "messages",
    "array, required",
    html`At least one, with the role <code>system</code>, <code>user</code>, <code>assistant</code> or <code>tool</code>. A user’s content is text, or parts of the types <code>text</code> and <code>image_url</code>.`,
  ],
  ["model", "string", "An id from the model list. Without it, the default model answers."],
  ["stream", "boolean", "Sends the reply as events while it is written."],
  ["stream_options", "object", html`<code>{"include_usage": true}</code> adds a last chunk with <code>usage</code>.`],
  ["max_tokens", "integer", "The most tokens to write."],
  ["temperature, top_p", "number", "How freely the model chooses its words."],
  ["stop", "string or array", "Text that ends the reply."],
  ["tools", "array", html`Your functions: <code>{"type": "function", "function": {…}}</code>.`],
  ["tool_choice", "string or object", html`<code>auto</code>, <code>none</code>, <code>required</code> or a named function.`],
  ["response_format", "object", "Goes to the model, which may support it."],
])}
<p>These fields go to the model unchanged: ${OTHER_FIELDS}. All others are removed.</p>
<h3>Response</h3>
${fields(
  ["Field", "What it holds"],
  [
    ["model", "The model that answered."],
    [
      "choices[0].message",
      html`The reply. <code>content</code> is null when the model only called tools; <code>tool_calls</code> has each call’s <code>id</code>, name and arguments, which are JSON.`,
    ],
    [
      "choices[0].finish_reason",
      html`<code>stop</code>, <code>length</code> when <code>max_tokens</code> was reached, or <code>tool_calls</code>.`,
    ],
    ["usage", "The tokens of the prompt and of the reply. The bill is settled on them."],
  ],
)}
<h3>Tool round trips</h3>
<p>Send the conversation again with the assistant’s message and one <code>tool</code> message for each call. Each request is billed on its own.</p>
${codeBlock("json", examples.toolResult, "messages")}`,
  "chat",
)}
${section(
  "Messages",
  html`<p><code>POST /api/v1/messages</code> in the Anthropic format</p>
${codeBlock("bash", examples.firstMessage(api))}
${codeBlock("json", examples.message, "Response")}
<h3>Request</h3>
${fields(FIELD, [
  ["max_tokens", "integer, required", "The most tokens to write; at least 1."],
  [
    "messages",
    "array, required",
    html`The roles <code>user</code> and <code>assistant</code>, with blocks of the types <code>text</code>, <code>image</code>, <code>document</code> (PDF), <code>tool_use</code> and <code>tool_result</code>.`,
  ],
  ["model", "string", "As for chat completions."],
  ["system", "string or array", "The instructions, as text or text blocks."],
  ["stream", "boolean", "Sends the reply as events while it is written."],
  ["temperature, top_p, top_k", "number", "How freely the model chooses its words."],
  ["stop_sequences", "array", "Texts that end the reply."],
  ["tools, tool_choice", "", html`Your own tools. <code>disable_parallel_tool_use</code> is honoured.`],
  ["thinking", "object", "Taken as a budget for reasoning. Thinking blocks aren’t returned."],
])}
<p>Server tools such as web search and code execution, <code>cache_control</code> and citations are left out of the request, which still runs.</p>
<h3>Response</h3>
${fields(
  ["Field", "What it holds"],
  [
    ["content", html`The reply in blocks: <code>text</code>, and <code>tool_use</code> for each call of a tool.`],
    ["stop_reason", html`<code>end_turn</code>, <code>max_tokens</code> or <code>tool_use</code>.`],
    ["usage", "The tokens of the prompt and of the reply."],
  ],
)}`,
  "messages",
)}
${section(
  "Streaming",
  html`<p>With <code>stream</code>, the answer is an event stream (<code>text/event-stream</code>).</p>
<h3>OpenAI format</h3>
<p>Each <code>data:</code> line holds a chunk, whose <code>choices[0].delta</code> has the next words. <code>[DONE]</code> ends the stream.</p>
${codeBlock("text", examples.chatChunks)}
<h3>Anthropic format</h3>
<p><code>message_start</code>, then for each block <code>content_block_start</code>, <code>content_block_delta</code> and <code>content_block_stop</code>, then <code>message_delta</code> with the stop reason, and <code>message_stop</code>.</p>
${codeBlock("text", examples.messageEvents)}`,
  "streaming",
)}
${section(
  "Errors",
  html`<p>Errors come in the format of the endpoint that you called.</p>
<div class="pair">${codeBlock("json", examples.openaiError, "OpenAI")}${codeBlock("json", examples.anthropicError, "Anthropic")}</div>
${table(
  ["Status", "Type", "When", "What to do"],
  STATUSES.map(([status, when, advice]) => [status, html`<code>${TYPES[status]}</code>`, when, advice]),
)}`,
  "errors",
)}
${section(
  "Billing",
  html`<p>Calls spend the same tokens as chats: the plan’s monthly ones first, then top-ups. A call costs the larger of two: the price of one chat message on its model, and its tokens (prompt and reply) at the model’s rate.</p>
${table(
  ["Models", "One message", "Each real token"],
  [
    [html`Standard, such as <code>velmo/pro</code>`, PRICES.message, "1"],
    ["Light, on the Free plan only", "4,000", "⅓"],
    ["Design", "40,000", "3⅓"],
  ],
)}
<p>So a short call to <code>velmo/pro</code> costs ${PRICES.message} tokens, and one of 50,000 tokens costs 50,000. The Free plan’s ${PRICES.free} tokens cover about ${PRICES.freeCalls} short calls a month.</p>
<p>Before a call runs, its cost is estimated from the prompt (about four characters a token, images not counted) and set aside. If your tokens don’t cover that, the answer is 402. Afterwards the call is settled to its exact <code>usage</code>.</p>
<p>A request that fails before the model answers costs nothing. A stream is settled when it ends; if you disconnect before, what was set aside stands.</p>${testPrices(site)}`,
  "billing",
)}
${section(
  "Limits",
  table(
    [],
    [
      ["Keys for each account", String(API_KEY_LIMIT)],
      ["A key’s name", `Up to ${API_KEY_NAME_MAX_LENGTH} characters`],
      ["Answers for each request", html`1; <code>n</code> is ignored`],
    ],
  ),
  "limits",
)}
</div>`;
