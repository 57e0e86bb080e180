import { request as httpRequest, type IncomingMessage } from "node:http";
import { request as httpsRequest } from "node:https";
import { pipeline, type Readable, Transform } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { FORWARDED_REQUEST_FIELDS } from "../../app/common/model-request-fields.ts";
import type { Model, ProviderIncident } from "../../server-api/index.ts";
import { parseUntrustedJson } from "../json-parts.ts";
import { publicOnly } from "../public-address.ts";
import { PublicError } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import { TEST_MENU } from "../test-menu.ts";
import type { OwnModels } from "./custom-models.ts";

export type Ai = ReturnType<typeof createAi>;

const MODELS: Model[] = [
  { id: "velmo/pro", name: "Velmo Pro", type: "agent", builtIn: true },
  { id: "velmo/pro-plus", name: "Velmo Pro Plus", type: "agent", builtIn: true },
  { id: "velmo/fast", name: "Velmo Fast", type: "agent", builtIn: true },
];
const OPENROUTER = "https://openrouter.ai/api/v1";
/** OpenRouter chooses the model, unless `modelNames` in the settings names one. */
const ANY_MODEL = "openrouter/auto";
const OFF = `AI is off: this server has no OpenRouter key. Copy your key, then choose “Use OpenRouter Key from Clipboard…” in ${TEST_MENU}.`;

/**
 * Who pays for model calls. `mayAsk` throws if the account has no tokens left besides the `setAside` ones, which are reserved for running
 * calls.
 */
export type Allowance = {
  /** The id of the balance that pays for the account's next call. Accounts that share a balance return the same id. */
  purseOf: (accountId: string) => string;
  mayAsk: (accountId: string, setAside: number) => void;
  /** Charges the balance that `purseOf` returned before the call. The account may have changed to another one since. */
  spend: (accountId: string, tokens: number, purse: string) => void;
};
export type Completion = Readable & Pick<IncomingMessage, "statusCode" | "headers">;

/** Keeps the forwarded fields. Removes tools that the provider would run, such as web search, because they cost extra too. */
function withoutExtras(asked: Record<string, unknown>): Record<string, unknown> {
  const body = Object.fromEntries(Object.entries(asked).filter(([field]) => FORWARDED_REQUEST_FIELDS.includes(field)));
  const functions = Array.isArray(body.tools) ? body.tools.filter((tool) => tool?.type === "function") : [];
  return { ...body, tools: functions.length ? functions : undefined };
}
/** Number of tokens reserved for an answer while it is written. Few answers are longer. */
const TOKENS_PER_ANSWER = 32_000;
const CHARACTERS_PER_TOKEN = 4;
/** Typical number of tokens of an image. Long documents have more. */
const TOKENS_PER_FILE = 1_500;
/** Typical speed of a model. Hidden reasoning can only be estimated by its duration. */
const TOKENS_PER_SECOND = 100;
/** Time in ms between two checks whether a waiting call may begin. */
const POLL_INTERVAL = 200;
/** Fields of a message that contain an image or another file, or its URL. */
const FILE_FIELDS = ["url", "image_url", "file_data", "data"];
/** Estimated number of tokens of a request. */
function estimate(asked: object): number {
  let files = 0;
  const words = JSON.stringify(asked, (name, value) => {
    if (typeof value !== "string" || !FILE_FIELDS.includes(name)) return value;
    files++;
    return "";
  });
  return Math.ceil(words.length / CHARACTERS_PER_TOKEN) + files * TOKENS_PER_FILE;
}

/**
 * Passes a response through, and reports the number of used tokens at its end. The provider sends that number last. If the client
 * disconnects before, reports an estimate, which `estimateNow` returns for the number of received pieces.
 */
