import type { EngineFeed } from "./feed.ts";

/** A clock that is put right by less costs a step or two, and no more. */
const BEARABLE_MS = 10_000;
const SET_BACK =
  "This computer’s clock was set back while Velmo worked, and Velmo stopped: it would have done its last step again and again. Correct the clock, or go on in a new task.";

type Collaborators = {
  feed: Pick<EngineFeed, "on" | "tell">;
  stop: (session: string, dir: string | null) => Promise<unknown>;
};

/**
 * The engine goes on from the message with the latest time. Once the clock is set back that stays an old one, and the engine would
 * ask the model to answer it without end.
 */
export function watchClock({ feed, stop }: Collaborators) {
  const latest = new Map<string, number>();
  feed.on("event", ({ type, directory, properties }) => {
    if (type !== "message.updated") return;
    const { sessionID, info } = properties;
    const before = latest.get(sessionID) ?? 0;
    latest.set(sessionID, Math.max(before, info.time.created));
    const begins = info.role === "assistant" && info.time.completed === undefined;
    if (!begins || info.time.created > before - BEARABLE_MS) return;
    latest.delete(sessionID);
    void stop(sessionID, directory).then(() => {
      const error = { name: "UnknownError" as const, data: { message: SET_BACK } };
      feed.tell({ type: "session.error", directory, properties: { sessionID, error } });
    });
  });
}
