import type { ActivitySnapshot } from "../bridge/records.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

/** What the agent did so far. */
export type ActivityStore = {
  /** One task's entries with what belongs to no task, or all of them when none is named. */
  snapshot: (sessionId: string | null) => ActivitySnapshot;
};

export function registerActivityIpc({ remoteHandle }: Bridge, services: ShellServices) {
  const nothing = { entries: [], output: {} };
  remoteHandle(
    "activity:snapshot",
    (_message, { sessionId }) => services.activity?.snapshot(typeof sessionId === "string" ? sessionId : null) ?? nothing,
    nothing,
  );
}
