/** Types for the messages of Chromium's DevTools protocol. */
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

export type { Protocol } from "devtools-protocol";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type Command = keyof Commands;
export type Params<Name extends Command> = Commands[Name]["paramsType"][0];
export type ProtocolResult<Name extends Command> = Commands[Name]["returnType"];

export type EventOf<Name extends keyof Events> = Events[Name][0];
/** An event of Chromium. Events about a page have a session id. */
export type DevToolsEvent = {
  [Name in keyof Events]: { method: Name; params: EventOf<Name>; sessionId?: string };
}[keyof Events];

/** A page's target id, and the DevTools session for it. */
export type Page = { targetId: string; sessionId: string };
