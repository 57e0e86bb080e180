/*
 * Renders the list of sample programs and the page that explains the support triage sample. The
 * longer listings are string constants that are only displayed and never run, so they do not
 * follow changes to the downloadable program by themselves. Links within the site are relative,
 * while the commands for a terminal carry full addresses. Costs come from PRICES, as on the other
 * pages.
 */
import { codeBlock } from "../code.ts";
import { html } from "../html.ts";
import { section } from "../page.ts";
import { contents, fields, KEY_STEP, type Place, PRICES, table } from "./frame.ts";

/**
 * The sample's link is relative to "samples/", whereas the key link climbs with up first. A new
 * sample needs a row here and its own page in portalFiles.
 */
export const samples = ({ up }: Place) => html`<h1>Sample projects</h1>
<p class="lede">Whole programs to start from: download one, set <a href="${up}${KEY_STEP}"><code>VELMO_API_KEY</code></a> and run it.</p>
<div class="rows">${table(
  ["Sample", "What it shows", "Language"],
  [
    [
      html`<a href="support-triage/">Support inbox triage</a>`,
      "Structured answers through a tool, retries, and errors that end a run",
      "JavaScript (Node)",
    ],
  ],
)}</div>`;

/**
 * The figures have to agree with each other and with the text below: five lines, two of them HIGH,
 * hence "2 urgent" and "5 of 5". The 3184 tokens average about 637 a message, far below the
 * minimum price of 12,000, which is why the "Cost" section speaks of 5 × 12,000 = 60,000 instead.
 */
const PRINTED = `Triaging 5 messages with velmo/pro…

#1041  LOW    how_to          neutral Wants to add a colleague to the office account
#1042  HIGH   billing         upset   Was charged twice for Monday's order
#1043  HIGH   account         upset   Can't sign in and gets no reset email
#1044  LOW    feature_request happy   Would like orders that repeat every Friday
#1045  NORMAL bug             neutral Map shows the office one street too far east

2 urgent. Replies drafted for 5 of 5.
Wrote triage.json, most urgent first. Model tokens used: 3184.`;

/**
 * An excerpt: a comment stands in for three of the properties, yet the required list names all
 * five, matching the fields that the page promises in triage.json. The tool's name must equal the
 * one in REQUEST.
 */
const TOOL = `const FILE_TICKET_TOOL = {
  type: "function",
  function: {
    name: "file_ticket",
    description: "Record how the support team should handle one customer message.",
    parameters: {
      type: "object",
      properties: {
        category: { type: "string", enum: CATEGORIES },
        urgency: { type: "string", enum: URGENCIES },
        // … mood, summary and reply
      },
      required: ["category", "urgency", "mood", "summary", "reply"],
    },
  },
};`;
/**
 * The backslashes before the inner backticks and dollar signs keep them as text; without them, the
 * outer template would end early or try to insert variables that do not exist here. A doubled
 * backslash before "n" shows the reader a written line break sign and not a real new line.
 */
const REQUEST = `await chatCompletion({
  model: MODEL,
  tools: [FILE_TICKET_TOOL],
  tool_choice: { type: "function", function: { name: "file_ticket" } },
  messages: [
    { role: "system", content: SYSTEM_PROMPT },
    { role: "user", content: \`From: \${from}\\nSubject: \${subject}\\n\\n\${body}\` },
  ],
});`;

