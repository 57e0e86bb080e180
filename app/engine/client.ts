/** HTTP client for the engine's API. */
import type { BaseWindow } from "electron";
import type { Engine } from "./engine.ts";
import { boundSessionPayload, engineHttpError } from "./engine-failures.ts";

export type EngineAccess = Pick<Engine, "codeServerOrigin" | "engineHeaders" | "ensureCodeAgent"> & {
  /** Adds the tools and instructions that a message needs. */
  scopeMessage?: (sessionId: string, message: unknown, dir: string | null) => unknown;
  /** Waits until a task can accept a message. Throws if it can't. */
  readyFor?: (sessionId: string, dir: string | null, message: { fromPerson: boolean }) => Promise<unknown>;
};

type CallOptions = {
  dir?: string | null;
  body?: unknown;
  /** In ms. By default, a call ends only with the engine's response or exit: a busy engine still handles it. */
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
  /** Returns the engine's origin. With a window the engine is started if needed; without one the result is null unless it runs. */
  const getOrigin = async (window: BaseWindow | null) => codeServerOrigin() ?? (window && (await ensureCodeAgent(window)).origin);

  /** Returns the parsed response, or null if it is empty. Throws an error that names the request that failed. */
  async function call<Answer>(
    method: "GET" | "POST" | "PATCH",
    route: string,
    options: CallOptions = {},
  ): Promise<Answer | null> {
    const { dir, body, timeout = 0, window = null } = options;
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
     * Sends a text to a task. `synthetic` marks text that the application wrote: the agent reads it, but the person didn't say it.
     * `forAgent` adds such a text to the person's message. `fromPerson` marks messages that the person sent with a button: only they continue a
     * stopped task, and let the agent use a browser tab again that the person has taken over.
     */
    async say(
      sessionId: string,
      dir: string | null,
      text: string,
      { synthetic = false, forAgent = "", fromPerson = false } = {},
    ) {
      await readyFor(sessionId, dir, { fromPerson });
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
