import type { EventEmitter } from "node:events";

/** Emits an event to all listeners. Errors in a listener are logged, and don't affect other listeners or the caller. */
export function emitSafely<Events extends Record<keyof Events, unknown[]>, Name extends keyof Events & string>(
  events: EventEmitter<Events>,
  name: Name,
  ...details: Events[Name]
) {
  for (const listener of events.listeners(name as never) as unknown as ((...details: Events[Name]) => unknown)[]) {
    try {
      listener(...details);
    } catch (error) {
      console.error(`[velmo] after "${name}":`, error);
    }
  }
}
