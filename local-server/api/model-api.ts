/*
 * Answers HTTP requests for completions and lists of models in the formats of OpenAI and Anthropic
 * clients. `answer` selects the format, finds the account of the key and passes requests for
 * completions to `complete`. Anthropic requests are converted to the chat format first, so the
 * model is called in the same way for both, and only the response differs again. These steps
 * report failures by throwing; `answer` catches them and turns them into a status and an error
 * record in the caller's format.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { isRecord } from "../../app/common/is-record.ts";
import { sendJson } from "../../app/common/loopback-server.ts";
import type { Model } from "../../server-api/index.ts";
import { parseUntrustedJson, readJsonBody } from "../json-parts.ts";
import { joinAccount, measureStream } from "../memory-quota.ts";
import { type Ai, type Allowance, failureText } from "../models/ai.ts";
import { events } from "../models/model-stream.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import { ApiFailure, type ApiFormat, failureRecord } from "./api-failure.ts";
import { type ApiKeys, type KeyKind, keyIn } from "./api-keys.ts";
import { chatRequestOf, messageOf, messageStream } from "./messages-format.ts";
import { type Completion, chatStream, completionOf } from "./openai-format.ts";

/**
 * Images are sent as base64 within the JSON, which turns 3 bytes into 4 characters, so these
 * 52,428,800 bytes hold at most about 39 million bytes of image data.
 */
const MAX_BODY_BYTES = 50 * 1024 * 1024;

const MODELS_OFF = "The models are off until whoever runs this server sees to it.";

/** One entry point of the API: which keys it accepts, and who pays. */
type EntryPoint = {
  kind: KeyKind;
  /** Throws if the account may not use the API now. */
  admit?: (accountId: string) => void;
  /** Never a team's allowance: teams pay only for work in the studio. */
  pays: Allowance;
  /** An additional name for the first model. */
  alias?: string;
};

/** The models as an HTTP API for people's own programs, in the formats of existing clients. */
export function createModelApi({ ai, keys }: { ai: Ai; keys: ApiKeys }) {
  // The order matters: an account that `admit` refuses doesn't get its key marked as used, and the
  // request is assigned to the account before its body is read.
  function accountOf(request: IncomingMessage, { kind, admit }: EntryPoint): string {
    const key = keyIn(request);
    if (!key) throw new ApiFailure(401, "Missing API key.");
    const accountId = keys.ownerOf(key, kind);
    if (!accountId) throw new ApiFailure(401, "Invalid API key.");
    joinAccount(request, accountId);
    admit?.(accountId);
    keys.used(key);
    return accountId;
  }
  function modelNamed(accountId: string, name: unknown, alias?: string): Model {
    const models = ai.modelsOf(accountId);
    // A request without a model gets the account's first one. `null` isn't the same as no name: it
    // matches nothing and ends in the 404 below, as does any name if the account has no models.
    const model = name === undefined || name === alias ? models[0] : models.find(({ id }) => id === name);
    const usable = models.map(({ id }) => id).join(", ") || "none";
    if (!model) throw new ApiFailure(404, `No model is called “${name ?? ""}”. You can use: ${usable}.`);
    return model;
  }

  async function complete(
    door: EntryPoint,
    format: ApiFormat,
    accountId: string,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
    const sent = await readJsonBody(request, MAX_BODY_BYTES);
    const asked = format === "anthropic" ? chatRequestOf(sent) : sent;
    if (!Array.isArray(asked.messages) || !asked.messages.length)
      throw new ApiFailure(400, "“messages” needs at least one message.");
    const { id: model, name } = modelNamed(accountId, sent.model, door.alias);
    if (ai.off) throw new ApiFailure(503, MODELS_OFF);
    const messages = [{ role: "system", content: `You are ${name}, a model of Velmo.` }, ...asked.messages];

    // Stops the model when the client disconnects. `close` also follows a normal end, when there
    // is nothing left to stop.
    const gone = new AbortController();
    response.once("close", () => gone.abort());
    try {
      // The checked id and the extended messages come last, so that they replace those of the
      // caller.
      const answer = await ai.complete(accountId, { ...asked, model, messages }, gone.signal, door.pays);
      const status = answer.statusCode ?? 502;
      if (status >= 400) throw upstreamFailure(status, await text(measureStream(request, answer)));
      const created = Math.floor(Date.now() / 1_000);
      const head = { id: `${format === "openai" ? "gen-" : "msg_"}${randomUUID().replaceAll("-", "")}`, created, model };
      if (!sent.stream) {
        const completion = readCompletion(await text(measureStream(request, answer)));
        return sendJson(response, 200, format === "openai" ? completionOf(head, completion) : messageOf(head, completion));
      }
      // From here on the status is fixed at 200. The headers are flushed so that the client gets
      // them before the model's first chunk.
      response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-store" });
      response.flushHeaders();
      const told =
        format === "openai" ? chatStream(head, events(answer), countsTokens(sent)) : messageStream(head, events(answer));
      for await (const line of told) response.write(line);
      response.end();
    } catch (error) {
      // Once the client has gone, an error such as the one from the abort has nobody left to
      // receive it.
      if (!gone.signal.aborted) throw error;
    }
  }

  return async function answer(door: EntryPoint, path: string, request: IncomingMessage, response: ServerResponse) {
    const { method, headers } = request;
    response.setHeader("access-control-allow-origin", "*");
    // The two completion paths determine their format, whatever the headers say. Other paths, such
    // as `models`, depend on the header.
    const speaksAnthropic = path === "messages" || (path !== "chat/completions" && "anthropic-version" in headers);
    const format: ApiFormat = speaksAnthropic ? "anthropic" : "openai";
    try {
      // Must come before the check of the key: browsers send this preflight request without
      // credentials.
      if (method === "OPTIONS") {
        const allowed = headers["access-control-request-headers"] ?? "authorization, x-api-key, content-type";
        const methods = "GET, POST, OPTIONS";
        response.writeHead(204, { "access-control-allow-methods": methods, "access-control-allow-headers": allowed }).end();
        return;
      }
      const accountId = accountOf(request, door);
      // `await` is needed here: without it, a rejected `complete` would bypass the `catch` below.
      if (method === "POST" && (path === "chat/completions" || path === "messages"))
        return await complete(door, format, accountId, request, response);
      if (method === "GET" && path === "models") return sendJson(response, 200, modelList(format, ai.modelsOf(accountId)));
      if (method === "GET" && path.startsWith("models/"))
        return sendJson(response, 200, modelEntry(format, modelNamed(accountId, nameIn(path))));
      throw new ApiFailure(404, `${method} /${path} is not part of the API.`);
    } catch (error) {
      // After the response has begun, only a reset connection tells the client that it is incomplete.
      if (response.headersSent) response.destroy();
      const status = statusOf(error);
      if (status === 500) console.error(`The API failed at ${path}:`, error);
      const message = status === 500 ? "Something went wrong on the server. Try again." : (error as Error).message;
      // Existing clients retry all 5xx errors, except with this header.
      if (status === 503 && !response.headersSent) response.setHeader("x-should-retry", "false");
      if (!response.headersSent) sendJson(response, status, failureRecord(format, status, message));
    }
  };
}

