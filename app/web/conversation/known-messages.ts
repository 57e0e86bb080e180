import type { ChatMessage } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";

type Need = (value: unknown) => boolean;
const text: Need = (value) => typeof value === "string";
const number: Need = (value) => typeof value === "number";
const listOrNothing: Need = (value) => value === undefined || (Array.isArray(value) && value.every(isRecord));

/** Fields that the page needs to show a chat entry of each type. */
const NEEDS: { [Type in ChatMessage["type"]]: Record<string, Need> } = {
  message: { message: text, toolCalls: listOrNothing, attachments: listOrNothing },
  slashCommand: { skillName: text, request: (request) => isRecord(request) && isRecord(request.id) },
  changes: { createdBrimlos: listOrNothing },
  merge: { mergeThrough: number },
  revert: { revertFrom: number, wrote: listOrNothing },
  action: { actionId: number, actionLog: (log) => isRecord(log) && text(log.state) && isRecord(log.description) },
  connectionRequest: { requestId: text, state: text, vendorName: text },
  agentCallback: { methodName: text },
  useBrimlo: {},
  error: { message: text },
};

/** Whether the page can show a chat entry. A newer server may send other types, and one of them must not hide the whole workspace. */
export function isKnownMessage(entry: ChatMessage): boolean {
  if (!Object.hasOwn(NEEDS, entry.type) || !isRecord(entry.author)) return false;
  const fields: Record<string, unknown> = { ...entry };
  return Object.entries(NEEDS[entry.type]).every(([field, fits]) => fits(fields[field]));
}
