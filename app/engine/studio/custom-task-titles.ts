import type { EngineEvent } from "../../bridge/engine-events.ts";
import { type EngineClient, sessionRoute } from "../client.ts";

/**
 * Restores titles that the person gave to tasks. The engine generates a title for each new task, which may arrive later and replace the
 * person's.
 */
export function createCustomTitles(client: Pick<EngineClient, "call">) {
  const names = new Map<string, string>();
  return {
    /** Call this before renaming the task in the engine, whose own title may arrive at any time. */
    give: (task: string, name: string) => void names.set(task, name),
    follow({ type, directory, properties }: EngineEvent) {
      if (type !== "session.updated") return;
      const { id, title } = properties.info;
      const name = names.get(id);
      if (name === undefined || title === name) return;
      client.call("PATCH", sessionRoute(id), { dir: directory, body: { title: name } }).catch((error: Error) => {
        console.warn("[velmo] could not restore a task's title:", error.message);
      });
    },
  };
}
export type GivenNames = ReturnType<typeof createCustomTitles>;
