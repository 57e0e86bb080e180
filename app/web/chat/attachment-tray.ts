/**
 * Files of one message box, from choosing them until the message is sent. The tray's destination decides which files are accepted and what
 * happens to them.
 */
import type { AttachmentRef } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import { errorMessageOr } from "../foundation/errors.ts";

/** A file that is copied into the task's folder. `part` shows it to the model; null if no message can contain it. */
export type LocalFile = { source: File; path: string; part: LocalMessagePart | null };
/**
 * How a file is sent: as a reference to an upload, as a copy in the task's folder, or with the parts of an earlier message. `hash`: SHA-256
 * of the content.
 */
export type PreparedAttachment = { reference: AttachmentRef; hash: string } | LocalFile | { parts: readonly LocalMessagePart[] };

export type ComposerAttachment = {
  id: string;
  /** For a file of a folder, its path including the folder's name. */
  name: string;
  size: number;
  mimeType: string;
  source: File;
  folder?: { id: string; name: string; sourceKey: string };
  previewUrl?: string;
  /** Position in the order in which preparations began. A retried file comes last. */
  order: number;
  state: "preparing" | "ready" | "error";
  /** Error message for the person, if the file can't be sent. */
  error?: string;
  carried?: PreparedAttachment;
};
export type NewAttachment = Pick<ComposerAttachment, "name" | "mimeType" | "source" | "folder" | "previewUrl">;

/** Result of preparing a file. `discard` deletes its upload. */
export type Ready = { carried: PreparedAttachment; size?: number; previewUrl?: string; discard?: () => unknown };

export type Destination = {
  /** Maximum number of files per message, if that is the only limit. */
  maxAttachments?: number;
  /** Adds files that were chosen, pasted or dropped, and reports files that can't be sent. */
  take: (files: readonly File[], tray: Intake) => unknown;
  /** Like `take`, for the files of a chosen folder. */
  takeFolder: (files: readonly File[], tray: Intake) => void;
  /** Returns why the file can't be sent together with `others`, or null. The file stays in the tray and shows the error. */
  refuses?: (file: NewAttachment, others: readonly ComposerAttachment[]) => string | null;
  /**
   * Prepares or uploads a file. `before`: the accepted files whose preparation began earlier. Stops when `isWanted` returns false. Rejects
   * with an error message for the person.
   */
  carry: (file: ComposerAttachment, before: readonly ComposerAttachment[], isWanted: () => boolean) => Promise<Ready>;
  /** Words for status and error messages. */
  words: { working: string; done: string; failure: (name: string, reason: string) => string };
};

/** The tray's interface for destinations. */
export type Intake = {
  files: () => readonly ComposerAttachment[];
  add: (files: readonly NewAttachment[]) => void;
  /** Blocks sending until the promise settles. For files that aren't in the tray yet. */
  wait: <Result>(work: Promise<Result>) => Promise<Result>;
};

/** Number of parallel uploads for files of folders. Single files start immediately. */
const FOLDER_UPLOAD_WORKERS = 4;

/** Summarizes whether the attachments are ready to be sent. */
export function summarizeAttachments(attachments: readonly ComposerAttachment[]) {
  return {
    preparing: attachments.some(({ state }) => state === "preparing"),
    ready: attachments.filter(({ state }) => state === "ready").length,
    failed: attachments
      .filter(({ state }) => state === "error")
      .map(({ name, error }) => ({ name, reason: error ?? "Upload failed" })),
  };
}

