/** Copies of what the agent changed on the person's servers, made before each change, so that it can be undone. */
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
  /** Where the server was: one that was removed and set up again has another id. */
  address?: Pick<ServerRecord, "host" | "port" | "username">;
  /** The server asked first, so the change lay in an approved folder. */
  fenced?: boolean;
  file: string;
  /** False when nothing was there before the change. */
  existed: boolean;
  size: number;
  /** Of what the agent wrote: whatever is there later that differs is not the agent's. */
  afterHash: string | null;
  restored: boolean;
  kind: ChangeKind;
  binary: boolean;
  mode: string | null;
  owner: string | null;
  sealed: boolean;
  /** The line broke while the file was written, so it may hold a part of what is kept here beside the copy. */
  broken?: { sealed: boolean };
  /** The deleted folder that it went with. */
  folder?: DeletedFolder;
};
/** All copies of one deleted folder have the same. */
export type DeletedFolder = { id: string; file: string };
export type Kept = Backup & {
  /** What was there; null when nothing was, or when it can't be read any more. */
  bytes: Buffer | null;
  unreadable: boolean;
  /** What was being written when the line broke. */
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
  /** Makes bytes unreadable for everybody but this user. */
  seal?: (bytes: Buffer) => Promise<Buffer>;
  unseal?: (sealed: Buffer) => Buffer;
  /** Told how many of the oldest copies made room. */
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

  /** Keeps a copy and gives its id. It fails when the copy can't be written: then nothing may be changed. */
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

  get(id: unknown): Kept | null {
    const entry = this.list().find((item) => item.id === id);
    if (!entry) return null;
    const attempt = entry.broken ? this.#open(this.#attempt(entry.id), entry.broken.sealed) : null;
    if (!entry.existed) return { ...entry, bytes: null, unreadable: false, attempt };
    const bytes = this.#open(this.#file(entry.id), entry.sealed);
    return { ...entry, bytes, unreadable: !bytes, attempt };
  }

  /** Notes that the line broke while a file was written: whatever part of it arrived is no change of anybody else's. */
  async brokeOff(id: string, content: string | Uint8Array) {
    const sealed = await this.#keep(this.#attempt(id), Buffer.from(content));
    this.#write(this.list().map((entry) => (entry.id === id ? { ...entry, broken: { sealed } } : entry)));
  }

  /** Forgets the copy for a change that was not made. */
  discard(id: string) {
    const entries = this.list().filter((entry) => entry.id !== id);
    if (entries.length === this.list().length) return;
    this.#write(entries);
    this.#forget(id);
  }

  markRestored(id: string) {
    this.#write(this.list().map((entry) => (entry.id === id ? { ...entry, restored: true } : entry)));
  }

  /** Oldest first. */
  list = (): readonly Backup[] => {
    this.#entries ??= this.#index.load() ?? [];
    return this.#entries;
  };

  #file = (id: string) => join(this.#folder, `${id}.bak`);
  #attempt = (id: string) => join(this.#folder, `${id}.new.bak`);

  /** Gives whether the copy is sealed. */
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