function countTokens(estimateNow: (pieces: number) => number, tell: (tokens: number) => void): Transform {
  let tail = "";
  let tokens = 0;
  let pieces = 0;
  let estimated = 0;
  let isTold = false;
  const settle = () => {
    if (!isTold) tell(tokens);
    isTold = true;
  };
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      estimated = estimateNow(++pieces);
      tail += chunk.toString("latin1");
      // Matches only the provider's count: quotes in the model's text are escaped.
      for (const [, count] of tail.matchAll(/"total_tokens"\s*:\s*(\d+)(?=\D)/g)) tokens = Number(count);
      // Report before forwarding the end: the client may request its balance at once.
      if (/(?:^|\n)data: ?\[DONE\]/.test(tail)) settle();
      tail = tail.slice(-100);
      done(null, chunk);
    },
    flush(done) {
      settle();
      done();
    },
    destroy(error, done) {
      tokens ||= estimated;
      settle();
      done(error);
    },
  });
}

const MAX_INCIDENTS = 100;
/** The name of a provider error that the server's administrators must fix. Null if the request was invalid. */
function incidentOf(status: number): string | null {
  const known: Record<number, string> = { 401: "bad_key", 402: "out_of_credits", 403: "bad_key", 429: "rate_limited" };
  return known[status] ?? (status >= 500 ? "server_error" : null);
}

/**
 * Calls language models: those of this server through OpenRouter with the saved key, or a test server. If `aiGateway` is off, people can
 * only use models that they added with their own keys.
 */
export function createAi(options: {
  openrouterKey: string | null;
  testUrl: string | null;
  settings: () => Settings;
  allowance: Allowance;
  own: Pick<OwnModels, "list" | "reach">;
}) {
  const { openrouterKey, testUrl, settings, allowance, own } = options;
  const modelsOf = (accountId: string): Model[] => [...(settings().aiGateway ? MODELS : []), ...own.list(accountId)];
  function modelOf(accountId: string, id: unknown): Model {
    const models = modelsOf(accountId);
    const model = models.find((known) => known.id === id) ?? models[0];
    if (!model) throw new PublicError("No AI model answers you yet. Add one on the page “AI providers”.");
    return model;
  }
  /** Whether the URL of a person's model may only lead to a public address. */
  function isPublicOnly(url: string): boolean {
    const { publicUrl, privateModelUrls } = settings();
    const isListed = privateModelUrls.some((known) => URL.parse(known)?.origin === new URL(url).origin);
    return publicUrl !== null && !isListed;
  }
  const incidents: ProviderIncident[] = [];
  /** Tokens reserved for running calls, by balance. Prevents parallel calls from all using the same last tokens. */
  const setAside = new Map<string, number>();
  /**
   * Reserves tokens for a call, and resolves with the function that ends the reservation and charges the used tokens. Waits while running
   * calls may need all tokens that are left. Throws if none are left.
   */
  async function reserve(accountId: string, tokens: number, pays: Allowance, signal: AbortSignal) {
    for (;;) {
      const purse = pays.purseOf(accountId);
      const others = setAside.get(purse) ?? 0;
      try {
        pays.mayAsk(accountId, others);
      } catch {
        pays.mayAsk(accountId, 0);
        // Poll, because calls that end, bought tokens and a new day all change what is left.
        await pause(POLL_INTERVAL, undefined, { signal });
        continue;
      }
      setAside.set(purse, others + tokens);
      return (used: number) => {
        const rest = setAside.get(purse)! - tokens;
        if (rest) setAside.set(purse, rest);
        else setAside.delete(purse);
        if (used) pays.spend(accountId, used, purse);
      };
    }
  }

  return {
    modelsOf,
    /** The account's model with this id, otherwise its first. */
    modelOf,
    /** Provider errors since the server started, newest last. */
    incidents: incidents as readonly ProviderIncident[],
    /** Why AI is off, or null. */
    get off() {
      return testUrl || openrouterKey || !settings().aiGateway ? null : OFF;
    },

    /**
     * Requests a chat completion. Resolves with the provider's response as soon as it begins. Has no timeout, because a model may think for
     * long: only `signal` ends it. `pays` is charged.
     */
    async complete(
      accountId: string,
      asked: Record<string, unknown>,
      signal: AbortSignal,
      pays: Allowance = allowance,
    ): Promise<Completion> {
      const { id, name } = modelOf(accountId, asked.model);
      const added = own.reach(accountId, id);
      const counted = asked.stream ? { stream_options: { include_usage: true } } : {};
      if (added && !settings().aiGateway) {
        const answer = await send(added.url, { ...asked, ...counted, model: id }, added.token(), signal, isPublicOnly(added.url));
        if (answer.statusCode !== 401 && answer.statusCode !== 403) return answer;
        answer.resume();
        throw new PublicError(`The provider of ${name} refused your API token. Add the model once more, with another one.`);
      }
      if (!testUrl && !openrouterKey) throw new PublicError(OFF);
      // In OpenRouter's model names, a suffix such as ":online" buys extras.
      if (added && id.includes(":"))
        throw new PublicError(`“${id}” can’t be used here. Add the model without “:” and what follows.`);
      const body = withoutExtras(asked);
      const question = estimate(body);
      const charge = await reserve(accountId, question + TOKENS_PER_ANSWER, pays, signal);
      // When the model began to work. A streamed response begins at that time, other responses only after the model has finished.
      let start = asked.stream ? Number.POSITIVE_INFINITY : performance.now();
      const estimateNow = (pieces = 0) =>
        question + Math.max(pieces, Math.ceil(((performance.now() - start) / 1_000) * TOKENS_PER_SECOND));
      // The provider also charges for calls whose client disconnects before the answer begins.
      const settle = (tokens: number) => charge(tokens || (signal.aborted ? estimateNow() : 0));
      const inGateway = added ? `${added.provider}/${id}` : id;
      const model = testUrl || added ? inGateway : (settings().modelNames[id] ?? ANY_MODEL);
      const url = `${testUrl ?? OPENROUTER}/chat/completions`;
      const answer = await send(url, { ...body, ...counted, model }, testUrl ? "" : openrouterKey!, signal).catch((error) => {
        settle(0);
        throw error;
      });
      start = Math.min(start, performance.now());
      const { statusCode: upstreamStatus = 502 } = answer;
      const kind = incidentOf(upstreamStatus);
      if (kind) incidents.push({ at: Date.now(), kind, source: name, upstreamStatus });
      if (incidents.length > MAX_INCIDENTS) incidents.shift();
      const passed = pipeline(
        answer,
        countTokens(estimateNow, settle),
        // Errors are handled by the reader of the stream.
        () => {},
      );
      return Object.assign(passed, { statusCode: answer.statusCode, headers: answer.headers });
    },
  };
}

