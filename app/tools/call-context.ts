import { AsyncLocalStorage } from "node:async_hooks";

/** What was called, as the agent called it. */
type ToolCall = { tool: string; args: Record<string, unknown> };
const context = new AsyncLocalStorage<{ signal: AbortSignal; call: ToolCall | undefined }>();

/** Runs an operation as the tool call that the signal stops: whatever it starts or resumes can read both here. */
export function runToolCall<Result>(signal: AbortSignal, operation: () => Result, call = currentCall()): Result {
  return context.run({ signal, call }, operation);
}

/** The tool call that this code runs for; none outside a call. */
export const currentCall = (): ToolCall | undefined => context.getStore()?.call;

/** The stop signal of the tool call that this code runs for; none outside a call. */
export function currentSignal(): AbortSignal | undefined {
  return context.getStore()?.signal;
}

/** Whether the tool call that this code runs for was stopped; false outside a call. */
export function callStopped(): boolean {
  return currentSignal()?.aborted ?? false;
}
/** Ties work to the tool call that began it: when the call is stopped first, `stop` ends the work. Gives `pending` back. */
export function stopWithCall<Value>(
  signal: AbortSignal | null | undefined,
  pending: Promise<Value>,
  stop: () => unknown,
  { ownsWork = true } = {},
): Promise<Value> {
  if (!signal || !ownsWork) return pending;
  // The work may have ended by itself meanwhile.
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
