/** The files of one message box: taken in, prepared, and uploaded or staged while the person writes. */
import type { AttachmentReference } from "../../../server-api/index.ts";
import { MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS_TOTAL_BYTES } from "../foundation/limits.ts";
import type { Toast } from "../ui/index.ts";
import { describeSkippedFiles, selectFolderFiles } from "./folder-intake.ts";
import { formatByteSize, prepareAttachment } from "./prepare-attachment.ts";

const FOLDER_UPLOAD_WORKERS = 4;

export type ComposerAttachment = {
  id: string;
  blob: Blob;
  mimeType: string;
  /** For a file of a folder, its path from the folder's name on. */
  name: string;
  previewUrl?: string;
  uploadState: "uploading" | "ready" | "error";
  ref?: AttachmentReference;
  /** It waits on this page and is not on the server. */
  staged?: boolean;
  error?: string;
  folder?: { id: string; name: string; source: File; sourceKey: string };
};
/** An uploaded file, and how to take it back from where it went. */
export type UploadedFile = { ref: AttachmentReference; staged?: boolean; discard: () => unknown };

type Collaborators = {
  maxAttachments: () => number;
  upload: (file: { mimeType: string; content: Uint8Array; name: string }) => Promise<UploadedFile>;
  notify: (toast: Toast) => void;
  prepare?: typeof prepareAttachment;
};
export type AttachmentTray = ReturnType<typeof createAttachmentTray>;

const messageOf = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise;

/** What a list of attachments means for sending. */
export function summarizeAttachments(attachments: readonly ComposerAttachment[]) {
  return {
    uploading: attachments.some(({ uploadState }) => uploadState === "uploading"),
    ready: attachments.filter(({ uploadState, ref }) => uploadState === "ready" && ref).length,
    failed: attachments
      .filter(({ uploadState }) => uploadState === "error")
      .map(({ name, error }) => ({ name, reason: error ?? "Upload failed" })),
  };
}

