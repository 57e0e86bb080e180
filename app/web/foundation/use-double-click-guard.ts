import { useRef } from "react";

/**
 * Wraps an async function so that a call is ignored while the same call still runs, for example the second one of a double click. Calls for
 * another `target` aren't the same.
 */
export function useDoubleClickGuard<Args extends readonly unknown[]>(
  work: (...args: Args) => Promise<unknown>,
  target: string | number | null = null,
) {
  const running = useRef(new Set<string>());
  return async (...args: Args) => {
    // Without arguments that `work` doesn't take, such as the event of a click.
    const call = JSON.stringify([target, ...args.slice(0, work.length)]);
    if (running.current.has(call)) return;
    running.current.add(call);
    try {
      await work(...args);
    } finally {
      running.current.delete(call);
    }
  };
}
