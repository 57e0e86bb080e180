import { EventEmitter, once } from "node:events";
import type { LocalAnswer } from "../../bridge/records.ts";
import { formatSessionStorageError } from "../../common/session-storage-error.ts";
import type { EngineFeed } from "../events/feed.ts";

/** The engine's events come a moment after its answer. When none comes, the answer has to do. */
const PATIENCE = 3_000;

/**
 * The engine says yes to a message at once, and only then stores it. The function takes one that is being sent, and gives the
 * sentence for the person when their words could not be stored.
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
    const timer = setTimeout(() => over.abort(), (await sending).ok ? PATIENCE : 0);
    return problem.finally(() => clearTimeout(timer));
  };
}
export type StoredMessages = ReturnType<typeof createStoredMessages>;
