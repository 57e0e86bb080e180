import { request as httpRequest, type IncomingMessage } from "node:http";
import { request as httpsRequest } from "node:https";
import { pipeline, type Readable, Transform } from "node:stream";
import type { Model, ProviderIncident } from "../../server-api/index.ts";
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
/** Lets OpenRouter choose; `modelNames` in the settings names a model of one's own. */
const ANY_MODEL = "openrouter/auto";
const OFF = `AI is off: this server has no OpenRouter key. Copy your key, then choose “Use OpenRouter Key from Clipboard…” in ${TEST_MENU}.`;

/** Who pays for models. `mayAsk` throws for somebody who has nothing left beside the tokens that are set aside. */
export type Allowance = {
  /** Names what an account's next question is paid from. Whoever shares it has the same name for it. */
  purseOf: (accountId: string) => string;
  mayAsk: (accountId: string, setAside: number) => void;
  spend: (accountId: string, tokens: number) => void;
};
export type Completion = Readable & Pick<IncomingMessage, "statusCode" | "headers">;

const CHARACTERS_PER_TOKEN = 4;
/** About how many tokens a question takes, without its pictures and files. */
function estimate(asked: object): number {
  const isFile = (name: string, value: unknown) =>
    name === "input_audio" || (typeof value === "string" && value.startsWith("data:"));
  const words = JSON.stringify(asked, (name, value) => (isFile(name, value) ? "" : value));
  return Math.ceil(words.length / CHARACTERS_PER_TOKEN);
}

/**
 * Lets an answer through, and tells at its end how many tokens it took. The provider says so last: whoever hangs up before pays for
 * the question as it was estimated, and for each piece of the answer.
 */
function countTokens(question: number, tell: (tokens: number) => void): Transform {
  let tail = "";
  let tokens = 0;
  let pieces = 0;
  let isTold = false;
  const settle = () => {
    if (!isTold) tell(tokens);
    isTold = true;
  };
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      pieces++;
      tail += chunk.toString("latin1");
      // In what a model says, the quotes are escaped.
      for (const [, count] of tail.matchAll(/"total_tokens"\s*:\s*(\d+)(?=\D)/g)) tokens = Number(count);
      // Whoever reads the end may ask at once what is left.
      if (/(?:^|\n)data: ?\[DONE\]/.test(tail)) settle();
      tail = tail.slice(-100);
      done(null, chunk);
    },
    flush(done) {
      settle();
      done();
    },
    destroy(error, done) {
      if (!tokens && pieces) tokens = question + pieces;
      settle();
      done(error);
    },
  });
}

const MAX_INCIDENTS = 100;
/** What the provider refuses for reasons of the deployment's own; null for a request that was at fault. */
function incidentOf(status: number): string | null {
  const known: Record<number, string> = { 401: "bad_key", 402: "out_of_credits", 403: "bad_key", 429: "rate_limited" };
  return known[status] ?? (status >= 500 ? "server_error" : null);
}

/**
 * The models that answer people. Those of this server are OpenRouter's, paid with the saved key, or a test's own. Where
 * `aiGateway` is off, everybody has only what they added, and pays for it themselves.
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
  const incidents: ProviderIncident[] = [];
  /** What the unanswered questions will take at least from each purse, so that calls side by side don't all spend its last tokens. */
  const setAside = new Map<string, number>();

  return {
    modelsOf,
    /** The account's model with this id, else its first. */
    modelOf,
    /** When the provider refused since this server started, the newest last. */
    incidents: incidents as readonly ProviderIncident[],
    /** Why nothing is answered, or null. */
    get off() {
      return testUrl || openrouterKey || !settings().aiGateway ? null : OFF;
    },

    /**
     * Asks for a chat completion and gives the provider's answer as soon as it begins. It may take as long as the model
     * thinks; only the signal ends it. The account's tokens pay for it, or others that it has.
     */
    async complete(
      accountId: string,
      body: Record<string, unknown>,
      signal: AbortSignal,
      pays: Allowance = allowance,
    ): Promise<Completion> {
      const { id, name } = modelOf(accountId, body.model);
      const added = own.reach(accountId, id);
      const counted = body.stream ? { stream_options: { include_usage: true } } : {};
      if (added && !settings().aiGateway) {
        const answer = await send(added.url, { ...body, ...counted, model: id }, added.token(), signal);
        if (answer.statusCode !== 401 && answer.statusCode !== 403) return answer;
        answer.resume();
        throw new PublicError(`The provider of ${name} refused your API token. Add the model once more, with another one.`);
      }
      if (!testUrl && !openrouterKey) throw new PublicError(OFF);
      const purse = pays.purseOf(accountId);
      pays.mayAsk(accountId, setAside.get(purse) ?? 0);
      const question = estimate(body);
      setAside.set(purse, (setAside.get(purse) ?? 0) + question);
      const settle = (tokens: number) => {
        const others = setAside.get(purse)! - question;
        if (others) setAside.set(purse, others);
        else setAside.delete(purse);
        if (tokens) pays.spend(accountId, tokens);
      };
      const inGateway = added ? `${added.provider}/${id}` : id;
      const model = testUrl || added ? inGateway : (settings().modelNames[id] ?? ANY_MODEL);
      const url = `${testUrl ?? OPENROUTER}/chat/completions`;
      const answer = await send(url, { ...body, ...counted, model }, testUrl ? "" : openrouterKey!, signal).catch((error) => {
        settle(0);
        throw error;
      });
      const { statusCode: upstreamStatus = 502 } = answer;
      const kind = incidentOf(upstreamStatus);
      if (kind) incidents.push({ at: Date.now(), kind, source: name, upstreamStatus });
      if (incidents.length > MAX_INCIDENTS) incidents.shift();
      const passed = pipeline(
        answer,
        countTokens(question, settle),
        // Whoever reads it hears of its end.
        () => {},
      );
      return Object.assign(passed, { statusCode: answer.statusCode, headers: answer.headers });
    },
  };
}

/** Gives a provider's answer as soon as it begins. */
function send(url: string, body: object, token: string, signal: AbortSignal): Promise<IncomingMessage> {
  const content = Buffer.from(JSON.stringify(body));
  return new Promise((resolve, reject) => {
    const outgoing = (url.startsWith("https:") ? httpsRequest : httpRequest)(url, {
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
        signal.aborted ? error : new PublicError("The model service could not be reached. Check the connection and try again."),
      );
    });
    outgoing.end(content);
  });
}

/** The one sentence in a provider's failure. */
export function failureText(status: number, body: string): string {
  if (status === 401 || status === 403) return `OpenRouter refused the saved key. Save another one from ${TEST_MENU}.`;
  try {
    const { error, message } = JSON.parse(body);
    const text = typeof error === "string" ? error : (error?.message ?? message);
    if (typeof text === "string" && text.trim()) return text.trim().slice(0, 300);
  } catch {
    // Not JSON: a page of some proxy between here and the provider.
  }
  return `The model service answered with an error (HTTP ${status}). Try again.`;
}
