/**
 * A scripted model server for journeys, with the chat completions API, streamed or not.
 *
 *   const model = await startModelServer();
 *   model.say({ calls: [{ name: "bash", args: { command: "ls", description: "Lists files" } }] }, { text: "Two files." });
 *   const app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished, vi } from "vitest";
import { afterFile } from "./test-cleanup.ts";

export type ToolCall = { name: string; args: Record<string, unknown> };
export type Turn = {
  /** The answer's text; an array is streamed piece by piece. */
  text?: string | string[];
  reasoning?: string;
  calls?: ToolCall[];
  /** Sends the text, then keeps the response open until this settles or the client disconnects. */
  until?: Promise<unknown>;
  /** Sends half of each tool call, then waits for this. */
  callsUntil?: Promise<unknown>;
  /** Sends the text, then drops the connection. */
  breaksOff?: boolean;
  /** The number of tokens in the chat, as the model reports it. */
  tokens?: number;
  /** The cost in US dollars, as some providers report it. */
  cost?: number;
  /** Responds with this error of the model's provider instead. */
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
  /** Whether the request only asks for a title of the conversation. */
  isTitle: boolean;
  /** The names of the offered tools. */
  tools: string[];
  /** The person's last message. */
  said: string;
  /** The results of the latest tool calls, oldest first. */
  results: string[];
  /** Resolves with true when the whole response was sent, or false if the client disconnected. */
  finished: Promise<boolean>;
};

const messageText = ({ content }: ChatMessage) =>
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
  afterFile(close);

  /** Uses the turns of the request's conversation first, then the common script. Without either, the answer says so. */
  async function nextTurn(asked: ModelRequest): Promise<Turn> {
    const opening = asked.body.messages
      .filter(({ role }) => role === "user")
      .map(messageText)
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
      // Sends each piece separately, like a real model.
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
    /** The base URL, without `/chat/completions` and `/models`. */
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    /** All completion requests so far, including those for titles. */
    requests,
    /** The requests without those for titles. */
    work: () => requests.filter(({ isTitle }) => !isTitle),
    /** Adds turns to the script, one per request. */
    say: (...turns: Script[]) => void script.push(...turns),
    /** Adds turns for the conversation that starts with this message. Use this for tasks that run in parallel. */
    sayAbout: (about: string | RegExp, ...turns: Script[]) => void conversations.push({ about, turns }),
    /** Clears the scripts and the recorded requests. */
    reset() {
      for (const list of [requests, script, conversations]) list.length = 0;
    },
    close,
  };
}

/** A model for one test. Servers that start afterwards use it. */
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

const usageOf = ({ tokens = 120, cost }: Turn) => ({
  prompt_tokens: tokens - 20,
  completion_tokens: 20,
  total_tokens: tokens,
  ...(cost !== undefined && { cost }),
});

/** Whether the message is the workspace's state, which the server appends to each request. */
const isNote = (message: ChatMessage) => messageText(message).startsWith("(The workspace now,");

function describe(
  path: string,
  headers: IncomingHttpHeaders,
  body: ModelRequest["body"],
  response: ServerResponse,
): ModelRequest {
  const { messages, tools = [] } = body;
  const instructions = messages
    .filter(({ role }) => role === "system")
    .map(messageText)
    .join("\n");
  const lastAnswer = messages.findLastIndex(({ role }) => role === "assistant");
  return {
    path,
    headers,
    body,
    isTitle: !tools.length && /\btitle\b/i.test(instructions),
    tools: tools.map((tool) => tool.function.name),
    said: messageText(messages.findLast((message) => message.role === "user" && !isNote(message)) ?? { role: "user" }),
    results: messages
      .slice(lastAnswer + 1)
      .filter(({ role }) => role === "tool")
      .map(messageText),
    finished: new Promise((resolve) => response.once("close", () => resolve(response.writableFinished))),
  };
}

function json(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(body));
}