/**
 * `UsageLimit` means that the caller's own allowance is used up. A provider's 402 arrives as an
 * `ApiFailure` with 503 instead.
 */
function statusOf(error: unknown): number {
  if (error instanceof ApiFailure) return error.status;
  if (error instanceof UsageLimit) return 402;
  return error instanceof PublicError ? 502 : 500;
}
/**
 * Converts a provider's error for the caller, who has no account there. Shows the provider's message only if the request itself was
 * invalid.
 */
function upstreamFailure(status: number, body: string): ApiFailure {
  // The provider refuses the server's account here, not the caller's. Passing on its 401 would
  // suggest that the caller's API key is invalid.
  if ([401, 402, 403].includes(status)) return new ApiFailure(503, MODELS_OFF);
  if (status === 429) return new ApiFailure(429, "The models are busy. Try again in a moment.");
  if (status >= 500) return new ApiFailure(502, "The model didn’t answer. Try again.");
  return new ApiFailure(400, failureText(status, body));
}

function readCompletion(body: string): Completion {
  try {
    const completion = parseUntrustedJson(body) as Completion;
    // An answer such as `{"choices":[]}` makes this line throw, which leads to the same 502 as
    // invalid JSON.
    if (completion.choices[0]!.message) return completion;
  } catch {
    // Throws below.
  }
  throw new ApiFailure(502, "The model’s answer could not be read. Try again.");
}
const countsTokens = ({ stream_options: options }: Record<string, unknown>) =>
  isRecord(options) && options.include_usage === true;

/**
 * `velmo%2Ffast` becomes `velmo/fast`. An invalid escape such as `%zz` makes decoding throw; the
 * name is then used as it is and gets a 404 instead of a 500.
 */
function nameIn(path: string): string {
  const name = path.slice("models/".length);
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
const modelEntry = (format: ApiFormat, { id, name }: Model) =>
  format === "openai"
    ? { id, object: "model", created: 0, owned_by: "velmo", name }
    : { type: "model", id, display_name: name, created_at: "1970-01-01T00:00:00Z" };
function modelList(format: ApiFormat, models: Model[]) {
  const data = models.map((model) => modelEntry(format, model));
  if (format === "openai") return { object: "list", data };
  return { data, has_more: false, first_id: models[0]?.id ?? null, last_id: models.at(-1)?.id ?? null };
}
