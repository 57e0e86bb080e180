/**
 * A model for journeys: it speaks chat completions, as an event stream or whole, and says what the test scripted.
 *
 *   const model = await startModelServer();
 *   model.say({ calls: [{ name: "bash", args: { command: "ls", description: "Lists files" } }] }, { text: "Two files." });
 *   const app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished, vi } from "vitest";
import { atEnd } from "./test-cleanup.ts";

export type ToolCall = { name: string; args: Record<string, unknown> };
export type Turn = {
  /** The answer's text; a list is streamed piece by piece. */
  text?: string | string[];
  reasoning?: string;
  calls?: ToolCall[];
  /** Says its text, then keeps the answer open until this settles or the client hangs up. */
  until?: Promise<unknown>;
  /** Says half of each call, then waits for this. */
  callsUntil?: Promise<unknown>;
  /** Says its text and drops the connection. */
  breaksOff?: boolean;
  /** How long the chat is by now, as the model counts it. */
  tokens?: number;
  /** Answers with this instead: a failure of the model's provider. */
  fails?: { status: number; body: string; type?: string; retryAfter?: number };
};
export type Script = Turn | ((request: ModelRequest) => Turn | Promise<Turn>);

export type ChatMessage = {
  role: string;
  content?: string | { type: string; text?: string; [field: string]: unknown }[] | null;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
};
export type ModelRequest = {
  path: string;
  headers: IncomingHttpHeaders;
  body: {
    model: string;
    stream?: boolean;
    messages: ChatMessage[];
    tools?: { function: { name: string } }[];
    [field: string]: unknown;
  };
  /** It only asks for a conversation's title. */
  isTitle: boolean;
  /** The names of the tools it offers. */
  tools: string[];
  /** What the person said last. */
  said: string;
  /** What the latest tool calls gave back, oldest first. */
  results: string[];
  /** Settles when the answer is over: true when it was sent whole, false when the client hung up. */
  finished: Promise<boolean>;
};

const textOf = ({ content }: ChatMessage) =>
  typeof content === "string" ? content : (content ?? []).map((part) => part.text ?? "").join("");

