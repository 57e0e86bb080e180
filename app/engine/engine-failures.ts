/** What is sent to the engine stays small enough to store, and its failures are told in words a person can use. */
import { boundOutput } from "../common/bound-output.ts";
import { formatSessionStorageError } from "../common/session-storage-error.ts";

/** A message for the engine whose long texts are cut, so that none is too large to be stored. */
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

/** The error of a failed engine call. Of the engine's answer it keeps three short details and nothing else. */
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
    // A proxy's page or an empty answer says nothing more than the status.
  }
  const details = [data?.name, data?.code, data?.message].filter(Boolean).join(": ");
  const error = new Error(`${what} answered ${answer.status}${details ? ` (${details})` : ""}`);
  return Object.assign(error, { status: answer.status }, data && { data });
}

/** Runs a write whose storage failure must not end the caller's work. Every other failure is thrown on. */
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
