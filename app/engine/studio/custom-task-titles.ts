import type { EngineEvent } from "../../bridge/engine-events.ts";
import { type EngineClient, sessionRoute } from "../client.ts";

/** The engine makes up a title for each new task, and would put it in the place of the name that the person gave meanwhile. */
export function createCustomTitles(client: Pick<EngineClient, "call">) {
  const names = new Map<string, string>();
  return {
    /** To be told before the engine is: its own title may be on its way. */
    give: (task: string, name: string) => void names.set(task, name),
    follow({ type, directory, properties }: EngineEvent) {
      if (type !== "session.updated") return;
      const { id, title } = properties.info;
      const name = names.get(id);
      if (name === undefined || title === name) return;
      client.call("PATCH", sessionRoute(id), { dir: directory, body: { title: name } }).catch((error: Error) => {
        console.warn("[velmo] a task's name:", error.message);
      });
    },
  };
}
export type GivenNames = ReturnType<typeof createCustomTitles>;
