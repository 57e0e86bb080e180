/** Messages for errors of the engine, and for long silence during a task. */

import type { EngineStatus } from "../../bridge/records.ts";
import { REPEATED } from "../../bridge/tool-call-errors.ts";
import { isRecord } from "../../common/is-record.ts";
import { formatSessionStorageError } from "../../common/session-storage-error.ts";

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
/** Unwraps the message of an error that was serialized as JSON, up to three levels deep. */
function unwrapMessage(text: string, depth = 3): string {
  if (!text.startsWith("{") || !depth) return text;
  try {
    const inner: unknown = JSON.parse(text);
    if (!isRecord(inner)) return "";
    return unwrapMessage(trimmed(isRecord(inner.error) ? inner.error.message : inner.error) || trimmed(inner.message), depth - 1);
  } catch {
    return "";
  }
}
/** Removes the stack trace. */
const withoutStack = (text: string) => text.replace(/\n\s+at \S[\s\S]*$/, "");
const isUninformative = (text: string) => !text || /^(error|unknown(error)?)$/i.test(text);

/** The provider's error message in a JSON response body; empty if there is none. */
function providerMessage(body: unknown): string {
  if (typeof body !== "string") return "";
  try {
    const answer: unknown = JSON.parse(body);
    if (!isRecord(answer)) return "";
    return trimmed(isRecord(answer.error) && answer.error.message) || trimmed(answer.message);
  } catch {
    return "";
  }
}

/** A message for an engine error; null if there is nothing to report, as after Stop. */
export function engineErrorText(error: unknown): string | null {
  if (!isRecord(error) || error.name === "MessageAbortedError") return null;
  if (error.name === "ContextOverflowError")
    return "This chat has grown too long for the model to read. To go on, start a new task in the same folder.";
  const storage = formatSessionStorageError(error);
  if (storage) return storage;
  const data = isRecord(error.data) ? error.data : {};
  const status = typeof data.statusCode === "number" ? data.statusCode : 0;
  const message = unwrapMessage(providerMessage(data.responseBody) || withoutStack(trimmed(data.message)));
  if (message.includes(REPEATED))
    return "Velmo took the same step again and again, so this ended here. Say what it should do instead, or press Try again.";
  if (status === 401 || status === 403) {
    // The server's message about a provider key says which key failed and where to change it.
    if (/\bkey\b/i.test(message)) return message;
    const why = message && ` (${message})`;
    return `Velmo did not accept the sign-in for this request${why}. Sign out and in again, then press Try again.`;
  }
  if (status === 402 || /insufficient_quota|out of tokens|out of credits/i.test(message)) {
    return message || "Your Velmo credits are used up for now.";
  }
  if (status === 429) return "The model service is busy right now. Wait a moment, then press Try again.";
  if (status >= 500) return `The model service had a problem (status ${status}). Press Try again in a moment.`;
  if (!isUninformative(message)) return message;
  const name = trimmed(error.name);
  if (!name || /^unknown(error)?$/i.test(name)) {
    return "The model did not answer: the connection to Velmo was cut or timed out. Press Try again.";
  }
  return `The model stopped with an error (${name}). Press Try again.`;
}

/** HTTP 402: no tokens are left, so a retry would fail again. */
export const isOutOfTokens = (error: unknown) => isRecord(error) && isRecord(error.data) && error.data.statusCode === 402;

/** Says which attempt comes next, and when. */
export function retryText({ attempt, message, next }: { attempt?: number; message?: string; next?: number }): string {
  const when = next
    ? ` at ${new Date(next).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit", second: "2-digit" })}`
    : "";
  const why = unwrapMessage(trimmed(message));
  return `${attempt ? `attempt ${attempt + 1}${when}` : ""}${attempt && why ? ". " : ""}${why}`;
}

const MINUTE = 60_000;
/** A notice for a running task without output for at least 3 minutes; null otherwise, and while the task waits for the person. */
export function quietTaskNotice(status: EngineStatus, quietFor: number, waitsForPerson: boolean): string | null {
  const minutes = Math.floor(quietFor / MINUTE);
  if (status === "idle" || waitsForPerson || minutes < 3) return null;
  return `No update for ${minutes} minutes. A long step (an install, a build or a test run) can be quiet; you can keep waiting, or press Stop and send the request again.`;
}
