/** Cache of what was found on each server at the first connection (see `agent-tools/first-look.ts`), for later tasks. */
import { rmSync } from "node:fs";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";

const MAX_CONTEXT_CHARS = 9_000;

export type KnownLook = { at: string; text: string; version: number };

/**
 * Each change loads all entries, alters one and saves the whole set under the server ids.
 */
export class ServerContext {
  readonly #path: string;
  readonly #file: JsonFile<Record<string, unknown>>;
  readonly #now: () => Date;

  constructor(path: string, now = () => new Date()) {
    this.#path = path;
    this.#now = now;
    this.#file = new JsonFile(path, {
      what: "what is known about a server",
      understand: (stored) => (isRecord(stored) ? stored : null),
      disposable: true,
    });
  }

  #entries = () => new Map(Object.entries(this.#file.load() ?? {}));

  /** `version`: version of the script that collected the text. */
  save(hostId: string, text: string, { version }: { version: number }) {
    // A blank result doesn't replace what an earlier look found.
    if (!text.trim()) return;
    // The marker comes on top of the limit, so a cut text has 9,008 characters.
    const kept = text.length > MAX_CONTEXT_CHARS ? `${text.slice(0, MAX_CONTEXT_CHARS)}\n… (cut)` : text;
    const entry = { at: this.#now().toISOString(), text: kept, version };
    this.#file.save(Object.fromEntries(this.#entries().set(hostId, entry)));
  }

  get(hostId: string): KnownLook | null {
    const entry = this.#entries().get(hostId);
    // Loading checks only that the outer value is a record, so each entry is checked here.
    if (!isRecord(entry) || typeof entry.text !== "string") return null;
    const { at, text, version } = entry;
    // An entry without a version counts as version 1. An empty date makes `ago` answer "at an
    // unknown time".
    return { at: typeof at === "string" ? at : "", text, version: typeof version === "number" ? version : 1 };
  }

  delete(hostId: string) {
    const entries = this.#entries();
    if (!entries.delete(hostId)) return;
    // Removing the last entry deletes the file itself, and `force` tolerates that it is already
    // gone.
    if (entries.size) this.#file.save(Object.fromEntries(entries));
    else rmSync(this.#path, { force: true });
  }
}

/** Formats the time since a date, such as "5 minutes ago". */
export function ago(at: string, now = Date.now()): string {
  // A date in the future gives 0, thus "just now". An unreadable date stays NaN through `Math.max`
  // and is caught below.
  const minutes = Math.max(0, Math.round((now - Date.parse(at)) / 60_000));
  if (Number.isNaN(minutes)) return "at an unknown time";
  if (minutes < 2) return "just now";
  // Minutes run up to 119 and hours start at 120 minutes, so "1 hours ago" can't occur. Days start
  // at 2,880 minutes, as "2 days ago".
  if (minutes < 120) return `${minutes} minutes ago`;
  return minutes < 48 * 60 ? `${Math.round(minutes / 60)} hours ago` : `${Math.round(minutes / 1_440)} days ago`;
}
