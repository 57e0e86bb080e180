import type { ConsoleLogEntry } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";

const MAX_KEPT = 200;

type Kept = ConsoleLogEntry & { source: "server" | "client" };

const inWords = (value: unknown) => (typeof value === "string" ? value : (JSON.stringify(value) ?? String(value)));

const inOneLine = ({ source, level, message }: Kept) => `[${source} ${level}] ${message.map(inWords).join(" ")}`;

/** What the app on screen logged since the chat's last message, for the person to send along. */
export class ConsoleLogs {
  #entries: Kept[] = [];
  #byLine = new Map<string, Kept>();
  #listeners = createListeners();
  #scheduled = false;

  subscribe = this.#listeners.subscribe;
  /** Another list whenever something came; an app may log with every frame that it draws. */
  get = () => this.#entries;

  add(source: Kept["source"], entries: readonly ConsoleLogEntry[]) {
    for (const { level, message } of entries) console[level]?.(`${source}:`, ...message);
    // A fault that comes with every call is still one, and nothing has to be drawn anew for it.
    const fresh = entries.map((item) => ({ ...item, source })).filter((entry) => !this.#byLine.has(inOneLine(entry)));
    if (!fresh.length) return;
    for (const entry of fresh) this.#byLine.set(inOneLine(entry), entry);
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

  /** Empties it, and gives what it held. */
  take = () => {
    const text = formatConsoleLogs(this.#entries);
    this.clear();
    return text;
  };
}

export const formatConsoleLogs = (entries: readonly Kept[]) => ["Console logs:", ...entries.map(inOneLine)].join("\n");

export const severityOf = (entries: readonly Kept[]) =>
  (["error", "warn"] as const).find((level) => entries.some((entry) => entry.level === level)) ?? "info";
