import type { Windows } from "../../window/main-window.ts";
import type { LocalEngine } from "../set-up.ts";
import { createActivityNormalizer } from "./normalizer.ts";
import { createActivityStore } from "./store.ts";

type Collaborators = { windows: Pick<Windows, "notifyStudios">; engine: Pick<LocalEngine, "events" | "feed"> };

/**
 * Creates the application's activity feed: each message is stored in `store`, then sent to every studio page. Git and the server tools
 * report through `repo` and `remote`.
 */
export function setUpActivity({ windows, engine }: Collaborators) {
  const { feed } = engine;
  const store = createActivityStore();
  const { repo, remote, ...entries } = createActivityNormalizer({
    emit(message) {
      // Store before sending: a page that requests a snapshot must find everything that it was already sent.
      store.apply(message);
      windows.notifyStudios("activity:event", message);
    },
    taskOf: feed.turns.taskOf,
    isStopped: feed.turns.isStopped,
    sessionForRemote: feed.turns.busySessionId,
  });
  feed.on("event", (event) => {
    entries.engine(event);
    // The output of a deleted task is deleted with it.
    if (event.type === "session.deleted") store.clear(event.properties.info.id);
  });
  feed.turns.on("began", entries.turnBegan);
  feed.turns.on("ended", entries.turnEnded);
  engine.events.on("stopped", entries.engineStopped);
  return { store, repo, remote };
}

/** The functions that report work on the person's servers to the feed. */
export type ActivityReports = ReturnType<typeof setUpActivity>["remote"];
