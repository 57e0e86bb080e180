/** What of the coding engine's event stream Velmo follows, in the types that the engine's own client library exports. */
import type { Event } from "@opencode-ai/sdk/v2/types";

/** Those that the studio gets; each names the session that it is about. */
export const STUDIO_EVENTS = [
  "message.updated",
  "message.removed",
  "message.part.updated",
  "message.part.removed",
  "message.part.delta",
  "session.created",
  "session.updated",
  "session.deleted",
  "session.status",
  "session.idle",
  "session.error",
  "todo.updated",
  "permission.asked",
  "permission.replied",
  "question.asked",
  "question.replied",
  "question.rejected",
] as const;

export type EventProperties<Type extends Event["type"]> = Extract<Event, { type: Type }>["properties"];
type Told<Type extends Event["type"]> = {
  [Name in Type]: {
    type: Name;
    /** The folder that it happened in; null for what belongs to none. */
    directory: string | null;
    properties: EventProperties<Name>;
  };
}[Type];

/** How a task's turn ended. "interrupted": the engine ended, and nobody knows how far the task came. */
export type TurnOutcome = "completed" | "failed" | "stopped" | "interrupted";
/** What the shell says itself: a task's turn began or is over; the engine ended, and with it everything it did; a new one runs. */
type ShellEvent =
  | { type: "turn.began"; properties: Record<string, never> }
  | { type: "turn.ended"; properties: { outcome: TurnOutcome } }
  | { type: "engine.stopped" | "engine.started"; properties: Record<string, never> };
/** An event as the studio gets it. `task` is the one that it belongs to, also when a helper of its agent caused it. */
export type StudioEvent = (Told<(typeof STUDIO_EVENTS)[number]> | (ShellEvent & { directory: null })) & { task: string | null };
/** An event as the shell follows it. */
export type EngineEvent = Told<(typeof STUDIO_EVENTS)[number] | "file.edited">;
