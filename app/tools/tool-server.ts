/*
 * Answers JSON-RPC messages sent by HTTP POST and runs the tools of a `ToolSpec` for them. A
 * request passes the token check, the method check and the size limit, then each of its messages
 * is dispatched, and a tool call runs under its own stop signal. All requests of a handler share
 * one map of running calls, because a cancellation arrives in a different request than the call it
 * stops. A lost connection stops the calls of that request too.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { bearerMatches, keepAlive, type ListenOptions, listenOnLoopback, readBody, sendJson } from "../common/loopback-server.ts";
import { runToolCall } from "./call-context.ts";

const MAX_REQUEST = 1_000_000;
/**
 * Ordered from oldest to newest. The last one is offered to clients that ask for an unknown
 * version, so a new version belongs at the end.
 */
const VERSIONS = ["2024-11-05", "2025-03-26", "2025-06-18"];
const STOPPED = "Stopped: this call was cancelled before it finished.";

/**
 * The answer to `tools/list` contains these objects unchanged, so a field that is added here
 * reaches the engine.
 */
export type ToolDescriptor = {
  name: string;
  title?: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** Hints for the client, such as `readOnlyHint`. */
  annotations?: Record<string, boolean>;
};
export type ToolContent =
  { type: "text"; text: string } | { type: "image"; data: string; mimeType: string } | { type: string; [field: string]: unknown };
/**
 * `content` takes precedence over `text`. If both are missing, the agent gets one empty text.
 */
export type ToolResult = { text?: string; content?: ToolContent[]; isError?: boolean };
export type ToolArguments = Record<string, unknown>;

/** The tools of one server for the engine. If `call` throws, the agent reads the error message. */
export type ToolSpec = {
  name: string;
  title: string;
  tools: readonly ToolDescriptor[];
  call: (tool: string, args: ToolArguments) => Promise<ToolResult>;
  version?: string;
  /** Whether the response to an invalid request contains the parser's error. */
  tellsWhy?: boolean;
};
export type ToolServer = { url: string; token: string; close: () => Promise<void> };

type RpcId = string | number | null;
/**
 * A message without an `id` is a notification and gets no reply. An `id` of null is not the same
 * as a missing one: it is answered.
 */
type Message = { id?: RpcId; method?: unknown; params?: Record<string, unknown> };
type RpcReply = { jsonrpc: "2.0"; id: RpcId } & ({ result: unknown } | { error: { code: number; message: string } });
/** The running calls, by `callKey`. */
type InFlight = Map<string, AbortController>;
type RpcContext = { signal: AbortSignal; inflight: InFlight; client: string };
/** Identifies a call. Different clients use the same ids. */
const callKey = (client: string, id: unknown) => JSON.stringify([client, id]);

const failure = (id: RpcId, code: number, message: string): RpcReply => ({ jsonrpc: "2.0", id, error: { code, message } });
const textContent = (text: string): ToolContent[] => [{ type: "text", text }];

/** Starts an MCP server on this computer that gives the engine tools. It needs a token. Closing the server stops its running calls. */
export async function startToolServer(spec: ToolSpec, options: ListenOptions = {}): Promise<ToolServer> {
  const token = randomBytes(24).toString("hex");
  const server = await listenOnLoopback(createToolHandler(spec, token), options);
  return { url: `${server.url}/mcp`, token, close: server.close };
}

/** Returns the same as a request handler for another HTTP server. */
export function createToolHandler(spec: ToolSpec, token: string) {
  // One map for all requests of this handler. With a map per request, a cancellation would never
  // find its call.
  const inflight: InFlight = new Map();
  return (request: IncomingMessage, response: ServerResponse) => void serve(request, response, { spec, token, inflight });
}

type Serving = { spec: ToolSpec; token: string; inflight: InFlight };
/** Identifies a client. The client gets the value from the response to `initialize`, and sends it with all later requests. */
const CLIENT_HEADER = "mcp-session-id";

