/** Validates the engine's events and gives each its exact type. All events pass through here. */

import type { EngineEvent } from "../../bridge/engine-events.ts";
import { isRecord } from "../../common/is-record.ts";

type Fields = Record<string, unknown>;
type Need = (value: unknown) => boolean;

const text: Need = (value) => typeof value === "string";
const list: Need = Array.isArray;
const named: Need = (value) => isRecord(value) && text(value.id);

/** Fields that each type of event must have. */
const NEEDS: { [Type in EngineEvent["type"]]: Record<string, Need> } = {
  "message.updated": { sessionID: text, info: named },
  "message.removed": { sessionID: text, messageID: text },
  "message.part.updated": { sessionID: text, part: (part) => named(part) && text((part as Fields).messageID) },
  "message.part.removed": { sessionID: text, messageID: text, partID: text },
  "message.part.delta": { sessionID: text, messageID: text, partID: text, field: text, delta: text },
  "session.created": { info: named },
  "session.updated": { info: named },
  "session.deleted": { info: named },
  "session.next.moved": { sessionID: text, location: (location) => isRecord(location) && text(location.directory) },
  "session.status": { sessionID: text, status: (status) => isRecord(status) && text(status.type) },
  "session.idle": { sessionID: text },
  "session.error": {},
  "todo.updated": { sessionID: text, todos: list },
  "permission.asked": { id: text, sessionID: text },
  "permission.replied": { sessionID: text, requestID: text },
  "question.asked": { id: text, sessionID: text, questions: list },
  "question.replied": { sessionID: text, requestID: text },
  "question.rejected": { sessionID: text, requestID: text },
  "file.edited": { file: text },
};

const isFollowed = (type: unknown): type is EngineEvent["type"] => typeof type === "string" && Object.hasOwn(NEEDS, type);

/** Parses an event of the engine's global stream. Returns null if its type isn't used or a required field is missing. */
export function parseEvent(raw: unknown): EngineEvent | null {
  if (!isRecord(raw)) return null;
  const { type, properties } = isRecord(raw.payload) ? raw.payload : raw;
  if (!isFollowed(type)) return null;
  const given = isRecord(properties) ? properties : {};
  const whole = given.sessionID === undefined ? { ...given, ...sessionIn(given) } : given;
  if (!Object.entries(NEEDS[type]).every(([field, fits]) => fits(whole[field]))) return null;
  const directory = typeof raw.directory === "string" ? raw.directory : null;
  return { type, directory, properties: whole } as unknown as EngineEvent;
}

/** Older engines name the session only in the record within the event. */
function sessionIn({ info, part }: Fields): Fields {
  const record = isRecord(info) ? info : isRecord(part) ? part : {};
  const sessionID = record.sessionID ?? (record.role === undefined && record === info ? record.id : undefined);
  return typeof sessionID === "string" ? { sessionID } : {};
}