export function createAttachmentTray({ maxAttachments, upload, notify, prepare = prepareAttachment }: Collaborators) {
  let attachments: readonly ComposerAttachment[] = [];
  let closed = false;
  /** Files that are being made ready and have no place in the list yet. */
  let preparing = 0;
  const listeners = new Set<() => void>();
  const takeBack = new Map<string, () => unknown>();
  /** Files of a message that is on its way: they are no longer this box's to delete. */
  const leaving = new Set<string>();

  function change(next: readonly ComposerAttachment[]) {
    attachments = next;
    for (const listener of listeners) listener();
  }
  const find = (id: string) => (closed ? undefined : attachments.find((item) => item.id === id));
  const update = (id: string, fields: Partial<ComposerAttachment>) =>
    change(attachments.map((item) => (item.id === id ? { ...item, ...fields } : item)));
  const refuse = (title: string, description?: string) =>
    notify({ title, variant: "error", ...(description && { description }) });

  async function discard(work: (() => unknown) | undefined) {
    try {
      await work?.();
    } catch {
      // A file that nobody sends is the server's to clear away in the end.
    }
  }
  function release({ id, previewUrl }: ComposerAttachment) {
    if (previewUrl) URL.revokeObjectURL(previewUrl);
    void discard(takeBack.get(id));
    takeBack.delete(id);
  }

  async function uploadOne(id: string, quiet: boolean) {
    try {
      const item = find(id);
      if (!item) return;
      const { mimeType, name, blob } = item;
      const content = new Uint8Array(await blob.arrayBuffer());
      if (!find(id)) return;
      const { ref, staged, discard: takeThisBack } = await upload({ mimeType, content, name });
      if (!find(id)) return void discard(takeThisBack);
      takeBack.set(id, takeThisBack);
      update(id, { uploadState: "ready", ref, staged });
    } catch (error) {
      if (!find(id)) return;
      console.error("Failed to upload chat attachment:", error);
      update(id, { uploadState: "error", error: messageOf(error, "Upload failed") });
      if (!quiet) refuse(messageOf(error, "Failed to upload attachment"));
    }
  }

  const queue: string[] = [];
  let workers = 0;
  function workThroughFolders() {
    while (workers < FOLDER_UPLOAD_WORKERS && queue.length && !closed) {
      workers++;
      void uploadFolderFile(queue.shift() as string).finally(() => {
        workers--;
        workThroughFolders();
      });
    }
  }
  async function uploadFolderFile(id: string) {
    const item = find(id);
    if (!item?.folder) return;
    if (item.mimeType.startsWith("image/")) {
      try {
        const prepared = await prepare(item.folder.source);
        if (!find(id)) return;
        update(id, prepared);
      } catch (error) {
        if (find(id)) update(id, { uploadState: "error", error: messageOf(error, "Couldn't read this file") });
        return;
      }
    }
    await uploadOne(id, true);
  }

  const sizeOf = (items: readonly ComposerAttachment[]) => items.reduce((sum, { blob }) => sum + blob.size, 0);
  const full = () => refuse(`You can attach up to ${maxAttachments()} attachments`);

  return {
    get: () => attachments,
    /** Whether a message would go without a file that was just added. */
    isWorking: () => preparing > 0 || summarizeAttachments(attachments).uploading,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Takes files that were picked, pasted or dropped one by one. */
    async addFiles(files: readonly File[]) {
      const room = maxAttachments() - attachments.length;
      if (room <= 0) return full();
      if (files.length > room) {
        refuse(room === 1 ? "Only the first attachment was attached" : `Only the first ${room} attachments were attached`);
      }
      const taken = files.slice(0, room);
      preparing += taken.length;
      change([...attachments]);
      const prepared = await Promise.allSettled(taken.map((file) => prepare(file)));
      preparing -= taken.length;
      if (closed) return;
      change([...attachments]);
      for (const [index, result] of prepared.entries()) {
        if (result.status === "rejected") {
          console.error("Failed to process chat attachment:", result.reason);
          refuse(messageOf(result.reason, "Failed to process attachment"));
          continue;
        }
        const { blob, mimeType } = result.value;
        // Others may have come in while these were prepared.
        if (attachments.length >= maxAttachments()) {
          full();
        } else if (sizeOf(attachments) + blob.size > MAX_ATTACHMENTS_TOTAL_BYTES) {
          refuse(`Attached files must total ${formatByteSize(MAX_ATTACHMENTS_TOTAL_BYTES)} or less`);
        } else {
          const id = crypto.randomUUID();
          const previewUrl = mimeType.startsWith("image/") ? URL.createObjectURL(blob) : undefined;
          const { name } = taken[index] as File;
          change([...attachments, { id, blob, mimeType, name, uploadState: "uploading", ...(previewUrl && { previewUrl }) }]);
          void uploadOne(id, false);
        }
      }
    },

    /** Takes what a chosen folder holds, as far as it may go with a message, and says what was left out. */
    addFolder(files: readonly File[]) {
      const cap = maxAttachments();
      const { folderName, accepted, skipped } = selectFolderFiles(files, {
        remainingFiles: cap - attachments.length,
        remainingBytes: MAX_ATTACHMENTS_TOTAL_BYTES - sizeOf(attachments),
        maxFileBytes: MAX_ATTACHMENT_BYTES,
        existingKeys: new Set(attachments.flatMap(({ folder }) => folder?.sourceKey ?? [])),
      });
      const sentence = describeSkippedFiles(skipped, {
        maxFiles: cap,
        maxBytesLabel: formatByteSize(MAX_ATTACHMENTS_TOTAL_BYTES),
        maxFileBytesLabel: formatByteSize(MAX_ATTACHMENT_BYTES),
      });
      if (!accepted.length) return refuse(`Nothing to attach from "${folderName}"`, sentence ?? "The folder is empty.");
      if (sentence) {
        const count = accepted.length === 1 ? "1 file" : `${accepted.length} files`;
        notify({ title: `Attaching ${count} from "${folderName}"`, description: sentence, variant: "info" });
      }
      const folderId = crypto.randomUUID();
      const added = accepted.map(
        ({ file, path, mimeType, sourceKey }): ComposerAttachment => ({
          id: crypto.randomUUID(),
          blob: file,
          mimeType,
          name: path,
          uploadState: "uploading",
          folder: { id: folderId, name: folderName, source: file, sourceKey },
        }),
      );
      change([...attachments, ...added]);
      queue.push(...added.map(({ id }) => id));
      workThroughFolders();
    },

    retry(ids: readonly string[]) {
      const failed = attachments.filter(({ id, uploadState }) => ids.includes(id) && uploadState === "error").map(({ id }) => id);
      for (const id of failed) update(id, { uploadState: "uploading", error: undefined });
      queue.push(...failed);
      workThroughFolders();
    },
    /** The message goes to the server after all: so do the files that were staged for this computer. */
    uploadStaged() {
      for (const { id, folder } of attachments.filter(({ staged }) => staged)) {
        void discard(takeBack.get(id));
        takeBack.delete(id);
        update(id, { uploadState: "uploading", ref: undefined, staged: undefined });
        if (folder) queue.push(id);
        else void uploadOne(id, false);
      }
      workThroughFolders();
    },
    remove(ids: readonly string[]) {
      const gone = attachments.filter(({ id }) => ids.includes(id));
      change(attachments.filter(({ id }) => !ids.includes(id)));
      gone.forEach(release);
    },

    /**
     * The files go with a message from now on, whatever becomes of this box: the page may close it before the message is
     * answered. Call one of the two when it is.
     */
    beginSending() {
      const sending = attachments;
      for (const { id } of sending) leaving.add(id);
      return {
        references: sending.flatMap(({ uploadState, ref }) => (uploadState === "ready" && ref ? [ref] : [])),
        failed: summarizeAttachments(sending).failed,
        sent() {
          for (const { id, previewUrl } of sending) {
            if (previewUrl) URL.revokeObjectURL(previewUrl);
            takeBack.delete(id);
            leaving.delete(id);
          }
          change(attachments.filter((item) => !sending.some(({ id }) => id === item.id)));
        },
        notSent() {
          for (const item of sending) {
            leaving.delete(item.id);
            if (closed) release(item);
          }
        },
      };
    },

    open() {
      closed = false;
    },
    /** The box is gone, and its files with it, but for those that a message carries. */
    close() {
      closed = true;
      for (const item of attachments) if (!leaving.has(item.id)) release(item);
    },
  };
}
