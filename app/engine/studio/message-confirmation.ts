import { EventEmitter, once } from "node:events";
import type { LocalAnswer } from "../../bridge/records.ts";
import { formatSessionStorageError } from "../../common/session-storage-error.ts";
import type { EngineFeed } from "../events/feed.ts";

/** Timeout in ms for the engine's event, which follows its response. Without an event, the response counts. */
const CONFIRMATION_TIMEOUT = 3_000;

/**
 * Returns a function that waits until a message is stored. The engine accepts a message at once and stores it later. The function returns a
 * sentence for the person if storing failed, otherwise null.
 */
export function createStoredMessages(feed: Pick<EngineFeed, "on">) {
  const told = new EventEmitter<Record<string, [problem: string | null]>>();
  feed.on("event", ({ type, properties }) => {
    if (type === "message.updated" && properties.info.role === "user") told.emit(properties.sessionID, null);
    if (type !== "session.error" || !properties.sessionID) return;
    const problem = formatSessionStorageError(properties.error);
    if (problem) told.emit(properties.sessionID, problem);
  });

  return async (session: string, sending: Promise<LocalAnswer>): Promise<string | null> => {
    const over = new AbortController();
    const problem = once(told, session, { signal: over.signal }).then(
      ([problem]) => problem,
      () => null,
    );
    const timer = setTimeout(() => over.abort(), (await sending).ok ? CONFIRMATION_TIMEOUT : 0);
    return problem.finally(() => clearTimeout(timer));
  };
}
export type StoredMessages = ReturnType<typeof createStoredMessages>;
