import type { ConsoleLogEntry } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";

const MAX_KEPT = 200;

type Kept = ConsoleLogEntry & { source: "server" | "client" };

const stringifyValue = (value: unknown) => (typeof value === "string" ? value : (JSON.stringify(value) ?? String(value)));

const formatLogEntry = ({ source, level, message }: Kept) => `[${source} ${level}] ${message.map(stringifyValue).join(" ")}`;

/** Console output of the app on screen since the chat's last message. The person can send it to the agent. */
export class ConsoleLogs {
  #entries: Kept[] = [];
  #byLine = new Map<string, Kept>();
  #listeners = createListeners();
  #scheduled = false;

  subscribe = this.#listeners.subscribe;
  /**
   * Returns the same array until an entry is added. Subscribers are notified at most every 100 ms, because an app may log on every frame.
   */
  get = () => this.#entries;

  add(source: Kept["source"], entries: readonly ConsoleLogEntry[]) {
    for (const { level, message } of entries) console[level]?.(`${source}:`, ...message);
    // Skip duplicates: an error that repeats with every call is listed once and causes no new render.
    const fresh = entries.map((item) => ({ ...item, source })).filter((entry) => !this.#byLine.has(formatLogEntry(entry)));
    if (!fresh.length) return;
    for (const entry of fresh) this.#byLine.set(formatLogEntry(entry), entry);
    for (const line of [...this.#byLine.keys()].slice(0, -MAX_KEPT)) this.#byLine.delete(line);
    this.#entries = [...this.#byLine.values()];
    if (this.#scheduled) return;
    this.#scheduled = true;
    setTimeout(() => {
      this.#scheduled = false;
      this.#listeners.tell();
    }, 100);
  }

  clear = () => {
    this.#entries = [];
    this.#byLine.clear();
    this.#listeners.tell();
  };

  /** Returns the formatted entries and clears the list. */
  take = () => {
    const text = formatConsoleLogs(this.#entries);
    this.clear();
    return text;
  };
}

export const formatConsoleLogs = (entries: readonly Kept[]) => ["Console logs:", ...entries.map(formatLogEntry)].join("\n");

export const severityOf = (entries: readonly Kept[]) =>
  (["error", "warn"] as const).find((level) => entries.some((entry) => entry.level === level)) ?? "info";
