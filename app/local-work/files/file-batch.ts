import { rmdir, unlink } from "node:fs/promises";
import type { Result } from "../../bridge/records.ts";
import { addFile, type Source } from "./add-file.ts";
import { type ExactPath, resolveItem } from "./resolve-path.ts";

/** Runs work that changes these paths, for example to attribute the changes to the person. */
type Change = (paths: string[], work: () => Promise<void>) => Promise<void>;

/** Files that are copied into a folder for one message. Cancelling the batch deletes the copies. */
export class FileBatch {
  readonly #dir: string;
  readonly #change: Change;
  readonly #abort = new AbortController();
  /** Files and folders that were created for this batch. */
  readonly #created: ExactPath[] = [];
  readonly #copies = new Set<Promise<unknown>>();
  #cancelled: Promise<void> | null = null;

  constructor(dir: string, change: Change) {
    this.#dir = dir;
    this.#change = change;
  }

  /** Like `addFile`. */
  async add(name: unknown, source: Source, isAttached: boolean): Promise<Result<{ path: string }>> {
    const copy = addFile(this.#dir, name, source, {
      isAttached,
      signal: this.#abort.signal,
      onFolders: (folders) => this.#created.push(...folders),
      create: async (path, write) => {
        await this.#change([path.join("/")], write);
        this.#created.push(path);
      },
    });
    this.#copies.add(copy);
    return copy.finally(() => this.#copies.delete(copy));
  }

  /** Stops running copies, and deletes what was created for this batch. Files that were there before stay. */
  cancel(): Promise<void> {
    this.#abort.abort();
    this.#cancelled ??= Promise.all(this.#copies).then(() => {
      const paths = this.#created.map((path) => path.join("/"));
      return this.#change(paths, async () => {
        // Folders were created before their files.
        for (const path of this.#created.toReversed()) {
          const at = await resolveItem(this.#dir, path);
          if (!at.ok || !at.exists) continue;
          // `rmdir` fails if the folder contains other files by now, which must stay.
          await unlink(at.abs).catch(() => rmdir(at.abs).catch(() => {}));
        }
      });
    });
    return this.#cancelled;
  }
}
