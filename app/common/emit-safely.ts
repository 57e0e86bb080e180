import type { EventEmitter } from "node:events";

/** Tells every listener. A listener's failure is its own: the others still hear, and whoever tells goes on. */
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
