/**
 * Backups of files on the person's servers, saved before each change by the agent, for Undo. Above `MAX_COUNT` or `MAX_BYTES`, the oldest
 * are deleted.
 */
import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../common/atomic-write.ts";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import type { ServerRecord } from "./server-profile.ts";

const NOT_KEPT = "The copy for Undo could not be kept on this computer, so nothing was changed.";
const MAX_COUNT = 2_000;
const MAX_BYTES = 300 * 1_024 * 1_024;

export type ChangeKind = "write" | "delete" | "delete-link" | "delete-dir";
export type Backup = {
  id: string;
  at: string;
  hostId: string;
  hostName: string;
  /** The server's address. A server that was removed and added again has another id. */
  address?: Pick<ServerRecord, "host" | "port" | "username">;
  /** Whether the server had "ask before changes" on, so the file was in an approved folder. */
  fenced?: boolean;
  file: string;
  /** False if the change created the file. */
  existed: boolean;
  size: number;
  /** Hash of the content that the agent wrote. A different hash means that the file was changed again later. */
  afterHash: string | null;
  restored: boolean;
  kind: ChangeKind;
  binary: boolean;
  mode: string | null;
  owner: string | null;
  sealed: boolean;
  /**
   * Set if the connection was lost during the write. The file may then contain part of the new content, which is stored beside the backup.
   */
  broken?: { sealed: boolean };
  /** The deleted folder that contained the file. */
  folder?: DeletedFolder;
};
/** Shared by all backups of one deleted folder. */
export type DeletedFolder = { id: string; file: string };
export type BackupContent = Backup & {
  /** Content before the change; null if there was no file or the backup can't be read. */
  bytes: Buffer | null;
  unreadable: boolean;
  /** Content that was being written when the connection was lost. */
  attempt: Buffer | null;
};
export type Change = {
  host: Pick<ServerRecord, "id" | "name" | "host" | "port" | "username" | "askBeforeChanges">;
  file: string;
  content: string | Uint8Array | null;
  afterHash?: string | null;
  kind?: ChangeKind;
  mode?: string | null;
  owner?: string | null;
  folder?: DeletedFolder | undefined;
};
type Options = {
  /** Encrypts for the current OS user. */
  seal?: (bytes: Buffer) => Promise<Buffer>;
  unseal?: (sealed: Buffer) => Buffer;
  /** Called with the number of old backups that were deleted to free space. */
  onEvict?: (count: number) => void;
};

const isText = (bytes: Buffer) => isUtf8(bytes) && !bytes.includes(0);

export class BackupStore {
  readonly #folder: string;
  readonly #options: Options;
  readonly #index: JsonFile<Backup[]>;
  #entries: Backup[] | null = null;

  constructor(folder: string, options: Options = {}) {
    this.#folder = folder;
    this.#options = options;
    this.#index = new JsonFile(join(folder, "index.json"), {
      what: "the list of changes that can be undone",
      understand: (stored) => (Array.isArray(stored) ? stored.filter((entry) => isRecord(entry)) : null) as Backup[] | null,
    });
  }

  /** Saves a backup and returns its id. Throws if it can't be written: then the change must not be made. */
  async save(change: Change): Promise<string> {
    const { host, file, content, afterHash = null, kind = "write", mode = null, owner = null, folder } = change;
    const id = randomUUID();
    const bytes = content === null ? null : Buffer.from(content);
    let sealed: boolean;
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      sealed = bytes !== null && (await this.#keep(this.#file(id), bytes));
    } catch (error) {
      console.error("[velmo] a copy for Undo could not be written:", (error as Error).message);
      throw new Error(NOT_KEPT);
    }
    const entry: Backup = {
      id,
      at: new Date().toISOString(),
      hostId: host.id,
      hostName: host.name,
      address: { host: host.host, port: host.port, username: host.username },
      fenced: host.askBeforeChanges,
      file,
      existed: content !== null,
      size: bytes?.length ?? 0,
      afterHash,
      restored: false,
      kind,
      binary: bytes !== null && !isText(bytes),
      mode,
      owner,
      sealed,
      ...(folder && { folder }),
    };
    const entries = [...this.list(), entry];
    let total = entries.reduce((sum, { size }) => sum + size, 0);
    let dropped = 0;
    while (entries.length - dropped > MAX_COUNT || total > MAX_BYTES) total -= entries[dropped++]!.size;
    const oldest = entries.splice(0, dropped);
    if (!this.#write(entries)) {
      this.#forget(id);
      throw new Error(NOT_KEPT);
    }
    for (const { id } of oldest) this.#forget(id);
    if (dropped) this.#options.onEvict?.(dropped);
    return id;
  }

  get(id: unknown): BackupContent | null {
    const entry = this.list().find((item) => item.id === id);
    if (!entry) return null;
    const attempt = entry.broken ? this.#open(this.#attempt(entry.id), entry.broken.sealed) : null;
    if (!entry.existed) return { ...entry, bytes: null, unreadable: false, attempt };
    const bytes = this.#open(this.#file(entry.id), entry.sealed);
    return { ...entry, bytes, unreadable: !bytes, attempt };
  }

  /** Records that the connection was lost during a write, so that partial content isn't taken for someone else's change. */
  async brokeOff(id: string, content: string | Uint8Array) {
    const sealed = await this.#keep(this.#attempt(id), Buffer.from(content));
    this.#write(this.list().map((entry) => (entry.id === id ? { ...entry, broken: { sealed } } : entry)));
  }

  /** Deletes the backup of a change that wasn't made. */
  discard(id: string) {
    const entries = this.list().filter((entry) => entry.id !== id);
    if (entries.length === this.list().length) return;
    this.#write(entries);
    this.#forget(id);
  }

  markRestored(id: string) {
    this.#write(this.list().map((entry) => (entry.id === id ? { ...entry, restored: true } : entry)));
  }

  /** All backups, oldest first. */
  list = (): readonly Backup[] => {
    this.#entries ??= this.#index.load() ?? [];
    return this.#entries;
  };

  #file = (id: string) => join(this.#folder, `${id}.bak`);
  #attempt = (id: string) => join(this.#folder, `${id}.new.bak`);

  /** Writes a file, encrypted if possible. Returns whether it is encrypted. */
  async #keep(file: string, bytes: Buffer): Promise<boolean> {
    const sealed = await this.#options.seal?.(bytes);
    await replaceFile(file, sealed ?? bytes);
    return Boolean(sealed);
  }

  #open(file: string, sealed: boolean): Buffer | null {
    try {
      const stored = readFileSync(file);
      return (sealed ? this.#options.unseal?.(stored) : stored) ?? null;
    } catch {
      return null;
    }
  }

  #forget(id: string) {
    for (const file of [this.#file(id), this.#attempt(id)]) rmSync(file, { force: true });
  }

  #write(entries: Backup[]): boolean {
    const saved = this.#index.save(entries);
    if (saved) this.#entries = entries;
    return saved;
  }
}
