import type { EventEmitter } from "node:events";

/** Emits an event to all listeners. Errors in a listener are logged, and don't affect other listeners or the caller. */
export function emitSafely<Events extends Record<keyof Events, unknown[]>, Name extends keyof Events & string>(
  events: EventEmitter<Events>,
  name: Name,
  ...details: Events[Name]
) {
  // `rawListeners` has the wrappers of `once`, which remove their listener. `listeners` would call these listeners at each event.
  for (const listener of events.rawListeners(name as never) as unknown as ((...details: Events[Name]) => unknown)[]) {
    try {
      listener(...details);
    } catch (error) {
      console.error(`[velmo] after "${name}":`, error);
    }
  }
}
