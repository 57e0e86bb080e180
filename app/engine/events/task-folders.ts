import { isAbsolute, resolve } from "node:path";
import type { EngineEvent } from "../../bridge/engine-events.ts";

/** Returns the absolute path in an engine field, or null. Events without a folder contain "global". */
export const folderFrom = (value: unknown) => (typeof value === "string" && isAbsolute(value) ? resolve(value) : null);

/** Maps each engine session to its folder. Only the engine's events count, not the folder that a window shows. */
export class TaskFolders {
  #folders = new Map<string, string>();

  note({ type, directory, properties }: EngineEvent) {
    if (type === "session.created" || type === "session.updated") {
      this.remember(properties.info.id, properties.info.directory);
    } else if (type === "session.next.moved") {
      this.remember(properties.sessionID, properties.location.directory);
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
