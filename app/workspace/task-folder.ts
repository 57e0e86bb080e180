/** Which folder each task works in, and the name of a new folder for a task that was started without one. */
import { existsSync } from "node:fs";
import { isAbsolute, join, resolve } from "node:path";

export type GlobalEvent = {
  directory?: unknown;
  payload?: { type?: unknown; properties?: unknown };
  type?: unknown;
  properties?: unknown;
};

/** A folder from an engine field; the engine says "global" where an event has none. */
export const folderFrom = (value: unknown) => (typeof value === "string" && isAbsolute(value) ? resolve(value) : null);

/** Each engine session's own folder, learnt from the engine alone: what a window shows plays no part. */
export class TaskFolders {
  #folders = new Map<string, string>();

  note(event: GlobalEvent) {
    const { type, properties } = event.payload ?? event;
    const { sessionID, info } = (properties ?? {}) as { sessionID?: unknown; info?: { id?: unknown; directory?: unknown } };
    if ((type === "session.created" || type === "session.updated") && typeof info?.id === "string") {
      this.remember(info.id, info.directory);
    } else if (typeof sessionID === "string" && !this.#folders.has(sessionID)) {
      this.remember(sessionID, event.directory);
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

  /** The sessions with their folders, as far as they are known. */
  entries() {
    return [...this.#folders];
  }
}

/** The folders that the agent's preview and build tools may work in. */
export function toolFolders({
  current,
  start,
  recent = [],
  tasks = [],
}: {
  current?: string | null;
  start?: string | null;
  recent?: (string | null)[];
  tasks?: string[];
}): string[] {
  return [current, start, ...recent, ...tasks].filter((dir): dir is string => Boolean(dir));
}

const KIND_PHRASE = /^\s*(?:build|make)\s+this\s+as\s[^:]{0,200}:\s*/i;
const SLUG_LENGTH = 32;

/** A folder name from the start of a task's first message. */
export function taskFolderSlug(text: string): string {
  const plain = text
    .replace(KIND_PHRASE, "")
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();
  let slug = "";
  for (const [word] of plain.matchAll(/[a-z0-9]+/g)) {
    const longer = slug ? `${slug}-${word}` : word;
    if (longer.length > SLUG_LENGTH) break;
    slug = longer;
  }
  return slug || "task";
}

/** The path of a new folder under `base`. It creates nothing. */
export function newTaskFolderPath(base: string, text: string, { now = new Date(), exists = existsSync } = {}): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())].join("-");
  const first = join(base, `${taskFolderSlug(text)}-${day}-${two(now.getHours())}${two(now.getMinutes())}`);
  if (!exists(first)) return first;
  for (let number = 2; number <= 999; number++) if (!exists(`${first}-${number}`)) return `${first}-${number}`;
  throw new Error("Could not find a free folder name for the new task.");
}
