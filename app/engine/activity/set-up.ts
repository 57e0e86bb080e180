import type { Windows } from "../../window/main-window.ts";
import type { LocalEngine } from "../set-up.ts";
import { createActivityNormalizer } from "./normalizer.ts";
import { createActivityStore } from "./store.ts";

type Collaborators = { windows: Pick<Windows, "notifyStudios">; engine: Pick<LocalEngine, "events" | "feed"> };

/**
 * The application's one activity feed: what happens is kept in `store`, then sent to every studio. Git and the server tools
 * report to `repo` and `remote`.
 */
export function setUpActivity({ windows, engine }: Collaborators) {
  const { feed } = engine;
  const store = createActivityStore();
  const { repo, remote, ...entries } = createActivityNormalizer({
    emit(message) {
      // A page that asks for what is kept finds in it everything that it was sent before.
      store.apply(message);
      windows.notifyStudios("activity:event", message);
    },
    taskOf: feed.turns.taskOf,
    isStopped: feed.turns.isStopped,
    sessionForRemote: feed.turns.onlyWorking,
  });
  feed.on("event", (event) => {
    entries.engine(event);
    // What a deleted task printed does not outlive it.
    if (event.type === "session.deleted") store.clear(event.properties.info.id);
  });
  feed.turns.on("began", entries.turnBegan);
  feed.turns.on("ended", entries.turnEnded);
  engine.events.on("stopped", entries.engineStopped);
  return { store, repo, remote };
}

/** How work on the person's servers is shown in the feed. */
export type ActivityReports = ReturnType<typeof setUpActivity>["remote"];
