/** The workspace's calls to the engine's own HTTP interface. */
import type { BaseWindow } from "electron";
import type { Engine } from "./engine.ts";
import { boundSessionPayload, engineHttpError } from "./engine-failures.ts";

const CALL_TIMEOUT = 15_000;

export type EngineAccess = Pick<Engine, "codeServerOrigin" | "engineHeaders" | "ensureCodeAgent"> & {
  /** Gives a message to a task the tools and instructions that it needs. */
  scopeMessage?: (sessionId: string, message: unknown, dir: string | null) => unknown;
  /** Waits until a task can take a message. */
  readyFor?: (sessionId: string, dir: string | null) => Promise<unknown>;
};

type CallOptions = {
  dir?: string | null;
  body?: unknown;
  /** In ms; 0 waits for as long as it takes. */
  timeout?: number;
  window?: BaseWindow | null;
};

export function createEngineClient(access: EngineAccess) {
  const {
    codeServerOrigin,
    engineHeaders,
    ensureCodeAgent,
    scopeMessage = (_id, message) => message,
    readyFor = async () => {},
  } = access;
  const headers = (more: Record<string, string> = {}) => ({ ...engineHeaders(), ...more });
  /** The engine's origin. With a window it is started when needed; without one only a running engine answers. */
  const getOrigin = async (window: BaseWindow | null) => codeServerOrigin() ?? (window && (await ensureCodeAgent(window)).origin);

  /** The answer's content, or null when it is empty. Fails with an error that says what failed. */
  async function call<Answer>(
    method: "GET" | "POST" | "PATCH",
    route: string,
    options: CallOptions = {},
  ): Promise<Answer | null> {
    const { dir, body, timeout = CALL_TIMEOUT, window = null } = options;
    const origin = await getOrigin(window);
    if (!origin) throw new Error("Velmo Code is not running yet.");
    const url = new URL(route, origin);
    if (dir) url.searchParams.set("directory", dir);
    const answer = await fetch(url, {
      method,
      headers: headers(body === undefined ? {} : { "content-type": "application/json" }),
      body: body === undefined ? undefined : JSON.stringify(boundSessionPayload(body)),
      signal: timeout ? AbortSignal.timeout(timeout) : null,
    });
    if (!answer.ok) throw await engineHttpError(answer, `${method} ${route}`);
    const text = await answer.text();
    return text ? JSON.parse(text) : null;
  }

  return {
    call,
    headers,
    getOrigin,
    /**
     * Sends a text into a task. The application's own words are `synthetic`: the agent reads them, the person did not say them.
     * So is what goes along with the person's text as `forAgent`.
     */
    async say(sessionId: string, dir: string | null, text: string, { synthetic = false, forAgent = "" } = {}) {
      await readyFor(sessionId, dir);
      const parts = [
        { type: "text", text, ...(synthetic && { synthetic }) },
        ...(forAgent ? [{ type: "text", text: forAgent, synthetic: true }] : []),
      ];
      return call("POST", `${sessionRoute(sessionId)}/prompt_async`, {
        dir,
        body: scopeMessage(sessionId, { parts }, dir),
      });
    },
  };
}

export type EngineClient = ReturnType<typeof createEngineClient>;
export const sessionRoute = (id: string) => `/session/${encodeURIComponent(id)}`;
