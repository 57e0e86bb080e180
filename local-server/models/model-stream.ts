import { randomUUID } from "node:crypto";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { parseUntrustedJson } from "../json-parts.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import { type Ai, type Completion, failureText } from "./ai.ts";

/** A tool call requested by the model. `arguments` is JSON. */
export type ToolRequest = { id: string; name: string; arguments: string };
type Listener = {
  text: (delta: string) => void;
  reasoning: (delta: string) => void;
  toolStarted: (request: ToolRequest) => void;
  toolArguments: (request: ToolRequest, delta: string) => void;
  /** Called before a retry, which discards the partial answer. `seconds` is the delay. Without this callback, there are no retries. */
  busy: (seconds: number) => void;
};
/** A piece of a streamed answer. */
export type Chunk = {
  error?: { message?: string; code?: number | string };
  choices?: {
    finish_reason?: string | null;
    delta?: {
      role?: string;
      content?: string;
      reasoning?: string;
      reasoning_content?: string;
      tool_calls?: null | { index?: number; id?: string; function?: { name?: string; arguments?: string } }[];
    };
  }[];
  /** `cost` is in US dollars. Few providers report it. */
  usage?: { prompt_tokens?: number; completion_tokens?: number; total_tokens?: number; cost?: number };
};

/** The cause of errors whose message comes from the provider. */
export const OF_PROVIDER = { cause: "the model's provider" };

/** The request exceeds the model's context window. */
export class TooLong extends PublicError {
  constructor() {
    super("This is more than the model can read at once. Ask for less, or begin a new chat.");
  }
}
/** Each provider has its own message for this error, usually with the status of any invalid request. */
const TOO_LONG = /context.?(length|window)|too long|maximum[^.]*tokens/i;

/** The provider is overloaded or failed (429 or 5xx). The request can be retried. */
class ProviderBusy extends PublicError {
  /** The delay that the provider asks for (`Retry-After`). NaN if it names none. */
  readonly seconds: number;
  constructor(answered: string, seconds = Number.NaN) {
    super("The model can’t answer at the moment. Try again in a few minutes.");
    console.warn("a model's provider was busy:", answered);
    this.seconds = seconds;
  }
}
const isBusy = (status: unknown) => Number(status) === 429 || Number(status) >= 500;
/** Maximum length of an answer in characters, including reasoning and tool calls. Stops models that never end. */
const LONGEST_ANSWER = 1_000_000;
/** Maximum length of a line in the event stream, in characters. Each chunk searches an unfinished line again, which would block the event loop. */
const MAX_LINE = 10 * LONGEST_ANSWER;
const ENDLESS = "The model didn’t stop writing, so Velmo stopped it. Ask in other words, or choose another model.";
/** Delays in seconds before each retry. */
const RETRY_DELAYS = [2, 5, 10, 20, 40, 60];
const LONGEST_PAUSE = 120;

type Asked = [ai: Ai, accountId: string, body: Record<string, unknown>, signal: AbortSignal, listener?: Partial<Listener>];

/**
 * Calls the model at the account's cost, and streams the answer to the listener. Retries if the provider is busy. Resolves with the whole
 * text, the tool calls, the used tokens, the cost if the provider reports it, and whether the answer was truncated at the model's output
 * limit.
 */
export async function askModel(...asked: Asked) {
  const [, , , signal, { busy } = {}] = asked;
  for (const next of RETRY_DELAYS) {
    try {
      return await askOnce(...asked);
    } catch (error) {
      if (!busy || !(error instanceof ProviderBusy)) throw error;
      const seconds = Number.isFinite(error.seconds) ? error.seconds : next;
      if (seconds > LONGEST_PAUSE) throw error;
      busy(seconds);
      await pause(seconds * 1_000, undefined, { signal });
    }
  }
  return askOnce(...asked);
}

async function askOnce(...[ai, accountId, body, signal, listener = {}]: Asked) {
  const response = await ai.complete(accountId, { ...body, stream: true }, signal);
  const status = response.statusCode ?? 502;
  if (status >= 400) {
    const answer = await text(response);
    if (status === 413 || (status === 400 && TOO_LONG.test(answer))) throw new TooLong();
    const failure = failureText(status, answer);
    if (isBusy(status)) throw new ProviderBusy(failure, Number(response.headers["retry-after"] ?? Number.NaN));
    throw status === 402 ? new UsageLimit(failure, OF_PROVIDER) : new PublicError(failure, OF_PROVIDER);
  }
  try {
    return await readAnswer(response, listener);
  } catch (error) {
    // An error thrown while reading also aborts the response. Only a connection error is worth a retry.
    if (response.errored && !signal.aborted && !(error instanceof PublicError))
      throw new ProviderBusy(`its answer broke off (${response.errored.message})`);
    throw error;
  }
}

/**
 * Whether the id belongs to another tool call with the same index: some providers give all calls the same one. Later pieces of a call may
 * have no id.
 */
export const isOther = (before = "", id = "") => Boolean(before && id && id !== before);

async function readAnswer(response: Completion, listener: Partial<Listener>) {
  const requests: ToolRequest[] = [];
  /** The tool calls that are still being streamed, by index. */
  const open = new Map<number, ToolRequest & { givenId: string }>();
  let said = "";
  let tokens = 0;
  let cost: number | undefined;
  let isCutOff = false;
  let length = 0;
  for await (const { error, choices, usage } of events(response)) {
    if (error && TOO_LONG.test(error.message ?? "")) throw new TooLong();
    if (error && isBusy(error.code)) throw new ProviderBusy(error.message ?? "");
    if (error) throw new PublicError(error.message ?? "The model stopped with an error. Try again.", OF_PROVIDER);
    const { content, reasoning, reasoning_content, tool_calls } = choices?.[0]?.delta ?? {};
    const steps = tool_calls ?? [];
    const thought = reasoning ?? reasoning_content;
    tokens = usage?.total_tokens ?? tokens;
    if (typeof usage?.cost === "number") cost = usage.cost;
    isCutOff ||= choices?.[0]?.finish_reason === "length";
    for (const piece of [content, thought, ...steps.map((call) => call.function?.arguments)]) length += piece?.length ?? 0;
    if (length > LONGEST_ANSWER) throw new PublicError(ENDLESS);
    if (thought) listener.reasoning?.(thought);
    if (content) {
      said += content;
      listener.text?.(content);
    }
    for (const { index = 0, id = "", function: called } of steps) {
      let request = open.get(index);
      if (!request || isOther(request.givenId, id)) {
        request = { id: `call_${randomUUID()}`, givenId: id, name: called?.name ?? "", arguments: "" };
        open.set(index, request);
        requests.push(request);
        listener.toolStarted?.(request);
      }
      if (called?.arguments) {
        request.arguments += called.arguments;
        listener.toolArguments?.(request, called.arguments);
      }
    }
  }
  return { said, requests, tokens, cost, isCutOff };
}

/** Parses the JSON records of a server-sent event stream. */
export async function* events(response: Completion): AsyncGenerator<Chunk> {
  let rest = "";
  for await (const chunk of response.setEncoding("utf8")) {
    const lines = (rest + chunk).split(/\r?\n/);
    rest = lines.pop() ?? "";
    if (rest.length > MAX_LINE) throw new PublicError(ENDLESS);
    for (const line of lines) {
      const data = line.startsWith("data:") ? line.slice(5).trim() : "";
      if (data === "[DONE]") return;
      if (data) yield parseUntrustedJson(data);
    }
  }
}
