import { AsyncLocalStorage } from "node:async_hooks";

/** The tool and arguments as the agent sent them. */
type ToolCall = { tool: string; args: Record<string, unknown> };
const context = new AsyncLocalStorage<{ signal: AbortSignal; call: ToolCall | undefined }>();

/** Runs an operation in the context of a tool call. All code that it starts can read the call and its stop signal here. */
export function runToolCall<Result>(signal: AbortSignal, operation: () => Result, call = currentCall()): Result {
  return context.run({ signal, call }, operation);
}

/** Returns the tool call that this code runs for, or undefined. */
export const currentCall = (): ToolCall | undefined => context.getStore()?.call;

/** Returns the stop signal of the tool call that this code runs for, or undefined. */
export function currentSignal(): AbortSignal | undefined {
  return context.getStore()?.signal;
}

/** Whether the tool call that this code runs for was stopped. False outside a call. */
export function callStopped(): boolean {
  return currentSignal()?.aborted ?? false;
}
/** Calls `stop` if the tool call is stopped before `pending` has settled. Returns `pending`. */
export function stopWithCall<Value>(
  signal: AbortSignal | null | undefined,
  pending: Promise<Value>,
  stop: () => unknown,
  { ownsWork = true } = {},
): Promise<Value> {
  if (!signal || !ownsWork) return pending;
  // Ignore errors: the work may have ended in the meantime.
  const end = () =>
    void Promise.resolve()
      .then(stop)
      .catch(() => {});
  if (signal.aborted) {
    end();
    return pending;
  }
  signal.addEventListener("abort", end, { once: true });
  const settled = () => signal.removeEventListener("abort", end);
  pending.then(settled, settled);
  return pending;
}