export async function startModelServer({ title = "A scripted task" } = {}) {
  const requests: ModelRequest[] = [];
  const script: Script[] = [];
  const conversations: { about: string | RegExp; turns: Script[] }[] = [];
  let calls = 0;

  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const path = request.url ?? "/";
    if (/\/models(\?|$)/.test(path)) {
      return json(response, 200, {
        data: [
          { id: "velmo/pro", name: "Velmo Pro" },
          { id: "velmo/fast", name: "Velmo Fast" },
        ],
      });
    }
    if (!/\/chat\/completions(\?|$)/.test(path)) return json(response, 404, { error: { message: `No model answers ${path}.` } });
    const body = JSON.parse(Buffer.concat(chunks).toString("utf8")) as ModelRequest["body"];
    const asked = describe(path, request.headers, body, response);
    requests.push(asked);
    const turn = asked.isTitle ? { text: title } : await nextTurn(asked);
    if (turn.fails) {
      const { status, type = "application/json", retryAfter } = turn.fails;
      response.writeHead(status, {
        "content-type": type,
        ...(retryAfter !== undefined && { "retry-after": String(retryAfter) }),
      });
      response.end(turn.fails.body);
    } else if (body.stream) await stream(response, body.model, turn);
    else json(response, 200, whole(body.model, turn));
  });

  async function close() {
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }
  atEnd(close);

  /** The turns of the conversation that it belongs to, then the common script; a model without a script says so. */
  async function nextTurn(asked: ModelRequest): Promise<Turn> {
    const opening = asked.body.messages
      .filter(({ role }) => role === "user")
      .map(textOf)
      .join("\n");
    const own = conversations.find(
      ({ about, turns }) => turns.length && (typeof about === "string" ? opening.includes(about) : about.test(opening)),
    );
    const next = (own?.turns ?? script).shift() ?? { text: "The script has no more turns." };
    return typeof next === "function" ? next(asked) : next;
  }

  function toolCalls({ calls: wanted = [] }: Turn) {
    return wanted.map(({ name, args }, index) => ({
      index,
      id: `call_${++calls}`,
      type: "function",
      function: { name, arguments: JSON.stringify(args) },
    }));
  }

  function whole(model: string, turn: Turn) {
    const wanted = toolCalls(turn);
    const message = {
      role: "assistant",
      content: [turn.text ?? ""].flat().join(""),
      ...(wanted.length && { tool_calls: wanted }),
    };
    const choice = { index: 0, message, finish_reason: wanted.length ? "tool_calls" : "stop" };
    return { id: "answer", object: "chat.completion", created: 0, model, choices: [choice], usage: usageOf(turn) };
  }

  async function stream(response: ServerResponse, model: string, turn: Turn) {
    response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
    const send = (delta: object, finish_reason: string | null = null, usage?: object) => {
      const choices = [{ index: 0, delta, finish_reason }];
      const chunk = { id: "answer", object: "chat.completion.chunk", created: 0, model, choices, ...(usage && { usage }) };
      response.write(`data: ${JSON.stringify(chunk)}\n\n`);
    };
    send({ role: "assistant", content: "" });
    if (turn.reasoning) send({ reasoning_content: turn.reasoning });
    for (const piece of [turn.text ?? []].flat()) {
      send({ content: piece });
      // Each piece travels on its own, as a real model's words do.
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    if (turn.until) await Promise.race([turn.until, new Promise((resolve) => response.once("close", resolve))]);
    if (turn.breaksOff) return response.destroy();
    const wanted = toolCalls(turn);
    if (turn.callsUntil) {
      const cut = ({ function: { arguments: text } }: (typeof wanted)[number]) => Math.floor(text.length / 2);
      const part = (call: (typeof wanted)[number], from: number, to?: number) => ({
        arguments: call.function.arguments.slice(from, to),
      });
      send({ tool_calls: wanted.map((call) => ({ ...call, function: { ...call.function, ...part(call, 0, cut(call)) } })) });
      await turn.callsUntil;
      send({ tool_calls: wanted.map((call) => ({ index: call.index, function: part(call, cut(call)) })) });
    } else if (wanted.length) send({ tool_calls: wanted });
    send({}, wanted.length ? "tool_calls" : "stop", usageOf(turn));
    response.end("data: [DONE]\n\n");
  }

  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    /** The base address: `/chat/completions` and `/models` follow it. */
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    /** Every request for a completion so far, titles too. */
    requests,
    /** The requests of real work, without those for a title. */
    work: () => requests.filter(({ isTitle }) => !isTitle),
    /** What it answers next, one turn for each request. */
    say: (...turns: Script[]) => void script.push(...turns),
    /** The turns of one conversation: the one in which the person says this. For tasks that run side by side. */
    sayAbout: (about: string | RegExp, ...turns: Script[]) => void conversations.push({ about, turns }),
    /** Forgets what was scripted and recorded. */
    reset() {
      for (const list of [requests, script, conversations]) list.length = 0;
    },
    close,
  };
}

/** A model for one test, which the servers that begin after it ask. */
export async function startModel() {
  const model = await startModelServer();
  vi.stubEnv("VELMO_TEST_MODEL_URL", model.url);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await model.close();
  });
  return model;
}

export type ModelServer = Awaited<ReturnType<typeof startModelServer>>;

const usageOf = ({ tokens = 120 }: Turn) => ({
  prompt_tokens: tokens - 20,
  completion_tokens: 20,
  total_tokens: tokens,
});

/** How the workspace stands, which its server says after everything else. */
const isNote = (message: ChatMessage) => textOf(message).startsWith("(The workspace now,");

function describe(
  path: string,
  headers: IncomingHttpHeaders,
  body: ModelRequest["body"],
  response: ServerResponse,
): ModelRequest {
  const { messages, tools = [] } = body;
  const instructions = messages
    .filter(({ role }) => role === "system")
    .map(textOf)
    .join("\n");
  const lastAnswer = messages.findLastIndex(({ role }) => role === "assistant");
  return {
    path,
    headers,
    body,
    isTitle: !tools.length && /\btitle\b/i.test(instructions),
    tools: tools.map((tool) => tool.function.name),
    said: textOf(messages.findLast((message) => message.role === "user" && !isNote(message)) ?? { role: "user" }),
    results: messages
      .slice(lastAnswer + 1)
      .filter(({ role }) => role === "tool")
      .map(textOf),
    finished: new Promise((resolve) => response.once("close", () => resolve(response.writableFinished))),
  };
}

function json(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(body));
}
