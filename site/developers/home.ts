/*
 * Renders the first page of the documentation and holds the facts that it shares with the API
 * reference. The field lists and the status table are built once, when the module loads; the page
 * itself is built on each call, from the Place that docsPage passes in. The reference page imports
 * OTHER_FIELDS and STATUSES from here, so a change to either shows on both pages. Code samples
 * come from examples.ts and take the base address as an argument, which keeps them right for each
 * deployment.
 */
import { FORWARDED_REQUEST_FIELDS } from "../../app/common/model-request-fields.ts";
import { codeBlock } from "../code.ts";
import { html } from "../html.ts";
import { section } from "../page.ts";
import * as examples from "./examples.ts";
import { contents, KEY_STEP, type Place, PRICES, table, testPrices } from "./frame.ts";

/**
 * Serves twice: as the "Supported" list in the OpenAI section, and as the filter that keeps these
 * names out of OTHER_FIELDS. A name added here disappears from the "as they are" lists on both
 * pages, so it then needs a row in the request table of the reference. A forwarded field that is
 * missing here shows up in OTHER_FIELDS without further work. Separate the names with a comma and
 * exactly one space, because both uses split on that.
 */
const PASSED =
  "model, messages, stream, stream_options, max_tokens, temperature, top_p, stop, tools, tool_choice, response_format";
/**
 * The Anthropic counterpart is only displayed, and nothing is filtered by it. The request table
 * under "Messages" in the reference describes the same twelve fields in its own rows, so the two
 * have to be changed together.
 */
const NAMED =
  "model, max_tokens, messages, system, stream, temperature, top_p, top_k, stop_sequences, tools, tool_choice, thinking";
/**
 * Turns "a, b" into two fragments: the first is a code element alone, the second starts with the
 * comma. Putting the comma before each name but the first leaves none at the end. It expects at
 * least one name, since splitting an empty string still gives one item and so one empty code
 * element.
 */
const names = (list: string) => list.split(", ").map((name, index) => html`${index > 0 && ", "}<code>${name}</code>`);
/** Fields in the OpenAI format that go to the model without a description in this documentation. */
export const OTHER_FIELDS = names(FORWARDED_REQUEST_FIELDS.filter((name) => !PASSED.split(", ").includes(name)).join(", "));

/** HTTP status codes of both API formats. */
export const STATUSES: [status: string, when: string, advice: string][] = [
  ["400", "The request can’t be understood, or the model rejects it.", "Fix the request. Sending it again as it is won’t help."],
  ["401", "The key is missing, incomplete or revoked.", "Check the header and the key."],
  ["402", "The plan’s tokens are used up.", "Upgrade, buy a top-up, or wait for the monthly renewal."],
  ["404", "No model has that name, or the path isn’t part of the API.", "Take a name from the model list."],
  ["429", "The AI service is busy.", "Wait a little longer before each new try."],
  ["502, 503", "The AI service didn’t answer, or the models are off.", "Try again later. You aren’t charged."],
];

/**
 * The keys given to contents become "#" links, so each must equal the id passed as the last
 * argument of its section. Other pages rely on some of these ids too: the quickstart links to
 * "#streaming" and "#tools" here. OpenAI examples get the address that ends in "/api/v1",
 * Anthropic ones the one that ends in "/api", because those clients add "/v1" themselves; swapping
 * them would double or drop that part of the path. STATUSES fits its three headings column by
 * column.
 */
export const home = ({ site, up, api }: Place) => html`<h1>The Velmo API</h1>
<p class="lede">Call Velmo’s models from your own programs. The API speaks both the OpenAI and the Anthropic formats, so existing clients work once you change their base address.</p>
<p class="buttons"><a class="button first" href="${up}${KEY_STEP}">Get an API key</a><a class="button" href="${up}quickstart/">10-minute quickstart</a><a class="button" href="${up}reference/">API reference</a><a class="button" href="${up}samples/">Samples</a></p>
${contents({
  quickstart: "Quickstart",
  authentication: "Authentication",
  openai: "OpenAI SDK",
  anthropic: "Anthropic SDK",
  models: "Models",
  streaming: "Streaming",
  tools: "Tools and images",
  billing: "Billing",
  errors: "Errors",
})}
<div class="rows">
${section(
  "Quickstart",
  html`<ol><li>In the Velmo app on your computer, press your picture at the bottom left, choose “Profile”, then “API keys”, and create a key.</li><li>Put it into <code>VELMO_API_KEY</code>.</li><li>Send a request:</li></ol>
