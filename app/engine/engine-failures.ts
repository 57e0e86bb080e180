/** Limits the size of messages to the engine, and converts the engine's errors into readable text. */
import { boundOutput } from "../common/bound-output.ts";
import { formatSessionStorageError } from "../common/session-storage-error.ts";

/** Returns the message with long texts truncated to `limit` characters, so that the engine can store it. */
export function boundSessionPayload<Body>(body: Body, limit = 200_000): Body {
  const parts = (body as { parts?: unknown } | null | undefined)?.parts;
  if (!Array.isArray(parts)) return body;
  const noun = "message (shortened before sending)";
  return {
    ...body,
    parts: parts.map((part) =>
      part?.type === "text" && typeof part.text === "string"
        ? { ...part, text: boundOutput(part.text, { limit, noun }).text }
        : part,
    ),
  };
}

type Details = { name?: string; code?: string; message?: string };

export type EngineHttpError = Error & { status: number; data?: Details };

/** Returns the error for a failed engine call. Only three short details of the response are included. */
export async function engineHttpError(answer: Response, what: string): Promise<EngineHttpError> {
  let data: Details | undefined;
  try {
    const body = JSON.parse(await answer.text());
    const error = body?.error ?? body;
    const short = (value: unknown) => (typeof value === "string" ? value.slice(0, 300) : undefined);
    data = {
      name: short(error?.name),
      code: short(error?.code ?? error?.data?.code),
      message: short(error?.data?.message ?? error?.message),
    };
  } catch {
    // The response isn't JSON, such as a proxy's error page: the status says enough.
  }
  const details = [data?.name, data?.code, data?.message].filter(Boolean).join(": ");
  const error = new Error(`${what} answered ${answer.status}${details ? ` (${details})` : ""}`);
  return Object.assign(error, { status: answer.status }, data && { data });
}

/** Runs a write and returns its storage errors as a sentence instead of throwing them. All other errors are thrown. */
export async function persistSession<Value>(
  write: () => Promise<Value>,
  { onError }: { onError?: (sentence: string) => void } = {},
): Promise<{ ok: true; value: Value } | { ok: false; error: string }> {
  try {
    return { ok: true, value: await write() };
  } catch (failure) {
    const error = formatSessionStorageError(failure);
    if (!error) throw failure;
    onError?.(error);
    return { ok: false, error };
  }
}