export function supportTriage({ site, api, up }: Place) {
  // Absolute, because curl has no page to resolve a relative link against. The path repeats the
  // "developers/" prefix and the sample's folder from files.ts, so moving the sample means
  // changing both.
  const files = `${site.home}/developers/samples/support-triage`;
  // The five keys of contents match the section ids below. In the command blocks, "\n" is a real
  // line break, and "$env" needs no escape, since only a dollar sign followed by a brace inserts a
  // value. PRICES.samplePart is worked out as 5 × 12,000 × 100 divided by the Free plan's tokens,
  // so it follows the plan, but the words "five sample messages" stay as typed if tickets.json
  // grows.
  return html`<p class="eyebrow">Sample 1 · Node · Tool calling</p>
<h1>Support inbox triage</h1>
<p class="lede">Reads customer messages, sorts them by urgency, sums each one up and drafts the reply. One file, no packages.</p>
<p class="buttons"><a class="button first" href="triage.mjs" download>Download triage.mjs</a><a class="button" href="tickets.json" download>Download tickets.json</a></p>
${contents({ run: "Run it", how: "How it works", own: "Use your own inbox", cost: "Cost", further: "Take it further" })}
<div class="rows">
${section(
  "Run it",
  html`<p>You need Node 18 or newer and <a href="${up}${KEY_STEP}">an API key</a>.</p>
${codeBlock("bash", `mkdir triage && cd triage\ncurl -O ${files}/triage.mjs\ncurl -O ${files}/tickets.json\nexport VELMO_API_KEY="your key"\nnode triage.mjs`, "macOS / Linux")}
${codeBlock("powershell", `mkdir triage; cd triage\ncurl.exe -O ${files}/triage.mjs\ncurl.exe -O ${files}/tickets.json\n$env:VELMO_API_KEY = "your key"\nnode triage.mjs`, "Windows PowerShell")}
<p>It prints a line for each message:</p>
${codeBlock("text", PRINTED)}
<p class="hint">The wording comes from the model, so yours will differ.</p>
<p><code>triage.json</code> has every message with its <code>category</code>, <code>urgency</code>, <code>mood</code>, <code>summary</code> and <code>reply</code>. It grows with every reply, and the next run keeps it under another name.</p>`,
  "run",
)}
${section(
  "How it works",
  html`<h3>1. Ask for structure with a tool</h3>
<p>The tool’s parameters say which fields you want and what they may hold.</p>
${codeBlock("javascript", TOOL)}
<h3>2. Make the model use it</h3>
<p><code>tool_choice</code> names the tool, so the answer is data and not prose.</p>
${codeBlock("javascript", REQUEST)}
<h3>3. Read and check the answer</h3>
<p>A model can get anything wrong. An unknown category becomes <code>other</code>, an unknown urgency <code>normal</code>; a message without a reply counts as failed. Only the five fields are taken, so that no customer can talk the model into changing who the message is from.</p>
<h3>4. Handle errors by kind</h3>
${table(
  ["Error", "What the sample does"],
  [
    ["429, 5xx", "Waits 1, 2, then 4 seconds and tries again."],
    ["401, 402, 404", "Stops at once with a hint, since every further message would fail too, and keeps what is done."],
    ["Unreadable answer", "That message fails and the run moves on."],
  ],
)}`,
  "how",
)}
${section(
  "Use your own inbox",
  html`<ol><li>Export your messages as a JSON array of <code>{"id", "from", "subject", "body"}</code>.</li><li>Change <code>COMPANY</code> at the top of the program to your own product.</li><li>Run <code>node triage.mjs my-inbox.json</code>.</li></ol>
${fields(
  ["Setting", "What it is", "Without it"],
  [
    ["VELMO_API_KEY", "Your key", "Needed"],
    ["VELMO_MODEL", "The model’s id", html`<code>velmo/pro</code>`],
    ["VELMO_BASE_URL", "The API’s root", html`<code>${api}</code>`],
  ],
)}
<p>Customer messages hold personal data. Keep them and the results out of your repositories.</p>`,
  "own",
)}
${section(
  "Cost",
  html`<p>Each message is one call. A short call to <code>velmo/pro</code> costs ${PRICES.message} of your plan’s tokens, so the five sample messages cost about ${PRICES.sample}: ${PRICES.samplePart} of the Free plan’s ${PRICES.free}.</p>
<p class="hint">The number that the program prints is the real count of tokens, which is lower.</p>`,
  "cost",
)}
${section(
  "Take it further",
  html`<ul><li>Run it each morning on the night’s messages, and open <code>triage.json</code> with your coffee.</li><li>Put the replies into your help desk as drafts, for a person to send.</li><li>Give the model a second tool that looks up an order, so that its replies can name it.</li></ul>`,
  "further",
)}
</div>`;
}
