/** The workspace's calls to the engine's own HTTP interface. */
import type { BaseWindow } from "electron";
import { boundSessionPayload, engineHttpError } from "./engine-failures.ts";

const CALL_TIMEOUT = 15_000;

export type EngineAccess = {
  /** The engine's origin. With a window it is started when needed; without one only a running engine answers. */
  getOrigin: (window: BaseWindow | null) => Promise<string | null>;
  /** What every request to the engine must carry. */
  getAuthorization: () => string | null;
  /** Gives a message to a task the tools and instructions that it needs. */
  scopeMessage?: (sessionId: string, message: unknown) => unknown;
};

type CallOptions = { dir?: string | null; body?: unknown; timeout?: number; window?: BaseWindow | null };

export function createEngineClient({ getOrigin, getAuthorization, scopeMessage = (_id, message) => message }: EngineAccess) {
  const headers = (more: Record<string, string> = {}) => {
    const authorization = getAuthorization();
    return authorization ? { authorization, ...more } : more;
  };

  /** The answer's content, or null when it is empty. Fails with an error that says what failed. */
  async function call<Answer>(method: "GET" | "POST", route: string, options: CallOptions = {}): Promise<Answer | null> {
    const { dir, body, timeout = CALL_TIMEOUT, window = null } = options;
    const origin = await getOrigin(window);
    if (!origin) throw new Error("Velmo Code is not running yet.");
    const url = new URL(route, origin);
    if (dir) url.searchParams.set("directory", dir);
    const answer = await fetch(url, {
      method,
      headers: headers(body === undefined ? {} : { "content-type": "application/json" }),
      body: body === undefined ? undefined : JSON.stringify(boundSessionPayload(body)),
      signal: AbortSignal.timeout(timeout),
    });
    if (!answer.ok) throw await engineHttpError(answer, `${method} ${route}`);
    const text = await answer.text();
    return text ? JSON.parse(text) : null;
  }

  return {
    call,
    headers,
    getOrigin,
    /** Sends a text into a task. The application's own words are `synthetic`: the agent reads them, the person did not say them. */
    say: (sessionId: string, dir: string | null, text: string, { synthetic = false } = {}) =>
      call("POST", `${sessionRoute(sessionId)}/prompt_async`, {
        dir,
        body: scopeMessage(sessionId, { parts: [{ type: "text", text, ...(synthetic && { synthetic }) }] }),
      }),
  };
}

export type EngineClient = ReturnType<typeof createEngineClient>;
export const sessionRoute = (id: string) => `/session/${encodeURIComponent(id)}`;
