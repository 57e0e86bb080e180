import { copyFileSync, existsSync, readFileSync } from "node:fs";
import { writeFileAtomic } from "./atomic-write.ts";
import { retryBusy } from "./retry-busy.ts";

type Options<Value> = {
  /** What the log calls its content, such as "the server list". */
  what: string;
  /** The content as this version uses it; null when it is damaged or a newer version's. */
  understand: (stored: unknown) => Value | null;
  /** Nobody misses what it held: a useless file is simply replaced. */
  disposable?: boolean;
};

/**
 * One of the shell's own small JSON files, readable by this user alone and written whole. Only a missing file is empty: one that
 * can't be used may hold what the person can't bring back, so a copy is kept beside it before it is written over.
 */
export class JsonFile<Value> {
  readonly #file: string;
  readonly #options: Options<Value>;
  /** The file holds something that the next write would lose. */
  #keepsOld = false;

  constructor(file: string, options: Options<Value>) {
    this.#file = file;
    this.#options = options;
  }

  /** The content; null when there is none that can be used. */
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
      // Damaged: nothing of it can be used.
    }
    this.#keepsOld = value === null;
    return value;
  }

  /** For content that was understood in part: the next write keeps a copy of the whole. */
  keepOld() {
    this.#keepsOld = true;
  }

  /** Whether the value is on disk now. One that isn't holds for this run, and the log says so. */
  save(value: Value): boolean {
    const { what, disposable } = this.#options;
    try {
      if (this.#keepsOld && !disposable) {
        const first = `${this.#file}.old`;
        const aside = existsSync(first) ? `${this.#file}.${Date.now()}.old` : first;
        // One that can't even be copied stops the write.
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