${codeBlock("bash", examples.firstCall(api))}
${table(
  ["Format", "Base address", "Endpoint"],
  [
    ["OpenAI", html`<code>${api}</code>`, html`<code>POST /chat/completions</code>`],
    ["Anthropic", html`<code>${site.home}/api</code>`, html`<code>POST /v1/messages</code>`],
    ["Both", "", html`<code>GET /v1/models</code>`],
  ],
)}
<p class="hint">Anthropic clients add <code>/v1</code> themselves, so their base address stops at <code>/api</code>.</p>`,
  "quickstart",
)}
${section(
  "Authentication",
  html`<p>Send the key with every request, in the header that your client uses: <code>Authorization: Bearer</code> or <code>x-api-key</code>.</p>
<p>A key acts for your account and spends its tokens. It can call this API and nothing else. Keep it out of your code and out of web pages, and give each program a key of its own: an account has up to 20.</p>
<p>A key that you revoke in Settings stops working with the very next request.</p>`,
  "authentication",
)}
${section(
  "Using the OpenAI SDK",
  html`${codeBlock("python", examples.openaiPython(api), "Python")}
${codeBlock("javascript", examples.openaiNode(api), "JavaScript / TypeScript")}
<p>Supported: ${names(PASSED)}.</p>
<p>These fields go to the model as they are: ${OTHER_FIELDS}.</p>
<p>All others are ignored, such as <code>n</code>, <code>models</code> and <code>plugins</code>: each request pays for one answer from one model.</p>`,
  "openai",
)}
${section(
  "Using the Anthropic SDK",
  html`${codeBlock("python", examples.anthropicPython(`${site.home}/api`), "Python")}
${codeBlock("javascript", examples.anthropicNode(`${site.home}/api`), "JavaScript / TypeScript")}
<p>Supported: ${names(NAMED)}.</p>
<p>Server tools such as web search, <code>cache_control</code> and citations are left out of the request, which still runs. Thinking blocks aren’t returned.</p>`,
  "anthropic",
)}
${section(
  "Models",
  html`<p>The list has the models that your key can call. Asking for it costs nothing.</p>
${codeBlock("bash", examples.listModels(api))}
<p>The first one answers when a request names none. A name that isn’t in the list gets a 404 with the names that are: a request never goes to another model unannounced.</p>`,
  "models",
)}
${section(
  "Streaming",
  html`<p>With <code>stream</code>, the reply comes as it is written.</p>
${codeBlock("javascript", examples.streaming())}
<p class="hint">What the events look like is in the <a href="${up}reference/#streaming">reference</a>.</p>`,
  "streaming",
)}
${section(
  "Tools and images",
  html`<p>Describe your functions, and the model asks for the one it needs:</p>
${codeBlock("json", examples.tool)}
<p>Run it, then send the conversation again with the model’s message and one <code>tool</code> message for each call. Each of these requests is billed on its own.</p>
${codeBlock("json", examples.toolResult)}
<p>Images go into a message, as an address or as a <code>data:</code> address. A model that takes no images answers 400.</p>
${codeBlock("json", examples.picture)}`,
  "tools",
)}
${section(
  "Billing",
  html`<p>Calls spend the same tokens as your chats: first the plan’s monthly ones, then top-ups. A request of up to ${PRICES.message} tokens costs as much as one chat message; a larger one costs its tokens at the model’s rate.</p>
<p>The cost is estimated and set aside before a call runs, and settled to the exact use afterwards. When your tokens can’t cover it, the answer is 402 and not half a reply.</p>
<p>What is left stands in the Velmo app under Settings, “Usage & billing”.</p>${testPrices(site)}`,
  "billing",
)}
${section(
  "Errors",
  html`<p>Errors come in the format of the endpoint that you called.</p>
<div class="pair">${codeBlock("json", examples.openaiError, "OpenAI")}${codeBlock("json", examples.anthropicError, "Anthropic")}</div>
${table(["Status", "When", "What to do"], STATUSES)}`,
  "errors",
)}
</div>`;
