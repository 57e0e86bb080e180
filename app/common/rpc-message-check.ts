/** Default maximum of list items and record fields in one message. Processing more would block the receiver. */
const MAX_VALUES = 1_000_000;
/** The RPC library rejects deeper messages as well. */
const MAX_DEPTH = 256;
/** Expressions of the RPC protocol that refer to the result of an earlier call. */
const REFERENCES: unknown[] = ["import", "pipeline", "remap"];
/** Expressions that become large objects, such as an error with its stack trace. Each counts as `COSTLY_VALUES` values. */
const COSTLY: unknown[] = ["error", "request", "response", "blob"];
const COSTLY_VALUES = 1_000;

/**
 * Why an RPC client's message must not be processed, or null if it is safe. The RPC library copies a result for each argument that refers to
 * it. So a few short messages that each use the previous result twice would fill the memory. Methods of a result may still be called.
 */
export function rpcMessageProblem(message: unknown, maxValues = MAX_VALUES): string | null {
  let values = 0;
  function problemIn(value: unknown, depth = 0): string | null {
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return null;
    // The protocol wraps each list in another one, to distinguish it from an expression.
    const isList = Array.isArray(value) && value.length === 1 && Array.isArray(value[0]);
    if (!isList && Array.isArray(value) && REFERENCES.includes(value[0]))
      return "The result of a call can’t be used in another call before it has arrived. Await it first.";
    const parts: unknown[] = isList ? value[0] : Object.values(value);
    values += !isList && Array.isArray(value) && COSTLY.includes(value[0]) ? COSTLY_VALUES : parts.length;
    if (values > maxValues || depth > MAX_DEPTH) return "That is too much for one call.";
    for (const part of parts) {
      const problem = problemIn(part, depth + 1);
      if (problem) return problem;
    }
    return null;
  }
  const [kind, call] = Array.isArray(message) ? message : [];
  const isCall = (kind === "push" || kind === "stream") && Array.isArray(call) && call[0] === "pipeline" && call.length === 4;
  return problemIn(isCall ? [call[3]] : message);
}
