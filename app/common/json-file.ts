import { copyFileSync, existsSync, readFileSync } from "node:fs";
import { writeFileAtomic } from "./atomic-write.ts";
import { retryBusy } from "./retry-busy.ts";

type Options<Value> = {
  /** Name of the content for log messages, such as "the server list". */
  what: string;
  /** Parses the stored value. Returns null if it's damaged or was written by a newer version. */
  understand: (stored: unknown) => Value | null;
  /** The content isn't important: a damaged file is replaced without a backup. */
  disposable?: boolean;
};

/**
 * A small JSON file of the application, readable only by this user and written atomically. If the existing file can't be read or parsed,
 * `save` first makes a backup, because it may contain data that the person can't restore.
 */
export class JsonFile<Value> {
  readonly #file: string;
  readonly #options: Options<Value>;
  /** The file contains data that the next `save` would overwrite. */
  #keepsOld = false;

  constructor(file: string, options: Options<Value>) {
    this.#file = file;
    this.#options = options;
  }

  /** Returns the content, or null if the file is missing or damaged. */
  load(): Value | null {
    let text: string;
    try {
      text = retryBusy(() => readFileSync(this.#file, "utf8"));
    } catch (error) {
      this.#keepsOld = (error as NodeJS.ErrnoException).code !== "ENOENT";
      return null;
    }
    let value: Value | null = null;
    try {
      value = this.#options.understand(JSON.parse(text.replace(/^\uFEFF/, "")));
    } catch {
      // Invalid JSON.
    }
    this.#keepsOld = value === null;
    return value;
  }

  /** Call this if only a part of the content could be used: the next `save` then makes a backup first. */
  keepOld() {
    this.#keepsOld = true;
  }

  /** Returns whether the value was written to disk. Errors are logged. */
  save(value: Value): boolean {
    const { what, disposable } = this.#options;
    try {
      if (this.#keepsOld && !disposable) {
        const first = `${this.#file}.old`;
        const aside = existsSync(first) ? `${this.#file}.${Date.now()}.old` : first;
        // If the backup fails, the exception prevents the write.
        copyFileSync(this.#file, aside);
        console.warn(`[velmo] ${what} could not be read whole; the old file is kept as ${aside}`);
      }
      writeFileAtomic(this.#file, `${JSON.stringify(value, null, 2)}\n`);
      this.#keepsOld = false;
      return true;
    } catch (error) {
      console.error(`[velmo] could not save ${what}:`, (error as Error).message);
      return false;
    }
  }
}
