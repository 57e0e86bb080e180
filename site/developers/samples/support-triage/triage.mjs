// Support inbox triage: sorts customer messages, sums them up and drafts the replies, with the Velmo API.
//
//   node triage.mjs               reads tickets.json beside this file
//   node triage.mjs my-inbox.json
//
// Needs Node 18 or newer, no packages, and a key in VELMO_API_KEY.
import { readFile, rename, stat, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";

// What the replies are about. Change it to your own product.
const COMPANY = "Kettle, an app for ordering chai and snacks to your office";

const API_KEY = process.env.VELMO_API_KEY?.trim();
const MODEL = process.env.VELMO_MODEL || "velmo/pro";
const BASE_URL = (process.env.VELMO_BASE_URL || "https://velmo.example/api/v1").replace(/\/+$/, "");
const KEY_PLACE = "Make a key in the Velmo app on your computer: Settings, “API keys”.";

const INPUT = process.argv[2] ?? fileURLToPath(new URL("tickets.json", import.meta.url));
const OUTPUT = "triage.json";

const CATEGORIES = ["billing", "bug", "how_to", "feature_request", "account", "other"];
const URGENCIES = ["high", "normal", "low"];
const MOODS = ["upset", "neutral", "happy"];

// The model answers by "calling" this tool, so the answer is data and not prose.
const FILE_TICKET_TOOL = {
  type: "function",
  function: {
    name: "file_ticket",
    description: "Record how the support team should handle one customer message.",
    parameters: {
      type: "object",
      properties: {
        category: { type: "string", enum: CATEGORIES },
        urgency: {
          type: "string",
          enum: URGENCIES,
          description: "high: money lost, cannot sign in, data lost, or the service is down for them.",
        },
        mood: { type: "string", enum: MOODS },
        summary: { type: "string", description: "What the customer needs, in under 15 words." },
        reply: { type: "string", description: "A short, warm reply to send the customer, signed 'The Kettle team'." },
      },
      required: ["category", "urgency", "mood", "summary", "reply"],
    },
  },
};

const SYSTEM_PROMPT = `You triage the support inbox for ${COMPANY}.
For each message, call file_ticket exactly once.
Replies: plain text, at most 4 sentences, no markdown. Answer how-to questions directly.
Never promise a refund, a fix date or a new feature. Say the team will look into it instead.`;

/** Removes line breaks, control characters and bidirectional controls, so that a message can't manipulate the terminal. */
const oneLine = (text) => String(text).replace(/[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]+/gu, " ");

/** An error response of the API. */
class VelmoError extends Error {
  constructor(status, message) {
    super(message);
    this.status = status;
  }
}

/** One chat completion. Retries temporary errors after 1, 2 and 4 seconds. */
async function chatCompletion(body) {
  for (let attempt = 1; ; attempt++) {
    const response = await fetch(`${BASE_URL}/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${API_KEY}`, "content-type": "application/json" },
      body: JSON.stringify(body),
    }).catch(() => {
      throw new Error(`no answer from ${BASE_URL}, check your connection`);
    });
    const answer = await response.json().catch(() => null);
    if (response.ok && answer) return answer;
    if (response.ok) throw new Error(`the answer broke off, or VELMO_BASE_URL ("${BASE_URL}") is not the API`);

    const { status } = response;
    const message = oneLine(answer?.error?.message ?? `HTTP ${status}`);
    const isTemporary = status === 429 || status >= 500;
    if (!isTemporary || attempt === 4) throw new VelmoError(status, message);

    const seconds = 2 ** (attempt - 1);
    console.warn(`  (${status}: ${message} Retrying in ${seconds}s.)`);
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
  }
}

/** The text of a message. Some models send it in parts. */
const textOf = ({ content }) => (Array.isArray(content) ? content.map(({ text }) => text ?? "").join("") : (content ?? ""));

/** Reads and validates the model's decision about one message. */
function readDecision(completion) {
  const message = completion.choices?.[0]?.message ?? {};
  const call = message.tool_calls?.find((made) => made.function?.name === "file_ticket");
  // Some models write the JSON as text, often in a code fence, instead of calling the tool.
  const answer =
    call?.function.arguments ??
    textOf(message)
      .replace(/^\s*```(?:json)?\s*/, "")
      .replace(/\s*```\s*$/, "");

  let given;
  try {
    given = JSON.parse(answer);
  } catch {
    throw new Error("the model's answer was not JSON");
  }
  if (typeof given !== "object" || given === null || Array.isArray(given))
    throw new Error("the model's answer was not a JSON object");
  for (const field of ["summary", "reply"]) {
    if (typeof given[field] !== "string" || !given[field].trim()) throw new Error(`the model's answer had no ${field}`);
  }
  // Copy only these five fields: a customer's message could make the model add others, such as a new "from" address (prompt injection).
  return {
    category: CATEGORIES.includes(given.category) ? given.category : "other",
    urgency: URGENCIES.includes(given.urgency) ? given.urgency : "normal",
    mood: MOODS.includes(given.mood) ? given.mood : "neutral",
    summary: given.summary,
    reply: given.reply,
  };
}

