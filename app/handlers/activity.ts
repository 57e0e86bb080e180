/*
 * Gives the studio page the activity snapshot of a session, with null for a `sessionId` that isn't
 * a string; the app's other pages get an empty one.
 */
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerActivityIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  const nothing = { entries: [], output: {} };
  handleFromStudio(
    "activity:snapshot",
    (_message, { sessionId }) => services.activity.snapshot(typeof sessionId === "string" ? sessionId : null),
    nothing,
  );
}
