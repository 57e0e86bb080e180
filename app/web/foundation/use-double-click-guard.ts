import { useRef } from "react";

/** Wraps an async function so that a call is ignored while the same call still runs, for example the second one of a double click. */
export function useDoubleClickGuard<Args extends readonly unknown[]>(work: (...args: Args) => Promise<unknown>) {
  const running = useRef(new Set<string>());
  return async (...args: Args) => {
    const call = JSON.stringify(args);
    if (running.current.has(call)) return;
    running.current.add(call);
    try {
      await work(...args);
    } finally {
      running.current.delete(call);
    }
  };
}
