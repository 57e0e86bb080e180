import type { Windows } from "../../window/main-window.ts";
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
  return { store, normalizer };
}
