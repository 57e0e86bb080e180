import type { EngineFeed } from "./feed.ts";

/** A clock that is put right by less costs a step or two, and no more. */
const BEARABLE_MS = 10_000;
const SET_BACK =
  "This computer’s clock was set back while Velmo worked, and Velmo stopped: it would have done its last step again and again. Correct the clock, or go on in a new task.";

type Collaborators = {
  feed: Pick<EngineFeed, "on" | "tell">;
  stop: (session: string, dir: string | null) => Promise<unknown>;
  now?: () => number;
};

/**
 * The engine goes on from the message with the latest time. Once the clock is set back that stays an old one, and the engine would
 * ask the model to answer it without end. Only then does a task hold a message from a time that is yet to come: the engine reads
 * the same clock as Velmo, so no step is too long, and no news too late, for a healthy task.
 */
export function watchClockSkew({ feed, stop, now = Date.now }: Collaborators) {
  const latest = new Map<string, number>();
  feed.on("event", ({ type, directory, properties }) => {
    if (type !== "message.updated") return;
    const { sessionID, info } = properties;
    const last = Math.max(latest.get(sessionID) ?? 0, info.time.created);
    latest.set(sessionID, last);
    const isToCome = (time: number) => time > now() + BEARABLE_MS;
    const works = info.role === "assistant" && info.time.completed === undefined;
    // What the engine began before the clock was set back may end well.
    if (!works || isToCome(info.time.created) || !isToCome(last)) return;
    latest.delete(sessionID);
    void stop(sessionID, directory).then(() => {
      const error = { name: "UnknownError" as const, data: { message: SET_BACK } };
      feed.tell({ type: "session.error", directory, properties: { sessionID, error } });
    });
  });
}
