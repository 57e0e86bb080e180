import { AsyncLocalStorage } from "node:async_hooks";

const context = new AsyncLocalStorage<AbortSignal>();

/** Runs an operation as the tool call that the signal stops: whatever it starts or resumes can read the signal here. */
export function runToolCall<Result>(signal: AbortSignal, operation: () => Result): Result {
  return context.run(signal, operation);
}

/** The stop signal of the tool call that this code runs for; none outside a call. */
export function currentSignal(): AbortSignal | undefined {
  return context.getStore();
}

/** Whether the tool call that this code runs for was stopped; false outside a call. */
export function callStopped(): boolean {
  return currentSignal()?.aborted ?? false;
}
