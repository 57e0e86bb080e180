import type { EngineEvent } from "../../bridge/records.ts";
import type { Windows } from "../../window/main-window.ts";
import { fieldsOf } from "./fields.ts";
import { createActivityNormalizer } from "./normalizer.ts";
import { createActivityStore } from "./store.ts";

/** The application's one activity feed: what is reported to `normalizer` is kept in `store`, then sent to every studio. */
export function setUpActivity({ notifyStudios }: Pick<Windows, "notifyStudios">, busySession: () => string | null) {
  const store = createActivityStore();
  const normalizer = createActivityNormalizer({
    emit(message) {
      // A page that asks for what is kept finds in it everything that it was sent before.
      store.apply(message);
      notifyStudios("activity:event", message);
    },
    sessionForRemote: busySession,
  });
  return {
    store,
    normalizer: {
      ...normalizer,
      engine(event: EngineEvent) {
        normalizer.engine(event);
        // What a deleted task printed does not outlive it.
        if (event.type === "session.deleted") store.clear(String(fieldsOf(event.properties.info).id));
      },
    },
  };
}
