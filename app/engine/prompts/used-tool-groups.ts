/** Stores the tool groups that each task has used, so that its later messages include them, also after a restart. */

import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";

const MAX_TASKS = 300;

type Entry = { groups?: unknown; at?: number };

const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.filter((item) => typeof item === "string") : []);

export class UsedGroups {
  #file: JsonFile<Record<string, unknown>>;
  #tasks: Map<string, Entry> | null = null;

  constructor(file: string) {
    this.#file = new JsonFile(file, {
      what: "the tool groups of each task",
      understand: (stored) => (isRecord(stored) ? stored : null),
    });
  }

  /** Returns the content of the file, which is read once. An unreadable file counts as empty. */
  #known(): Map<string, Entry> {
    if (!this.#tasks) {
      const stored = Object.entries(this.#file.load() ?? {});
      this.#tasks = new Map(stored.filter(([, entry]) => isRecord(entry)) as [string, Entry][]);
    }
    return this.#tasks;
  }

  get(taskId: string): Set<string> {
    return new Set(textsOf(this.#known().get(taskId)?.groups));
  }

  set(taskId: string, groups: Iterable<string>) {
    const tasks = this.#known();
    const list = textsOf([...groups]).sort();
    if (list.join() === textsOf(tasks.get(taskId)?.groups).join()) return;
    tasks.delete(taskId);
    const entries: [string, Entry][] = [[taskId, { groups: list, at: Date.now() }], ...tasks];
    const latest = entries.sort(([, a], [, b]) => (b.at ?? 0) - (a.at ?? 0)).slice(0, MAX_TASKS);
    this.#tasks = new Map(latest);
    this.#file.save(Object.fromEntries(latest));
  }
}
