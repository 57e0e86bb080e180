import type { EngineFeed } from "./feed.ts";

/** Tolerance in ms. A smaller correction of the clock repeats a step or two at most. */
const BEARABLE_MS = 10_000;
const SET_BACK =
  "This computer’s clock was set back while Velmo worked, and Velmo stopped: it would have done its last step again and again. Correct the clock, or go on in a new task.";

type Collaborators = {
  feed: Pick<EngineFeed, "on" | "tell">;
  stop: (session: string, dir: string | null) => Promise<unknown>;
  now?: () => number;
};

/**
 * Stops tasks that would repeat a step forever after the system clock was set back. The engine continues from the message with the latest
 * timestamp. After such a change this stays an old message, which the model would have to answer again and again. The sign is a message
 * with a timestamp in the future: the engine uses the same clock as Velmo, so a healthy task never has one.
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
    // A step that began before the clock was set back may still end normally.
    if (!works || isToCome(info.time.created) || !isToCome(last)) return;
    latest.delete(sessionID);
    void stop(sessionID, directory).then(() => {
      const error = { name: "UnknownError" as const, data: { message: SET_BACK } };
      feed.tell({ type: "session.error", directory, properties: { sessionID, error } });
    });
  });
}