/** Sends the request. Resolves as soon as the response begins. */
async function send(
  url: string,
  body: object,
  token: string,
  signal: AbortSignal,
  isPublicOnly = false,
): Promise<IncomingMessage> {
  const content = Buffer.from(JSON.stringify(body));
  const limits = isPublicOnly ? publicOnly(new URL(url)) : {};
  return new Promise((resolve, reject) => {
    const outgoing = (url.startsWith("https:") ? httpsRequest : httpRequest)(url, {
      ...limits,
      method: "POST",
      signal,
      headers: {
        "content-type": "application/json",
        "content-length": content.length,
        ...(token && { authorization: `Bearer ${token}` }),
      },
    });
    outgoing.once("response", resolve);
    outgoing.once("error", (error) => {
      reject(
        signal.aborted || error instanceof PublicError
          ? error
          : new PublicError("The model service could not be reached. Check the connection and try again."),
      );
    });
    outgoing.end(content);
  });
}

/** The message in a provider's error response. */
export function failureText(status: number, body: string): string {
  if (status === 401 || status === 403) return `OpenRouter refused the saved key. Save another one from ${TEST_MENU}.`;
  try {
    const { error, message } = parseUntrustedJson(body);
    const text = typeof error === "string" ? error : (error?.message ?? message);
    if (typeof text === "string" && text.trim()) return text.trim().slice(0, 300);
  } catch {
    // Not JSON, for example the error page of a proxy.
  }
  return `The model service answered with an error (HTTP ${status}). Try again.`;
}
