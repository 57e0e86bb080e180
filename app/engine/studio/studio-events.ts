/** The part of the engine's event stream that the studio follows. */
import type { EngineEvent } from "../../bridge/records.ts";

const STUDIO_EVENT_TYPES = new Set([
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
]);

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** One event of the engine's global stream as the studio gets it; null when the studio does not follow its type. */
export function studioEvent({ directory, payload }: { directory?: unknown; payload?: unknown }): EngineEvent | null {
  if (!isRecord(payload) || typeof payload.type !== "string" || !STUDIO_EVENT_TYPES.has(payload.type)) return null;
  return {
    type: payload.type,
    directory: typeof directory === "string" ? directory : null,
    properties: isRecord(payload.properties) ? payload.properties : {},
  };
}
