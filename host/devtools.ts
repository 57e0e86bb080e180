/** The messages of Chromium's DevTools protocol, in the types that its own description gives them. */
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

export type { Protocol } from "devtools-protocol";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type Command = keyof Commands;
export type Params<Name extends Command> = Commands[Name]["paramsType"][0];
export type ProtocolResult<Name extends Command> = Commands[Name]["returnType"];

export type EventOf<Name extends keyof Events> = Events[Name][0];
/** What Chromium tells by itself; with a session when it is about one page. */
export type DevToolsEvent = {
  [Name in keyof Events]: { method: Name; params: EventOf<Name>; sessionId?: string };
}[keyof Events];

/** A page by its target, and the session over which it is spoken with. */
export type Page = { targetId: string; sessionId: string };