async function triage({ from, subject, body }) {
  const completion = await chatCompletion({
    model: MODEL,
    temperature: 0.2,
    max_tokens: 600,
    tools: [FILE_TICKET_TOOL],
    tool_choice: { type: "function", function: { name: "file_ticket" } },
    messages: [
      { role: "system", content: SYSTEM_PROMPT },
      { role: "user", content: `From: ${from}\nSubject: ${subject}\n\n${body}` },
    ],
  });
  return { decision: readDecision(completion), tokens: completion.usage?.total_tokens ?? 0 };
}

/** Advice for an error that would affect every further message; undefined for other errors. */
function fatalHint(error) {
  if (!(error instanceof VelmoError)) return undefined;
  if (error.status === 401) return `Check VELMO_API_KEY. ${KEY_PLACE}`;
  if (error.status === 402) return "This account is out of tokens. Upgrade or buy a top-up in Velmo.";
  if (error.status === 404) return `Check VELMO_MODEL ("${MODEL}") and VELMO_BASE_URL ("${BASE_URL}").`;
  return undefined;
}

async function readTickets() {
  // Some programs start a file with a byte order mark, which JSON doesn't allow.
  const text = (await readFile(INPUT, "utf8")).replace(/^\uFEFF/, "");
  let tickets;
  try {
    tickets = JSON.parse(text);
  } catch (error) {
    throw new Error(`${INPUT} is not JSON in UTF-8: ${oneLine(error.message)}`);
  }
  const isTicket = (entry) => typeof entry === "object" && entry !== null && !Array.isArray(entry);
  if (!Array.isArray(tickets) || tickets.length === 0 || !tickets.every(isTicket)) {
    throw new Error(`${INPUT} should hold a JSON array of tickets: [{ "id": …, "from": …, "subject": …, "body": … }]`);
  }
  return tickets;
}

/** Renames the results of an earlier run, with the time of that run: their replies are paid for. */
async function keepEarlierResults() {
  const earlier = await stat(OUTPUT).catch(() => null);
  if (!earlier) return;
  const name = `triage-${earlier.mtime.toISOString().replaceAll(":", "-")}.json`;
  await rename(OUTPUT, name);
  console.log(`(The earlier ${OUTPUT} is now ${name}.)`);
}

/**
 * Writes the results atomically, most urgent first and failed ones last. If the program is interrupted, the previous file is still
 * complete.
 */
async function save(records) {
  const rank = ({ urgency, error }) => (error ? URGENCIES.length : URGENCIES.indexOf(urgency));
  const sorted = [...records].sort((one, other) => rank(one) - rank(other));
  await writeFile(`${OUTPUT}.part`, `${JSON.stringify(sorted, null, 2)}\n`);
  await rename(`${OUTPUT}.part`, OUTPUT);
}

const inColumns = ({ urgency, category, mood, summary }) =>
  `${urgency.toUpperCase().padEnd(6)} ${category.padEnd(15)} ${mood.padEnd(7)} ${summary}`;

async function main() {
  if (!API_KEY) throw new Error(`Set VELMO_API_KEY first. ${KEY_PLACE}`);
  if (!/^[!-~]+$/.test(API_KEY)) throw new Error("VELMO_API_KEY holds more than a key, such as curly quotes. Set it again.");
  const tickets = await readTickets();

  console.log(`Triaging ${tickets.length} messages with ${MODEL}…\n`);
  const records = [];
  let replies = 0;
  let total = 0;
  for (const ticket of tickets) {
    const { decision, tokens = 0, error } = await triage(ticket).catch((error) => ({ error }));
    const hint = fatalHint(error);
    if (hint) {
      const kept = replies > 0 ? `\n${OUTPUT} has the ${records.length} messages before this one.` : "";
      throw new Error(`\nStopped: ${error.message}\n${hint}${kept}`);
    }
    total += tokens;
    records.push({ ...ticket, ...decision, error: error?.message });
    console.log(oneLine(`#${ticket.id}  ${decision ? inColumns(decision) : `could not triage: ${error.message}`}`));

    // Each reply is paid for: save it before requesting the next one.
    if (decision && replies++ === 0) await keepEarlierResults();
    if (replies > 0) await save(records);
  }

  if (replies === 0) throw new Error(`\nNo message could be triaged, so no ${OUTPUT} was written.`);
  const urgent = records.filter(({ urgency, error }) => urgency === "high" && !error).length;
  console.log(`\n${urgent} urgent. Replies drafted for ${replies} of ${records.length}.`);
  console.log(`Wrote ${OUTPUT}, most urgent first. Model tokens used: ${total}.`);
}

main().catch((error) => {
  console.error(error.message);
  process.exitCode = 1;
});
