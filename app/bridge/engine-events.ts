/** Events of the coding engine that Velmo uses, typed by the engine's client library. */
import type { Event } from "@opencode-ai/sdk/v2/types";

/** Events that are forwarded to the studio. Each belongs to a session. */
export const STUDIO_EVENT_TYPES = [
  "message.updated",
  "message.removed",
  "message.part.updated",
  "message.part.removed",
  "message.part.delta",
  "session.created",
  "session.updated",
  "session.deleted",
  "session.next.moved",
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
    /** Folder of the event. Null if it belongs to no folder. */
    directory: string | null;
    properties: EventProperties<Name>;
  };
}[Type];

/** How a turn ended. "interrupted": the coding engine exited during the turn. */
export type TurnOutcome = "completed" | "failed" | "stopped" | "interrupted";
/** Events that Velmo adds: start and end of a turn, and of the coding engine's process. */
type ShellEvent =
  | { type: "turn.began"; properties: Record<string, never> }
  | { type: "turn.ended"; properties: { outcome: TurnOutcome } }
  | { type: "engine.stopped" | "engine.started"; properties: Record<string, never> };
/** An event for the studio. `task` is the task it belongs to, also if a subagent caused it. */
export type StudioEvent = (Told<(typeof STUDIO_EVENT_TYPES)[number]> | (ShellEvent & { directory: null })) & {
  task: string | null;
};
/** An event for the main process. */
export type EngineEvent = Told<(typeof STUDIO_EVENT_TYPES)[number] | "file.edited">;
