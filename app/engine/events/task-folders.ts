import { isAbsolute, resolve } from "node:path";
import type { EngineEvent } from "../../bridge/engine-events.ts";

/** A folder from an engine field; the engine says "global" where an event has none. */
export const folderFrom = (value: unknown) => (typeof value === "string" && isAbsolute(value) ? resolve(value) : null);

/** Each engine session's own folder, learnt from the engine alone: what a window shows plays no part. */
export class TaskFolders {
  #folders = new Map<string, string>();

  note({ type, directory, properties }: EngineEvent) {
    if (type === "session.created" || type === "session.updated") {
      this.remember(properties.info.id, properties.info.directory);
    } else if ("sessionID" in properties && properties.sessionID && !this.#folders.has(properties.sessionID)) {
      this.remember(properties.sessionID, directory);
    }
  }

  remember(sessionId: string | null | undefined, dir: unknown) {
    const folder = folderFrom(dir);
    if (sessionId && folder) this.#folders.set(sessionId, folder);
  }

  folderOf(sessionId: string | null | undefined, eventDir?: unknown): string | null {
    return (sessionId && this.#folders.get(sessionId)) || folderFrom(eventDir);
  }

  known(): string[] {
    return [...new Set(this.#folders.values())];
  }
}
