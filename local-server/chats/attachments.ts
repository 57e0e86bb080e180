import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { open as openFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../app/common/atomic-write.ts";
import { decodeText } from "../../app/common/decode-text.ts";
import type { AttachmentRef, ChatAttachment, FilePart } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import type { Store } from "../store.ts";

const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024;
const GONE = "An attached file is no longer on the server. Attach it again.";
const DAY = 24 * 60 * 60_000;
const TEXT = /^text\/|\b(json|javascript|typescript|xml|yaml|csv|markdown)\b/;

/** The file as text. Falls back to Latin-1 if the encoding is unknown, so that at least ASCII is readable. */
const textOf = (bytes: Uint8Array) => decodeText(bytes)?.text ?? Buffer.from(bytes).toString("latin1");

/** A file's content: a string for text files, otherwise bytes. */
export type AttachedFile = { name: string; mimeType: string; content: string | Uint8Array };
/** Untrusted description of a file, from a page. */
type FileDescription = { mimeType?: unknown; name?: unknown };
type Row = { id: string; workspace_id: string; chat_id: number | null; name: string; mime_type: string; size: number };
export type Attachments = ReturnType<typeof createAttachments>;

/**
 * Files attached to messages. Each is stored under an id that the server creates, never under its name (path traversal). `reserve` throws if
 * there is no storage left.
 */
export function createAttachments(store: Store, dataDir: string, reserve: ReserveStorage) {
  store.define(`create table if not exists attachments (
    id text primary key,
    workspace_id text not null references workspaces(id) on delete cascade,
    chat_id integer,
    name text not null,
    mime_type text not null,
    size integer not null
  );
  create index if not exists attachment_sizes on attachments (workspace_id, size)`);
  const folderOf = (workspaceId: string) => join(dataDir, "attachments", workspaceId);
  const fileOf = (row: Row) => join(folderOf(row.workspace_id), row.id);
  const find = (workspaceId: string, id: unknown) =>
    store.get<Row>("select * from attachments where workspace_id = ? and id = ?", workspaceId, String(id));
  /** Number of bytes that have arrived: fewer than `size` while the file is uploaded in pieces. */
  const received = (row: Row) => statSync(fileOf(row), { throwIfNoEntry: false })?.size ?? 0;

  const read = (row: Row) => new Uint8Array(readFileSync(fileOf(row)));
  const open = (row: Row): AttachedFile => {
    const content = TEXT.test(row.mime_type) ? textOf(read(row)) : read(row);
    return { name: row.name, mimeType: row.mime_type, content };
  };
  const ofChat = (workspaceId: string, chatId: number) =>
    store.all<Row>("select * from attachments where workspace_id = ? and chat_id = ? order by rowid", workspaceId, chatId);
  /** The file's name, made unique in the chat with a number: agents refer to files by name. */
  function ownName({ id, workspace_id, name }: Row, chatId: number): string {
    const taken = new Set(ofChat(workspace_id, chatId).flatMap((other) => (other.id === id ? [] : [other.name])));
    const ending = /\.[^./]*$/.exec(name)?.[0] ?? "";
    let own = name;
    for (let count = 2; taken.has(own); count++) own = `${name.slice(0, name.length - ending.length)} ${count}${ending}`;
    return own;
  }
  function remove(row: Row) {
    store.run("delete from attachments where id = ?", row.id);
    rmSync(fileOf(row), { force: true });
  }
  /** Stores a file with its first bytes. */
  async function create(workspaceId: string, { name, mimeType }: FileDescription, size: number, start: Uint8Array) {
    if (size > MAX_ATTACHMENT_BYTES) throw new PublicError("The file is larger than 50 MB.");
    reserve(workspaceId, size);
    const row: Row = {
      id: randomUUID(),
      workspace_id: workspaceId,
      chat_id: null,
      name: typeof name === "string" && name.trim() ? name.slice(0, 1000) : "attachment",
      mime_type: typeof mimeType === "string" ? mimeType.slice(0, 200) : "",
      size,
    };
    mkdirSync(folderOf(workspaceId), { recursive: true, mode: 0o700 });
    await replaceFile(fileOf(row), start);
    store.insert("attachments", row);
    return { id: row.id };
  }

  return {
    async add(workspaceId: string, file: FileDescription & { content?: unknown }): Promise<AttachmentRef> {
      const { content } = file ?? {};
      if (!(content instanceof Uint8Array)) throw new PublicError("The file has no content.");
      return create(workspaceId, file, content.length, content);
    },
    /** Creates a file whose content follows in pieces. */
    async begin(workspaceId: string, file: FileDescription & { size?: unknown }): Promise<AttachmentRef> {
      const size = Number(file?.size);
      if (!Number.isSafeInteger(size) || size < 0) throw new PublicError("The file has no size.");
      return create(workspaceId, file, size, new Uint8Array());
    },
    /** Writes a piece at its position. A repeated piece replaces itself. */
    async addPiece(workspaceId: string, id: unknown, from: unknown, piece: unknown) {
      const row = find(workspaceId, id);
      if (!row || row.chat_id !== null) throw new PublicError(GONE);
      const at = Number(from);
      const fits = piece instanceof Uint8Array && at >= 0 && at <= received(row) && at + piece.length <= row.size;
      if (!fits) throw new PublicError("That isn’t a piece of this file.");
      await using file = await openFile(fileOf(row), "r+");
      await file.write(piece, 0, piece.length, at);
    },

    /** Deletes a file that belongs to no message yet. */
    discard(workspaceId: string, id: unknown) {
      const row = find(workspaceId, id);
      if (row && row.chat_id === null) remove(row);
    },
    /** Deletes the file of a deleted message. */
    release(workspaceId: string, id: string) {
      const row = find(workspaceId, id);
      if (row) remove(row);
    },
    /** Deletes files that were uploaded over a day ago for a message that was never sent. */
    dropUnsent() {
      for (const row of store.all<Row>("select * from attachments where chat_id is null")) {
        const stat = statSync(fileOf(row), { throwIfNoEntry: false });
        if (!stat || stat.mtimeMs < Date.now() - DAY) remove(row);
      }
    },
    /** Deletes all attachments of a workspace. */
    discardAll: (workspaceId: string) => rm(folderOf(workspaceId), { recursive: true, force: true }),

    /** Assigns uploaded files to a chat's message. */
    take(workspaceId: string, chatId: number, references: AttachmentRef[]): string[] {
      return references.map(({ id }) => {
        const row = find(workspaceId, id);
        if (!row || received(row) < row.size) throw new PublicError(GONE);
        store.run("update attachments set chat_id = ?, name = ? where id = ?", chatId, ownName(row, chatId), row.id);
        return row.id;
      });
    },
    /** Describes files for the page, which loads their content separately. */
    describe: (workspaceId: string, ids: string[]): ChatAttachment[] =>
      ids
        .flatMap((id) => find(workspaceId, id) ?? [])
        .map(({ id, name, mime_type: mimeType, size }) => ({ id, name, mimeType, size })),
    /** The files of a message, with their content for the agent. */
    open: (workspaceId: string, ids: string[]): AttachedFile[] => ids.flatMap((id) => find(workspaceId, id) ?? []).map(open),
    /** Finds an attached file of the chat by name. Throws if there is none. */
    named({ workspaceId, chatId }: { workspaceId: string; chatId: number }, name: unknown): AttachedFile {
      const files = ofChat(workspaceId, chatId);
      const row = files.find((file) => file.name === name);
      if (row) return open(row);
      const names = files.map((file) => `“${file.name}”`).join(", ");
      throw new PublicError(`No file “${name}” is attached in this chat. There are: ${names || "none"}.`);
    },
    /** The file's content, or the given part of it. */
    async content(workspaceId: string, id: unknown, part?: FilePart | null): Promise<Uint8Array> {
      const row = find(workspaceId, id);
      if (!row) throw new PublicError("That file is no longer on the server.");
      if (!part) return read(row);
      const from = Math.max(0, Number(part.from) || 0);
      const bytes = new Uint8Array(Math.max(0, Math.min(Number(part.length) || 0, row.size - from)));
      await using file = await openFile(fileOf(row));
      await file.read(bytes, 0, bytes.length, from);
      return bytes;
    },
  };
}

/** An image or another file as a `data:` URL. */
export const dataAddress = (mimeType: string, bytes: Uint8Array) =>
  `data:${mimeType};base64,${Buffer.from(bytes).toString("base64")}`;