async function serve(request: IncomingMessage, response: ServerResponse, { spec, token, inflight }: Serving) {
  if (!bearerMatches(request, token)) return sendJson(response, 401, { error: "unauthorized" });
  // No session is stored, so there is nothing to remove, and running calls go on.
  if (request.method === "DELETE") return sendJson(response, 204);
  if (request.method !== "POST") return sendJson(response, 405, { error: "method not allowed" });
  // The engine disconnects when the person clicks Stop or its timeout for the call is over.
  const hungUp = new AbortController();
  // "close" also follows a complete response, and only an unfinished one means that the client
  // left. The listener is added before the body is read, so a disconnect during the upload counts
  // too.
  response.once("close", () => {
    if (!response.writableFinished) hungUp.abort();
  });
  const body = await readBody(request, MAX_REQUEST);
  let messages: unknown;
  try {
    // A missing body means that it was over the limit. An empty body is still a buffer, and fails
    // in `JSON.parse` instead.
    if (!body) throw new Error("Request too large.");
    messages = JSON.parse(body.toString("utf8"));
  } catch (error) {
    return sendJson(response, 400, failure(null, -32700, spec.tellsWhy ? (error as Error).message : "Parse error"));
  }
  // `flat` treats a single message and a batch alike. Elements may be null here, because they are
  // checked only later.
  const introduces = [messages].flat().some((message) => (message as Message | null)?.method === "initialize");
  // A request with `initialize` gets a new identifier even if it sent one. Clients that send no
  // header share the empty string, so their equal ids collide.
  const client = introduces ? randomBytes(16).toString("hex") : String(request.headers[CLIENT_HEADER] ?? "");
  // This has to come before `keepAlive`, because headers can't be set any more once the response
  // has begun.
  if (introduces) response.setHeader(CLIENT_HEADER, client);
  const context = { signal: hungUp.signal, inflight, client };
  keepAlive(response);
  if (!Array.isArray(messages)) {
    const answer = await handleToolRpc(messages, spec, context);
    return sendJson(response, answer ? 200 : 202, answer);
  }
  // The messages run at the same time, and `Promise.all` keeps the answers in the order of the
  // messages. A call is registered before its first await, so a cancellation later in the same
  // batch finds it.
  const answers = (await Promise.all(messages.map((message) => handleToolRpc(message, spec, context)))).filter(Boolean);
  return sendJson(response, answers.length ? 200 : 202, answers.length ? answers : undefined);
}

/** Handles one message of the engine. Returns undefined for notifications. */
async function handleToolRpc(message: unknown, spec: ToolSpec, context: RpcContext): Promise<RpcReply | undefined> {
  // An array is refused here because only the outermost one is a batch. Without an object there is
  // no id to repeat, so the reply has null.
  if (typeof message !== "object" || message === null || Array.isArray(message)) {
    return failure(null, -32600, "Expected one JSON-RPC object.");
  }
  // The default applies only if `params` is missing. It can still be null, which is why it is read
  // with `?.` below.
  const { id, method, params = {} } = message as Message;
  // Without an id the result is dropped, but the work is done: a `tools/call` notification still
  // runs its tool.
  const answer = (result: unknown): RpcReply | undefined => (id === undefined ? undefined : { jsonrpc: "2.0", id, result });
  switch (method) {
    case "initialize":
      // For example, "2024-11-05" is returned as it is, while "2031-01-01" gets "2025-06-18".
      return answer({
        protocolVersion: VERSIONS.find((version) => version === params?.protocolVersion) ?? VERSIONS.at(-1),
        capabilities: { tools: { listChanged: false } },
        serverInfo: { name: spec.name, title: spec.title, version: spec.version ?? "0.0.0" },
      });
    case "notifications/initialized":
      return undefined;
    case "notifications/cancelled":
      // The key contains the client and keeps the type of the id, so 7 and "7" are different
      // calls. An unknown or finished id has no effect. The stopped call still answers in its own
      // request.
      context.inflight.get(callKey(context.client, params?.requestId))?.abort();
      return undefined;
    case "ping":
      return answer({});
    case "tools/list":
      return answer({ tools: spec.tools });
    case "tools/call": {
      const tool = spec.tools.find(({ name }) => name === params?.name);
      if (!tool) return id === undefined ? undefined : failure(id, -32602, `No tool named ${params?.name}.`);
      return answer(await callTool(tool.name, (params?.arguments ?? {}) as ToolArguments, id, spec, context));
    }
    default:
      return id === undefined ? undefined : failure(id, -32601, `Unknown method ${method}.`);
  }
}

/**
 * Turns errors of the tool into a result with `isError` instead of a JSON-RPC error, so that the
 * agent can read the text and react.
 */
async function callTool(
  tool: string,
  args: ToolArguments,
  id: RpcId | undefined,
  spec: ToolSpec,
  { signal, inflight, client }: RpcContext,
) {
  // Each call has its own controller: a cancellation stops one call of a batch, while a disconnect
  // stops all of them through `signal`.
  const controller = new AbortController();
  const stop = () => controller.abort();
  // A signal that is already aborted sends no further event, so a client that left while its body
  // was being read must be noticed here.
  if (signal.aborted) stop();
  signal.addEventListener("abort", stop, { once: true });
  const key = callKey(client, id);
  // A call without an id can't be named in a cancellation. If a client repeats an id, the later
  // call takes over the entry.
  if (id !== undefined) inflight.set(key, controller);
  try {
    const { text, content, isError } = await runToolCall(controller.signal, async () => spec.call(tool, args), { tool, args });
    // A tool may end normally after it was stopped. Its result is then replaced, so that a partial
    // one doesn't look complete.
    if (controller.signal.aborted) return { isError: true, content: textContent(STOPPED) };
    return { isError: Boolean(isError), content: content ?? textContent(text ?? "") };
  } catch (error) {
    return { isError: true, content: textContent(error instanceof Error ? error.message : String(error)) };
  } finally {
    // The signal belongs to the whole request and may outlive this call in a batch.
    signal.removeEventListener("abort", stop);
    // A later call with the same key may have replaced the entry. Deleting that one would make the
    // later call impossible to cancel.
    if (inflight.get(key) === controller) inflight.delete(key);
  }
}
