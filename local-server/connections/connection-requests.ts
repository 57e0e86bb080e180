/*
 * Suspends an agent's call until someone answers it. Asking appends a pending entry to the chat
 * and keeps the promise's resolver in a map in memory. Accepting, declining and aborting all end
 * in the same function, which removes the waiting request, amends the chat entry and then resolves
 * the promise, so the chat shows the outcome before the agent continues.
 */
import { randomUUID } from "node:crypto";
import type { GatekeeperVendor } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";
import type { ChatContent } from "../chats/entries.ts";
import { PublicError } from "../public-error.ts";
import type { Caller } from "../simulated-services/service.ts";

type Request = Extract<ChatContent, { type: "connectionRequest" }>;
/**
 * The sequence and the whole content are kept because amending replaces the pending entry with a
 * full copy that carries the new state.
 */
type Waiting = { caller: Caller; sequence: number; content: Request; answer: (gatekeeperId: string | null) => void };
export type ConnectionRequests = ReturnType<typeof createConnectionRequests>;

/** Requests of agents for a connection. The agent waits until the person connects something or declines. */
export function createConnectionRequests(chats: Chats) {
  const waiting = new Map<string, Waiting>();

  // Returns false for an unknown request as well as for one of another workspace, so an id from
  // elsewhere can't be answered here.
  function decide(workspaceId: string, requestId: unknown, gatekeeperId: string | null, interrupted = false): boolean {
    const request = waiting.get(String(requestId));
    if (request?.caller.workspaceId !== workspaceId) return false;
    // Removed before anything else happens, so that a second answer to the same request finds
    // nothing and returns false.
    waiting.delete(String(requestId));
    const { caller, sequence, content, answer } = request;
    chats.amend(workspaceId, caller.chatId, sequence, {
      ...content,
      state: gatekeeperId ? "accepted" : "denied",
      ...(interrupted && { interrupted }),
    });
    answer(gatekeeperId);
    return true;
  }
  const decideOrRefuse = (workspaceId: string, requestId: unknown, gatekeeperId: string | null) => {
    if (!decide(workspaceId, requestId, gatekeeperId)) throw new PublicError("The agent no longer waits for this.");
  };

  return {
    /** Resolves with the id of the new connection, or null if the person declined. */
    async ask(
      caller: Caller,
      vendor: GatekeeperVendor,
      wanted: { resourceTitle?: string; resourceUrl?: string; resourceUrlPattern?: string; reason?: string },
    ): Promise<string | null> {
      const { workspaceId, chatId, author, signal } = caller;
      // A signal that has already aborted fires no further event, so without this check the wait
      // would not end on its own.
      if (signal.aborted) throw new PublicError("Stopped.");
      const requestId = randomUUID();
      const { displayName, logo } = vendor.description;
      const content: Request = {
        type: "connectionRequest",
        requestId,
        state: "pending",
        vendorId: vendor.id,
        vendorName: displayName,
        ...(logo && { vendorLogoUrl: logo.url }),
        ...wanted,
      };
      const sequence = chats.append(workspaceId, chatId, author, content);
      const takeBack = () => void decide(workspaceId, requestId, null, true);
      signal.addEventListener("abort", takeBack, { once: true });
      try {
        // The promise's executor runs at once, so the request is in the map before any answer or
        // abort can arrive.
        return await new Promise((answer) => waiting.set(requestId, { caller, sequence, content, answer }));
      } finally {
        signal.removeEventListener("abort", takeBack);
      }
    },
    accept: (workspaceId: string, requestId: unknown, gatekeeperId: string) =>
      decideOrRefuse(workspaceId, requestId, gatekeeperId),
    deny: (workspaceId: string, requestId: unknown) => decideOrRefuse(workspaceId, requestId, null),
  };
}
