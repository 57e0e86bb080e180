import { copyFileSync, existsSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { writeFileAtomic } from "./atomic-write.ts";
import { namesIn } from "./file-stats.ts";
import { createListeners } from "./listeners.ts";
import { retryBusy } from "./retry-busy.ts";

type Options<Value> = {
  /** Name of the content for messages, such as "the server list". */
  what: string;
  /** Parses the stored value. Returns null if it's damaged or was written by a newer version. */
  understand: (stored: unknown) => Value | null;
  /** The content isn't important: a damaged file is replaced without a backup. */
  disposable?: boolean;
};

/** An important file that can't be read completely. `kept`: path of the backup. */
export type DamagedFile = { what: string; kept: string };
const found: DamagedFile[] = [];
const damagedFiles = createListeners<[DamagedFile]>();

/** Calls `listener` for each damaged file, also for those that were found before. */
export function onDamagedFile(listener: (file: DamagedFile) => void) {
  for (const file of found) listener(file);
  damagedFiles.subscribe(listener);
}

/**
 * A small JSON file of the application, readable only by this user and written atomically. If the existing file can't be read or parsed, a
 * backup is made, because it may contain data that the person can't restore.
 */
export class JsonFile<Value> {
  readonly #file: string;
  readonly #options: Options<Value>;
  /** The file contains data that isn't in a backup yet, and that the next `save` would overwrite. */
  #needsBackup = false;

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
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") this.keepOld();
      return null;
    }
    let value: Value | null = null;
    try {
      value = this.#options.understand(JSON.parse(text.replace(/^\uFEFF/, "")));
    } catch {
      // Invalid JSON.
    }
    if (value === null) this.keepOld();
    else this.#needsBackup = false;
    return value;
  }

  /** Makes a backup. Call this if only a part of the content could be used. If the backup fails, the next `save` tries again. */
  keepOld() {
    if (this.#options.disposable || this.#needsBackup) return;
    this.#needsBackup = true;
    try {
      this.#backUp();
    } catch (error) {
      console.error(`[velmo] could not back up ${this.#options.what}:`, (error as Error).message);
      this.#tell(this.#file);
    }
  }

  /** Copies the file, unless an earlier run has made the same copy. Throws if that fails. */
  #backUp() {
    const [folder, name] = [dirname(this.#file), basename(this.#file)];
    const content = readFileSync(this.#file);
    const backups = namesIn(folder).filter((other) => other.startsWith(name) && other.endsWith(".old"));
    if (!backups.some((backup) => readFileSync(join(folder, backup)).equals(content))) {
      const first = `${this.#file}.old`;
      const backup = existsSync(first) ? `${this.#file}.${Date.now()}.old` : first;
      copyFileSync(this.#file, backup);
      this.#tell(backup);
    }
    this.#needsBackup = false;
  }

  #tell(kept: string) {
    const file = { what: this.#options.what, kept };
    console.warn(`[velmo] ${file.what} could not be read whole; the old file is kept as ${kept}`);
    found.push(file);
    damagedFiles.tell(file);
  }

  /** Returns whether the value was written to disk. Errors are logged. */
  save(value: Value): boolean {
    try {
      // If the backup fails, the exception prevents the write.
      if (this.#needsBackup) this.#backUp();
      writeFileAtomic(this.#file, `${JSON.stringify(value, null, 2)}\n`);
      return true;
    } catch (error) {
      console.error(`[velmo] could not save ${this.#options.what}:`, (error as Error).message);
      return false;
    }
  }
}