export function createAttachmentTray(destination: Destination) {
  let to = destination;
  let attachments: readonly ComposerAttachment[] = [];
  let waiting = 0;
  let begun = 0;
  const { subscribe, tell } = createListeners();
  const takeBack = new Map<string, () => unknown>();
  const queue: string[] = [];
  let workers = 0;

  function change(next: readonly ComposerAttachment[]) {
    attachments = next;
    tell();
  }
  const find = (id: string) => attachments.find((item) => item.id === id);
  const update = (id: string, fields: Partial<ComposerAttachment>) =>
    change(attachments.map((item) => (item.id === id ? { ...item, ...fields } : item)));
  /** The other files that will be sent. Failed files don't count. */
  const others = (id: string) => attachments.filter((item) => item.id !== id && item.state !== "error");

  async function discard(work: (() => unknown) | undefined) {
    try {
      await work?.();
    } catch {
      // The server deletes unused uploads later.
    }
  }
  function release({ id, previewUrl }: ComposerAttachment) {
    if (previewUrl) URL.revokeObjectURL(previewUrl);
    void discard(takeBack.get(id));
    takeBack.delete(id);
  }

  async function carry(id: string) {
    const goingTo = to;
    const item = find(id);
    if (!item) return;
    // The file may be removed or get another destination during the upload.
    const isWanted = () => find(id) !== undefined && to === goingTo;
    const before = others(id).filter(({ order }) => order < item.order);
    try {
      const { carried, discard: takeThisBack, ...more } = await goingTo.carry(item, before, isWanted);
      if (!isWanted()) return void discard(takeThisBack);
      if (takeThisBack) takeBack.set(id, takeThisBack);
      update(id, { ...more, carried, state: "ready" });
    } catch (error) {
      if (isWanted()) update(id, { state: "error", error: errorMessageOr(error, "Upload failed") });
    }
  }
  function workThroughFolders() {
    while (workers < FOLDER_UPLOAD_WORKERS && queue.length) {
      workers++;
      void carry(queue.shift() as string).finally(() => {
        workers--;
        workThroughFolders();
      });
    }
  }
  /** Starts to prepare files. Each file is checked together with those whose preparation began earlier. */
  function begin(ids: readonly string[]) {
    for (const id of ids) {
      const item = find(id);
      if (!item) continue;
      const error = to.refuses?.(item, others(id)) ?? undefined;
      update(id, { state: error ? "error" : "preparing", error, carried: undefined, order: ++begun });
      if (error) continue;
      if (item.folder) queue.push(id);
      else void carry(id);
    }
    workThroughFolders();
  }

  const intake: Intake = {
    files: () => attachments,
    add(files) {
      const added = files.map(
        (file): ComposerAttachment => ({ ...file, id: crypto.randomUUID(), size: file.source.size, order: 0, state: "error" }),
      );
      change([...attachments, ...added]);
      begin(added.map(({ id }) => id));
    },
    async wait(work) {
      waiting++;
      change([...attachments]);
      try {
        return await work;
      } finally {
        waiting--;
        change([...attachments]);
      }
    },
  };

  return {
    get: () => attachments,
    /** Blocks sending until the promise settles. */
    wait: intake.wait,
    destination: () => to,
    /** True while a file is being added or prepared, so the message would be sent without it. */
    isWorking: () => waiting > 0 || summarizeAttachments(attachments).preparing,
    subscribe,
    /** Adds files. Files with a folder path are added as a folder. */
    async addFiles(files: readonly File[]) {
      const folderOf = (file: File) => file.webkitRelativePath?.split("/")[0];
      for (const folder of new Set(files.map(folderOf))) {
        const inside = files.filter((file) => folderOf(file) === folder);
        if (folder) to.takeFolder(inside, intake);
        else await to.take(inside, intake);
      }
    },
    addFolder: (files: readonly File[]) => to.takeFolder(files, intake),
    retry: (ids: readonly string[]) =>
      begin(attachments.filter(({ id, state }) => ids.includes(id) && state === "error").map(({ id }) => id)),
    remove(ids: readonly string[]) {
      const gone = attachments.filter(({ id }) => ids.includes(id));
      gone.forEach(release);
      change(attachments.filter(({ id }) => !ids.includes(id)));
    },

    /** Changes the destination. All files are prepared again for it. */
    sendTo(next: Destination) {
      if (next === to) return;
      to = next;
      for (const { id } of attachments) {
        void discard(takeBack.get(id));
        takeBack.delete(id);
      }
      // Marked as failed first, because the checks count only accepted files. `size` may be that of a copy prepared for the last destination.
      attachments = attachments.map((item) => ({ ...item, size: item.source.size, state: "error" }));
      begin(attachments.map(({ id }) => id));
    },

    /** Returns the files to send. Call `sent` once the message was sent: files that were added since stay. */
    beginSending() {
      const sending = attachments;
      // The message needs the uploads, also if a file is removed from the tray now.
      for (const { id } of sending) takeBack.delete(id);
      return {
        carried: sending.flatMap(({ state, carried }) => (state === "ready" && carried ? [carried] : [])),
        failed: summarizeAttachments(sending).failed,
        sent() {
          for (const { previewUrl } of sending) if (previewUrl) URL.revokeObjectURL(previewUrl);
          change(attachments.filter((item) => !sending.some(({ id }) => id === item.id)));
        },
      };
    },
  };
}

export type AttachmentTray = ReturnType<typeof createAttachmentTray>;
