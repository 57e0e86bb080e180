/** Error reports from the sandboxed frames of external services. Their content is untrusted: everything is validated and truncated. */
import { isRecord } from "../../../common/is-record.ts";

const REPORT_TYPE = "brimlos.frontend-error.v1";
const SEVERITIES = ["warning", "error", "fatal"];
const MECHANISMS = ["window.error", "unhandledrejection", "react", "explicit"];
const MAX = { name: 256, message: 1024, stack: 16_384 };

type SerializedException = { type: string; message?: string; stack?: string; truncated?: true };
type ErrorSink = (site: string, exception: SerializedException | undefined, details: Record<string, unknown>) => void;

const isText = (value: unknown): value is string => typeof value === "string";
const oneOf = (known: string[], value: unknown, otherwise: string) => (known.includes(value as string) ? value : otherwise);

/** Truncates each text to its limit and sets `truncated` if anything was removed. */
function truncateException(type: unknown, message: unknown, stack: unknown, wasCut = false): SerializedException {
  const name = isText(type) && type ? type : "Error";
  const isCut =
    name.length > MAX.name || (isText(message) && message.length > MAX.message) || (isText(stack) && stack.length > MAX.stack);
  return {
    type: name.slice(0, MAX.name),
    ...(isText(message) && { message: message.slice(0, MAX.message) }),
    ...(isText(stack) && { stack: stack.slice(0, MAX.stack) }),
    ...((isCut || wasCut) && { truncated: true }),
  };
}

/** Serializes any thrown value to a small record. Never throws. */
export function serializeThrownValue(value: unknown): SerializedException {
  try {
    if (value === null) return { type: "NullThrown" };
    if (typeof value === "function") return { type: "FunctionThrown" };
    if (typeof value !== "object") return truncateException(`${typeof value}Thrown`, String(value), undefined);
    const read = (field: string) => {
      try {
        return (value as Record<string, unknown>)[field];
      } catch {
        return undefined;
      }
    };
    return truncateException(read("name"), read("message"), read("stack"));
  } catch {
    return { type: "UninspectableThrown", truncated: true };
  }
}

const errorSink: ErrorSink = (site, exception, details) => console.warn("A sandboxed page failed:", site, exception, details);

/** Handles an error report of this frame and returns true. Returns false for other messages. A sandboxed frame has the origin "null". */
export function handleFrameErrorMessage(
  { source, origin, data }: Pick<MessageEvent, "source" | "origin" | "data">,
  frameWindow: Window,
  context: Record<string, unknown>,
  sink = errorSink,
): boolean {
  if (source !== frameWindow || origin !== "null") return false;
  if (!isRecord(data) || data.type !== REPORT_TYPE || !isRecord(data.report)) return false;
  const { failureSite, severity, handled, captureMechanism, exception } = data.report;
  const site = isText(failureSite) && failureSite ? failureSite : "frame.unknown";
  const thrown = isRecord(exception)
    ? truncateException(exception.type, exception.message, exception.stack, exception.truncated === true)
    : exception === undefined
      ? undefined
      : serializeThrownValue(exception);
  sink(`frame:${site}`.slice(0, MAX.name), thrown, {
    severity: oneOf(SEVERITIES, severity, "error"),
    handled: handled !== false,
    captureMechanism: oneOf(MECHANISMS, captureMechanism, "explicit"),
    ...context,
  });
  return true;
}
